import { createPublicKey, verify } from 'node:crypto'
import gt from 'semver/functions/gt.js'
import prerelease from 'semver/functions/prerelease.js'
import valid from 'semver/functions/valid.js'
import { parseJson, read, z } from '../../../shared/checks.ts'
import type { Release, ReleaseFeed } from '../../index.ts'

/** A file as its maker signed for it. */
export interface PublishedFile {
  size: number
  /** In hexadecimal digits. */
  sha512: string
}

export interface PublishedRelease extends Release {
  /** The package's name beside the feed. */
  package: PublishedFile & { name: string }
}

/** The release is signed as the text that it is sent as, so nothing is read before it is known to be genuine. */
const feed = z.object({ release: z.string(), signature: z.base64() })

const release = z.object({
  version: z.string().refine(version => valid(version) === version),
  releaseNotes: z.union([z.string(), z.array(z.object({ version: z.string(), note: z.string() }))]).optional(),
  package: z.object({
    name: z.string().regex(/^[\w-][\w.-]*$/),
    size: z.int().positive(),
    sha512: z.string().regex(/^[0-9a-f]{128}$/),
  }),
})

const unreadable = 'The list of Orvanta releases could not be read.'

export const readFeed = (text: string, key: string): PublishedRelease => {
  if (key === '') throw new Error('This build of Orvanta takes no updates.')
  const sent = read(feed, parseJson(text), unreadable)
  const maker = createPublicKey({ key: Buffer.from(key, 'base64'), format: 'der', type: 'spki' })
  if (!verify(null, Buffer.from(sent.release), maker, Buffer.from(sent.signature, 'base64')))
    throw new Error('The list of Orvanta releases is not signed by the maker of this build.')
  return read(release, parseJson(sent.release), unreadable)
}

export const isNewer = (offered: string, running: string, channel: ReleaseFeed): boolean =>
  gt(offered, running) && (channel === 'beta' || prerelease(offered) === null)
