/*
 * Samples the sound levels in animation frames, 32 ms apart or more, and hands the smoothed pair
 * to React as state. One `start` serves the first run and both listeners: it cancels the pending
 * frame, falls back to silence, and loops only while `active` holds, motion is not reduced and the
 * document is visible. So a change of either condition begins anew from silence.
 */
import { useEffect, useState } from 'react'
import { SILENT_VOICE_ACTIVITY, smoothAudioActivity, type VoiceActivity } from '../../../audio/index.ts'

/** More often nobody sees a difference. */
const FRAME_MS = 32

/** What is heard at present, for a drawing. It rests while nobody sees it move. */
export const useVoiceActivity = (read: () => VoiceActivity, active: boolean): VoiceActivity => {
  const [activity, setActivity] = useState(SILENT_VOICE_ACTIVITY)
  // A `read` with a new identity runs this again and drops the levels to silence, so callers keep
  // it stable between renders.
  useEffect(() => {
    const calm = window.matchMedia('(prefers-reduced-motion: reduce)')
    let frame = 0
    const start = () => {
      cancelAnimationFrame(frame)
      let last: number | null = null
      let shown = SILENT_VOICE_ACTIVITY
      setActivity(shown)
      const sample = (now: number) => {
        // The first frame has none before it and is sampled at once. At 60 Hz a frame 16.7 ms
        // later is passed over, and the next, at 33.3 ms, is sampled.
        const elapsed = last === null ? FRAME_MS : now - last
        if (elapsed >= FRAME_MS) {
          const { input, output } = read()
          shown = {
            input: smoothAudioActivity(shown.input, input, elapsed),
            output: smoothAudioActivity(shown.output, output, elapsed),
          }
          setActivity(shown)
          last = now
        }
        frame = requestAnimationFrame(sample)
      }
      if (active && !calm.matches && !document.hidden) frame = requestAnimationFrame(sample)
    }
    start()
    calm.addEventListener('change', start)
    document.addEventListener('visibilitychange', start)
    return () => {
      cancelAnimationFrame(frame)
      calm.removeEventListener('change', start)
      document.removeEventListener('visibilitychange', start)
    }
  }, [read, active])
  return activity
}
