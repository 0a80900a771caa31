// Records of the assistant service as tests need them.

import type { VynAiMessage } from '../../../shared/assistant/index.ts'

export const message = (id: number, more: Partial<VynAiMessage> = {}): VynAiMessage => ({
  id,
  role: 'owner',
  body: `Message ${id}`,
  requires_owner_action: false,
  created_at: null,
  ...more,
})
