import { createStore } from 'zustand/vanilla'
import type { VynAiLiveVoiceCatalog } from '../../../shared/assistant/index.ts'
import type { LiveVoicePermissionMode } from '../../../shared/live-voice.ts'
import { compact } from '../../../shared/plain-checks.ts'
import { SILENT_VOICE_ACTIVITY, type VoiceActivity } from '../../audio/index.ts'
import { messageOf } from '../../kit/index.ts'
import type { AvatarConnection, AvatarConnectionCallbacks } from './avatar-connection.ts'
import type { LiveConversationState } from './conversation-state.ts'
import { LiveSession, type LiveVoiceBridge } from './live-session.ts'
import {
  availableLiveVoiceSettings,
  type LiveVoiceSettings,
  readLiveVoiceSettings,
  writeLiveVoiceSettings,
} from './live-voice-settings.ts'

/** What the conversation needs of the page. Each is asked anew whenever it matters. */
export interface LiveVoicePage {
  /** Null for a new chat. */
  chatId: () => number | null
  permissionMode: () => LiveVoicePermissionMode
  /** From 0 to 1. */
  volume: () => number
  /** Whatever else is heard has to stop. */
  onBeforeStart: () => void
  /** The chat in which the conversation runs. */
  onChat: (chatId: number) => void
}

interface LiveVoiceOptions {
  /** Null in builds without conversations by voice. */
  bridge: LiveVoiceBridge | null
  page: LiveVoicePage
  createAvatar: (callbacks: AvatarConnectionCallbacks) => AvatarConnection
}

/** Where a session was started: it belongs there and nowhere else. */
interface Place {
  chatId: number | null
  permissionMode: LiveVoicePermissionMode
}

/** Until a catalogue that couldn't be read is asked for again; each time twice as long. */
const FIRST_PAUSE_MS = 5_000
const LONGEST_PAUSE_MS = 5 * 60_000

const canTalk = (): boolean => 'AudioContext' in window && Boolean(navigator.mediaDevices?.getUserMedia)

/** The spoken conversation of a page: at most one session at a time, and what the user has chosen for it. */
export class LiveConversation {
  private readonly store = createStore<LiveConversationState>(() => ({
    catalog: null,
    catalogLoading: false,
    catalogError: '',
    settings: readLiveVoiceSettings(),
    active: false,
    phase: 'connecting',
    muted: false,
    canInterrupt: false,
    userText: '',
    assistantText: '',
    error: '',
    notice: '',
    metrics: {},
    avatarStream: null,
    avatarState: 'idle',
    avatarPaused: false,
  }))
  private isShown = false
  /** Whoever reads the catalogue now. */
  private reading = {}
  private nextReading: ReturnType<typeof setTimeout> | undefined
  private session: LiveSession | null = null
  private place: Place | null = null
  /** Stays the same until the call is ended, however many sessions it takes. */
  private callId: string | null = null
  /** Another one with every start and every end. */
  private turn = {}
  /** The end of all sessions before: none begins while another still has the microphone. */
  private teardown: Promise<unknown> = Promise.resolve()

  constructor(private readonly options: LiveVoiceOptions) {}

  readonly get = (): LiveConversationState => this.store.getState()
  readonly subscribe = (listener: () => void) => this.store.subscribe(listener)

  /** The page is there, for this account, until what this answers is called. */
  show(): () => void {
    this.isShown = true
    const stopHearing = this.options.bridge?.onEvent(event => {
      if (event.sessionId === this.session?.id) this.session.receive(event)
    })
    this.set({ catalog: null, catalogError: '' })
    void this.readCatalog()
    return () => {
      this.stop()
      this.isShown = false
      this.reading = {}
      clearTimeout(this.nextReading)
      stopHearing?.()
    }
  }

  /** A session ends when the page leaves the chat or the permission that it was started with. */
  followPage(): void {
    const { place } = this
    const { chatId, permissionMode } = this.options.page
    if (place && (place.chatId !== chatId() || place.permissionMode !== permissionMode())) this.stop()
  }

  readonly toggle = (): void => {
    if (this.get().active) this.stop()
    else void this.start()
  }

  readonly stop = (): void => {
    this.endSession()
    this.callId = null
    this.set({ active: false, error: '', muted: false })
  }

  readonly toggleMute = (): void => {
    this.set({ muted: !this.get().muted })
    this.session?.muteChanged()
  }

  readonly interrupt = (): void => this.session?.interrupt()

  /** There is one to choose, and this window can show it. */
  offersAvatar(): boolean {
    return (this.get().catalog?.avatars.length ?? 0) > 0 && 'RTCPeerConnection' in window
  }

  /** Whether the user can talk to the assistant here. */
  isAvailable(): boolean {
    return this.options.bridge !== null && this.get().catalog?.available === true && canTalk()
  }

  readonly avatarFailed = (): void => this.session?.avatarFailed()

  readonly readActivity = (): VoiceActivity => this.session?.readActivity() ?? SILENT_VOICE_ACTIVITY

