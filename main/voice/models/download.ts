/*
 * Streams a model's archive from a response into a file and checks it against the manifest on the
 * way. The declared length is compared before the file is opened, the running length with each
 * piece, and the total and the SHA-256 digest after the file is closed. The target isn't removed
 * here after a failure, so its content counts only once the promise resolves.
 */
import { createHash } from 'node:crypto'
import { open } from 'node:fs/promises'
import { digestsMatch, type VoiceModelEntry } from './manifest.ts'
import type { Progress } from './unpack.ts'

/** Progress is told in steps of at least this size. */
export const PROGRESS_STEP = 0.01

export const voiceModelArchiveUrl = ({ archive }: Pick<VoiceModelEntry, 'archive'>, base: string): string =>
  `${base.replace(/\/+$/, '')}/${encodeURIComponent(archive)}`

/** What arrives, piece by piece; a line that breaks off fails with the sentence. */
export async function* arriving(body: AsyncIterable<Uint8Array>, sentence: string): AsyncGenerator<Uint8Array> {
  try {
    yield* body
  } catch (cause) {
    throw new Error(sentence, { cause })
  }
}

/** Streams an archive into a file. What isn't exactly what the manifest says fails. */
export const downloadArchive = async (
  response: Response,
  { label, size, sha256 }: Pick<VoiceModelEntry, 'label' | 'size' | 'sha256'>,
  target: string,
  onProgress: Progress,
): Promise<void> => {
  if (!response.ok || !response.body) {
    await response.body?.cancel()
    throw new Error(`The ${label} model could not be downloaded (HTTP ${response.status}).`)
  }
  const declared = Number(response.headers.get('content-length'))
  // A missing header counts as 0 and an unreadable one as NaN. Both skip this check, and the count
  // of received bytes decides.
  if (declared > 0 && declared !== size) {
    await response.body.cancel()
    throw new Error(`The ${label} model on the server does not match the manifest. Try again later.`)
  }
  const endedEarly = `The ${label} model download ended early. Check your connection and try again.`
  const hash = createHash('sha256')
  const file = await open(target, 'w', 0o600)
  let received = 0
  try {
    // Below any share, so that the first piece is told however small it is.
    let told = Number.NEGATIVE_INFINITY
    for await (const chunk of arriving(response.body, endedEarly)) {
      received += chunk.length
      // Checked before the write, so the file never grows past the size in the manifest.
      if (received > size)
        throw new Error(`The ${label} model download is larger than the manifest says. Try again later.`)
      hash.update(chunk)
      await file.writeFile(chunk)
      if (received / size - told >= PROGRESS_STEP) {
        told = received / size
        onProgress(told)
      }
    }
  } finally {
    await file.close()
  }
  if (received < size) throw new Error(endedEarly)
  if (!digestsMatch(sha256, hash.digest('hex')))
    throw new Error(`The ${label} model failed its integrity check and was discarded.`)
  onProgress(1)
}
