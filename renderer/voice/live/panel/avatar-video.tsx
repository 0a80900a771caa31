/*
 * Shows a media stream in a muted video element and reports when it can't be shown. One effect
 * attaches the stream and watches for its end; the other, which runs after it, starts or pauses
 * playback.
 */
import { useEffect, useEffectEvent, useRef } from 'react'
import styles from './live-listening.module.css'

/** The assistant's face. Its sound is played elsewhere, so that it can fall silent at once. */
export const AvatarVideo = ({
  stream,
  paused,
  onUnavailable,
}: {
  stream: MediaStream
  paused: boolean
  onUnavailable: () => void
}) => {
  const video = useRef<HTMLVideoElement>(null)
  // Calls the newest callback without making it a reason to attach the stream again.
  const fail = useEffectEvent(onUnavailable)

  useEffect(() => {
    const element = video.current
    if (!element) return
    element.srcObject = stream
    const tracks = stream.getVideoTracks()
    const lost = () => fail()
    // Tracks that ended earlier send no event any more, so they are checked once by hand. A stream
    // without video tracks counts as lost too.
    if (!tracks.some(({ readyState }) => readyState === 'live')) lost()
    for (const track of tracks) track.addEventListener('ended', lost)
    stream.addEventListener('inactive', lost)
    return () => {
      for (const track of tracks) track.removeEventListener('ended', lost)
      stream.removeEventListener('inactive', lost)
      element.pause()
      element.srcObject = null
    }
  }, [stream])

  // biome-ignore lint/correctness/useExhaustiveDependencies: another stream has to be started as well
  useEffect(() => {
    const element = video.current
    if (!element) return
    if (paused) {
      element.pause()
      return
    }
    // play() is rejected when a pause or another stream cuts it short. That is no failure, so a
    // superseded call keeps quiet.
    let isCurrent = true
    element.play().catch(() => {
      if (isCurrent) fail()
    })
    return () => {
      isCurrent = false
    }
  }, [stream, paused])

  return (
    <video
      ref={video}
      muted
      playsInline
      aria-label="Vyn AI live avatar"
      className={styles.video}
      onError={onUnavailable}
    />
  )
}
