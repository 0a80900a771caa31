import { afterEach, expect, it } from 'vitest'
import { held, openPage, ScriptedAssistant } from '../engine/scripted-assistant.ts'
import { attachFile } from './attach-file.ts'

const file = { id: 'a1', name: 'Invoice.pdf', mime_type: 'application/pdf', size: 10, sha256: 'x' }

afterEach(() => void Reflect.deleteProperty(globalThis, 'window'))

const uploadHeld = () => {
  const upload = held()
  const vynAi = { selectAttachment: () => upload.wait.then(() => file) }
  Object.assign(globalThis, { window: { orvanta: { vynAi } } })
  return upload
}

it('a file that is uploaded goes with the chat that a suggested question opens meanwhile', async () => {
  const { conversation } = await openPage()
  const upload = uploadHeld()
  const attaching = attachFile(conversation)
  await conversation.send('Who owes us money?')
  upload.release()
  await attaching
  expect(conversation.get()).toMatchObject({ chatId: 1, pendingAttachments: [file] })
})

it.each([
  ['stays when the turn is stopped meanwhile', [1], [file]],
  ['is left behind in another chat', [2], []],
  ['is there when the user comes back', [2, 1], [file]],
])('a file that is uploaded %s', async (_, chats, attached) => {
  const assistant = new ScriptedAssistant()
  for (const id of [1, 2]) assistant.addChat(id)
  const { conversation } = await openPage(assistant, 1)
  assistant.happen(1, 'claimed')
  const upload = uploadHeld()
  const attaching = attachFile(conversation)
  await conversation.stopGenerating()
  for (const chat of chats) await conversation.openChat(chat)
  upload.release()
  await attaching
  expect(conversation.get()).toMatchObject({ pendingAttachments: attached, uploadingAttachment: false })
})
