import type { VynAiSettings } from '../../../shared/assistant/index.ts'
import { messageOf } from '../../kit/index.ts'
import type { ConversationStore } from './conversation-store.ts'
import type { AssistantService } from './outside.ts'

export class SettingsReading {
  private reading: Promise<VynAiSettings> | null = null

  constructor(
    private readonly store: ConversationStore,
    private readonly service: Pick<AssistantService, 'settings'>,
  ) {}

  /** Whoever asks while a reading runs gets the same. */
  read(): Promise<VynAiSettings> {
    this.reading ??= this.service.settings().finally(() => {
      this.reading = null
    })
    return this.reading
  }

  async load(): Promise<void> {
    const loaded = await this.read().then(
      settings => ({ settings }),
      failure => ({ error: messageOf(failure, 'Vyn AI is unavailable right now.') }),
    )
    if (this.store.isShown) this.store.set({ ...loaded, settingsLoading: false })
  }

  /** A new chat begins with what the assistant offers now; without an answer, with what it offered before. */
  async refreshSkills(): Promise<void> {
    const skills = await this.read().then(
      settings => settings.skills,
      () => null,
    )
    const { settings } = this.store.get()
    if (this.store.isShown && skills && settings) this.store.set({ settings: { ...settings, skills } })
  }
}
