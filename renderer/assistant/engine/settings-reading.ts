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
    const read = await this.read().catch(() => null)
    const { settings } = this.store.get()
    // The first reading may have failed: then all of them are news.
    if (this.store.isShown && read) this.store.set({ settings: settings ? { ...settings, skills: read.skills } : read })
  }
}
