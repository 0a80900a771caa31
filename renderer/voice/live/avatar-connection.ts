import type { AvatarIceServer } from '../../../shared/avatar-ice-servers.ts'
import type { AudioActivity } from '../../audio/index.ts'

/** The assistant as a video with a sound of its own. */
export interface AvatarConnection {
  connect: (iceServers: AvatarIceServer[]) => Promise<void>
  acceptAnswer: (serverSdp: string) => Promise<void>
  /** Its sound is heard from now on. */
  startPlayback: () => void
  clearPlayback: () => void
  isPlaying: () => boolean
  readActivity: () => AudioActivity
  close: () => void
}

export interface AvatarConnectionCallbacks {
  sendOffer: (clientSdp: string) => Promise<void>
  volume: () => number
  /** It begins or ends to be heard. */
  onPlaybackChanged: (playing: boolean) => void
  onStream: (stream: MediaStream | null) => void
  onState: (state: 'connecting' | 'ready' | 'unavailable') => void
}
