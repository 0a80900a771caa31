import type { VynAiChatSummary } from '../../shared/assistant/index.ts'
import type { DesktopSession } from '../identity/index.ts'
import { VynAiUnavailableError } from './failures.ts'

/** The client of the assistant service. It keeps nothing between calls. */
export class VynAiService {
  /** The live chats of the session's assistant account. */
  async chats(_session: DesktopSession): Promise<{ chats: VynAiChatSummary[] }> {
    throw new VynAiUnavailableError('Vyn AI is not part of this build yet.')
  }
}