  /** Other words for the same call: another voice or view takes another session, and the call goes on in it. */
  readonly changeSettings = (patch: Partial<LiveVoiceSettings>): void => {
    const { catalog, settings, active, error } = this.get()
    if (!catalog?.available) return
    const next = availableLiveVoiceSettings(catalog, { ...settings, ...patch })
    this.keep(next)
    const sameVoice = next.voiceProfileId === settings.voiceProfileId
    if (this.session && settings.visualMode === 'avatar' && next.visualMode === 'audio' && sameVoice) {
      this.session.leaveAvatar()
      return
    }
    const sameAvatar = next.visualMode === 'audio' || next.avatarProfileId === settings.avatarProfileId
    if (sameVoice && sameAvatar && next.visualMode === settings.visualMode) return
    if (!active && error === '') return
    this.endSession()
    const avatarState = next.visualMode === 'avatar' ? 'connecting' : 'idle'
    this.set({ active: true, phase: 'connecting', error: '', avatarState })
    const { turn } = this
    void this.teardown.then(() => {
      if (this.turn === turn && this.isShown) void this.start()
    })
  }

  /** With the press of the shortcut that asks for it, if there was one. */
  readonly start = async (shortcutRequestId?: string): Promise<void> => {
    const { bridge, page, createAvatar } = this.options
    if (!bridge || !canTalk() || this.session) return
    this.turn = {}
    this.callId ??= crypto.randomUUID()
    const clientCallId = this.callId
    const place = { chatId: page.chatId(), permissionMode: page.permissionMode() }
    const session = new LiveSession({
      bridge,
      volume: page.volume,
      isMuted: () => this.get().muted,
      createAvatar,
      change: patch => this.set(patch),
      fail: message => this.fail(message),
    })
    const isStill = () => this.session === session
    this.session = session
    this.place = place
    this.set({
      active: true,
      phase: 'connecting',
      error: '',
      notice: '',
      avatarPaused: false,
      metrics: {},
      userText: '',
      assistantText: '',
    })
    try {
      await this.teardown
      if (!isStill()) return
      page.onBeforeStart()
      const catalog = this.get().catalog ?? (await bridge.capabilities())
      if (!isStill()) return
      await session.openOutput()
      if (!isStill()) return
      const { visualMode, voiceProfileId, avatarProfileId } = this.choose(catalog)
      if (visualMode === 'avatar') session.prepareAvatar()
      const { chatId } = await session.connect({
        ...place,
        visualMode,
        clientCallId,
        voiceProfileId,
        ...compact({
          avatarProfileId: visualMode === 'avatar' ? (avatarProfileId ?? undefined) : undefined,
          shortcutRequestId,
        }),
      })
      if (!isStill()) return
      place.chatId = chatId
      page.onChat(chatId)
      if (isStill()) session.begin()
    } catch (failure) {
      if (isStill()) this.fail(messageOf(failure, 'Live voice could not start.'))
    }
  }

  /** Asks again by itself until there is one. */
  readonly readCatalog = async (pause = FIRST_PAUSE_MS): Promise<void> => {
    const { bridge } = this.options
    const reading = {}
    this.reading = reading
    clearTimeout(this.nextReading)
    this.set({ catalogLoading: bridge !== null })
    if (!bridge) return
    try {
      const catalog = await bridge.capabilities()
      if (this.reading !== reading) return
      this.set({ catalog, catalogError: '' })
      if (catalog.available) this.keep(availableLiveVoiceSettings(catalog, this.get().settings))
    } catch {
      if (this.reading !== reading) return
      this.set({ catalogError: 'Conversation voices could not be loaded. Please try again.' })
      this.nextReading = setTimeout(() => {
        if (!this.get().catalog) void this.readCatalog(Math.min(2 * pause, LONGEST_PAUSE_MS))
      }, pause)
    }
    this.set({ catalogLoading: false })
  }

  /** What the session is started with. */
  private choose(catalog: VynAiLiveVoiceCatalog): LiveVoiceSettings & { voiceProfileId: string } {
    if (!catalog.available) throw new Error('Live conversation is not available right now.')
    const selected = availableLiveVoiceSettings(catalog, this.get().settings)
    const { voiceProfileId } = selected
    if (voiceProfileId === null) throw new Error('Choose an available conversation voice.')
    this.set({ catalog })
    this.keep(selected)
    return { ...selected, voiceProfileId }
  }

  private keep(settings: LiveVoiceSettings): void {
    this.set({ settings })
    writeLiveVoiceSettings(settings)
  }

  /** The call may be tried again: it keeps its name and whether it is muted. */
  private fail(message: string): void {
    this.endSession()
    this.set({ active: false, error: message, phase: 'error' })
  }

  private endSession(): void {
    const { session, teardown } = this
    this.turn = {}
    this.session = null
    this.place = null
    if (session) this.teardown = Promise.all([teardown, session.end()])
    this.set({ avatarStream: null, avatarState: 'idle', canInterrupt: false })
  }

  private set(patch: Partial<LiveConversationState>): void {
    this.store.setState(patch)
  }
}
