import { createHash, generateKeyPairSync, type KeyObject, sign } from 'node:crypto'
import { type Context, Hono } from 'hono'

interface PublishedUpdate {
  version: string
  releaseNotes?: string | { version: string; note: string }[]
  /** The package: the application as one program file. */
  content: string
}

/**
 * The maker's release server. The signing key is made for each start and never leaves it: whoever wants these releases
 * is told the public half.
 */
export class Releases {
  readonly address: string
  /** As the build's settings have it. */
  readonly key: string
  private readonly secret: KeyObject
  private readonly feeds = new Map<string, string>()
  private readonly packages = new Map<string, string>()

  constructor(site: string) {
    const { privateKey, publicKey } = generateKeyPairSync('ed25519')
    this.address = `${site}/orvanta-updates`
    this.secret = privateKey
    this.key = publicKey.export({ type: 'spki', format: 'der' }).toString('base64')
  }

  publish(channel: 'latest' | 'beta', { version, releaseNotes, content }: PublishedUpdate): void {
    const name = `orvanta-${version}`
    const sha512 = createHash('sha512').update(content).digest('hex')
    const release = JSON.stringify({
      version,
      releaseNotes,
      package: { name, size: Buffer.byteLength(content), sha512 },
    })
    const signature = sign(null, Buffer.from(release), this.secret).toString('base64')
    this.feeds.set(channel, JSON.stringify({ release, signature }))
    this.packages.set(name, content)
  }

  clear(): void {
    this.feeds.clear()
    this.packages.clear()
  }

  /** To be mounted at the address's path. */
  get routes(): Hono {
    const answer = (context: Context, content: string | undefined, type: string) =>
      content === undefined
        ? context.text('There is no such release.', 404)
        : context.body(content, 200, { 'content-type': type })
    return new Hono()
      .get('/:channel{.+\\.json}', context =>
        answer(context, this.feeds.get(context.req.param('channel').replace('.json', '')), 'application/json'),
      )
      .get('/:package', context =>
        answer(context, this.packages.get(context.req.param('package')), 'application/octet-stream'),
      )
  }
}
