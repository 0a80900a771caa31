// The entry of the speech process.
import { errorText } from '../../shared/failures.ts'
import { SpeechListener } from './listener.ts'
import type { VoiceWorkerReply, VoiceWorkerRequest } from './protocol.ts'
import { Speaker } from './speaker.ts'

const tell = (reply: VoiceWorkerReply): void => {
  if (process.connected) process.send?.(reply)
}
const listener = new SpeechListener(tell)
const speaker = new Speaker()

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
      tell({ type: 'fault', message: errorText(failure) })
    }
    return
  }
  const { id } = request
  try {
    tell({ id, ok: true, result: await answer(request) })
  } catch (failure) {
    tell({ id, ok: false, error: errorText(failure) })
  }
})
// The engine writes notes of its own to the standard streams; without the application there is nothing left to do.
process.on('disconnect', () => process.exit())
