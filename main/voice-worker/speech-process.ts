// The entry of the speech process.
import { errorText } from '../../shared/failures.ts'
import { fields } from '../../shared/plain-checks.ts'
import { SpeechListener } from './listener.ts'
import type { SoundPiece, VoiceWorkerReply, VoiceWorkerRequest } from './protocol.ts'
import { Speaker } from './speaker.ts'

/** Resolves when it is on its way. */
const tell = (reply: VoiceWorkerReply | SoundPiece): Promise<void> =>
  new Promise(resolve => {
    // Nothing is sent once the channel to the application is gone; the callback ties the promise
    // to the sending of this one message.
    if (process.connected) process.send?.(reply, undefined, undefined, () => resolve())
  })

/**
 * 32,768 samples of four bytes each: at most 128 KiB of sound in one message.
 */
const PIECE_SAMPLES = 32 * 1024

/**
 * Sends sound in pieces and returns the result with an empty array in its place. 70,000 samples go
 * out at 0, 32,768 and 65,536, the last piece holding 4,464. Results without samples pass through
 * unchanged.
 */
const sendAhead = async (id: number, result: unknown): Promise<unknown> => {
  const { samples } = fields(result)
  if (!(samples instanceof Float32Array)) return result
  const total = samples.length
  for (let at = 0; at < total; at += PIECE_SAMPLES)
    await tell({ id, piece: samples.slice(at, at + PIECE_SAMPLES), at, total })
  return { ...fields(result), samples: new Float32Array(0) }
}

const listener = new SpeechListener(tell)
const speaker = new Speaker()

/**
 * Listener calls are done when this returns; loading a voice and speaking give a promise from the
 * speaker's queue. Cancelling skips that queue, so it can still reach an utterance that waits in
 * it.
 */
const answer = (request: Exclude<VoiceWorkerRequest, { id: 0 }>): unknown => {
  switch (request.type) {
    case 'stt:load':
      return listener.load(request.paths)
    case 'stt:start':
      return listener.start(request.sessionId)
    case 'stt:reset':
      return listener.reset(request.sessionId)
    case 'stt:stop':
      return listener.stop(request.sessionId)
    case 'tts:load':
      return speaker.load(request.paths)
    case 'tts:speak':
      return speaker.speak(request.utteranceId, request.text, request.speed)
    case 'tts:cancel':
      return speaker.cancel(request.utteranceId)
  }
}

process.on('message', async (request: VoiceWorkerRequest) => {
  if (request.type === 'stt:audio') {
    try {
      listener.hear(request.sessionId, request.sampleRate, request.samples)
    } catch (failure) {
      void tell({ type: 'fault', message: errorText(failure) })
    }
    return
  }
  const { id } = request
  try {
    // Awaiting inside the try turns a throw and a rejection alike into an error reply, and keeps
    // the answer behind its last piece.
    void tell({ id, ok: true, result: await sendAhead(id, await answer(request)) })
  } catch (failure) {
    void tell({ id, ok: false, error: errorText(failure) })
  }
})
// The engine writes notes of its own to the standard streams; without the application there is nothing left to do.
process.on('disconnect', () => process.exit())
