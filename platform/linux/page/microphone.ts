import type { Microphone } from './port.ts'
import { getter, method } from './taken.ts'

const LOOKING = 500

const tracksOf = method(MediaStream, 'getAudioTracks')
const stateOf = getter(MediaStreamTrack, 'readyState')
const { setInterval, clearInterval } = globalThis

/** The page may listen from when it asks until all that it hears by has ended. */
export const guardMicrophone = (microphone: Microphone): void => {
  const listen = method(MediaDevices, 'getUserMedia')

  const closeAfter = (tracks: MediaStreamTrack[]) => {
    // A track that the page stops doesn't say so.
    const timer = setInterval(() => {
      for (let at = 0; at < tracks.length; at++) if (stateOf(tracks[at] as MediaStreamTrack) === 'live') return
      clearInterval(timer)
      microphone.close()
    }, LOOKING)
  }

  MediaDevices.prototype.getUserMedia = async function (constraints) {
    if (!constraints?.audio) return listen(this, constraints)
    await microphone.ask()
    try {
      const stream = await listen(this, constraints)
      closeAfter(tracksOf(stream))
      return stream
    } catch (failure) {
      microphone.close()
      throw failure
    }
  }
}
