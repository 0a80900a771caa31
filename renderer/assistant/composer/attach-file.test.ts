import { afterEach, expect, it } from 'vitest'
import { held, openPage, ScriptedAssistant } from '../engine/scripted-assistant.ts'
import { attachFile } from './attach-file.ts'

const file = { id: 'a1', name: 'Invoice.pdf', mime_type: 'application/pdf', size: 10, sha256: 'x' }

afterEach(() => void Reflect.deleteProperty(globalThis, 'window'))

it.each([
  ['stays when the turn is stopped meanwhile', 1, [file]],
  ['is left behind in another chat', 2, []],
])('a file that is uploaded %s', async (_, chatId, attached) => {
  const assistant = new ScriptedAssistant()
  for (const id of [1, 2]) assistant.addChat(id)
  const { conversation } = await openPage(assistant, 1)
  assistant.happen(1, 'claimed')
  const upload = held()
  const vynAi = { selectAttachment: () => upload.wait.then(() => file) }
  Object.assign(globalThis, { window: { orvanta: { vynAi } } })
  const attaching = attachFile(conversation)
  await conversation.stopGenerating()
  await conversation.openChat(chatId)
  upload.release()
  await attaching
  expect(conversation.get()).toMatchObject({ pendingAttachments: attached, uploadingAttachment: false })
})
