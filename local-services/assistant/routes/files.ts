// Files handed to the assistant, and the projects that keep some of them.

import type { Hono } from 'hono'
import { posData } from '../../contract.ts'
import { readBody } from '../../pos/request.ts'
import type { SignedInEnv } from '../../pos/sessions.ts'
import type { Assistant } from '../assistant.ts'
import { now } from '../chats.ts'
import { attachmentView, projectFileView, projectView } from '../views.ts'
import { have, idOf, invalid, newAttachment, ownerOf, textOf } from './common.ts'

/**
 * Takes in uploaded files and gives them back, and manages projects with the files added to them.
 * An upload becomes an attachment in the assistant's map, and a project gets a file by naming an
 * attachment's id, so the attachment must exist first. Project changes are made on the project
 * object itself, and the answer is a view of what was changed.
 */
const LARGEST = 25 * 1024 * 1024
const PROJECT_FILES = 20

export const fileRoutes = (app: Hono<SignedInEnv>, assistant: Assistant, apiPath: string): void => {
  app.post('/attachments', async context => {
    // A body that cannot be read as a form becomes null and then an empty list, so it gets the
    // same refusal as a form without a file.
    const form = await context.req.raw.formData().catch(() => null)
    const parts = form ? [...form] : []
    const [name, file] = parts[0] ?? []
    // Counting the parts refuses a second file or an extra field, and a plain text field called
    // file fails at instanceof.
    if (parts.length !== 1 || name !== 'file' || !(file instanceof File)) throw invalid('file', 'One file is required.')
    if (file.size === 0) throw invalid('file', 'The file is empty.')
    // A file of exactly 26,214,400 bytes still passes; one byte more does not. Both size checks
    // come before the content is copied out below.
    if (file.size > LARGEST) throw invalid('file', 'The file may be at most 25 MB.')
    const content = new Uint8Array(await file.arrayBuffer())
    // A File has an empty type when the client named none, hence the general one as a fallback.
    const attachment = newAttachment(ownerOf(context), file.name, file.type || 'application/octet-stream', content)
    assistant.attachments.set(attachment.id, attachment)
    return context.json(posData({ attachment: attachmentView(attachment, apiPath) }), 201)
  })

  app.get('/attachments/:id/download', context => {
    const id = context.req.param('id').toLowerCase()
    const { content, type } = have(assistant.attachment(ownerOf(context), id), 'attachment')
    return context.body(content, 200, { 'Content-Type': type })
  })
}

export const projectRoutes = (app: Hono<SignedInEnv>, assistant: Assistant): void => {
  const { chats, projects } = assistant
  const project = (context: Parameters<typeof ownerOf>[0]) => assistant.project(ownerOf(context), idOf(context))
  const view = (one: ReturnType<typeof project>) => projectView(one, chats.of(one.owner))

  app.get('/projects', context => context.json(posData({ projects: assistant.projectsOf(ownerOf(context)).map(view) })))

  app.post('/projects', async context => {
    const body = await readBody(context, 'name', 'description', 'instructions')
    const created = assistant.newProject(
      ownerOf(context),
      textOf(body, 'name', 120, true).trim(),
      textOf(body, 'description', 2000),
      textOf(body, 'instructions', 8000),
    )
    return context.json(posData({ project: view(created) }), 201)
  })

  app.patch('/projects/:id', async context => {
    const one = project(context)
    const body = await readBody(context, 'name', 'description', 'instructions')
    if (Object.keys(body).length === 0) throw invalid('name', 'There is nothing to change.')
    // The new values are all worked out before Object.assign writes the first of them, so when one
    // field is refused the project stays as it was. A field that is left out keeps its value, but
    // updatedAt moves in any case.
    Object.assign(one, {
      name: body.name === undefined ? one.name : textOf(body, 'name', 120, true).trim(),
      description: body.description === undefined ? one.description : textOf(body, 'description', 2000),
      instructions: body.instructions === undefined ? one.instructions : textOf(body, 'instructions', 8000),
      updatedAt: now(),
    })
    return context.json(posData({ project: view(one) }))
  })

  /** The chats stay, outside any project. */
  app.delete('/projects/:id', context => {
    const one = project(context)
    // Chats point to their project by id. The ids are cleared before the project goes, or these
    // chats would name one that no longer exists.
    for (const chat of chats.of(one.owner)) if (chat.projectId === one.id) chat.projectId = null
    projects.delete(one.id)
    return context.json(posData({ deleted: true, id: one.id }))
  })

  app.get('/projects/:id/files', context =>
    context.json(posData({ files: project(context).files.map(projectFileView) })),
  )

  app.post('/projects/:id/files', async context => {
    const one = project(context)
    const body = await readBody(context, 'attachment_id')
    const attachment = assistant.attachment(one.owner, String(body.attachment_id))
    if (!attachment) throw invalid('attachment_id', 'The attachment was not found.')
    // With 19 files in the project the twentieth is still added; with 20 the request is refused
    // before addFile runs.
    if (one.files.length >= PROJECT_FILES) throw invalid('attachment_id', 'A project holds at most 20 files.')
    return context.json(posData({ file: projectFileView(assistant.addFile(one, attachment)) }), 201)
  })

  app.delete('/projects/:id/files/:file', context => {
    const one = project(context)
    const file = have(
      one.files.find(each => each.id === context.req.param('file')),
      'file',
    )
    // The file was just found in this same array, so indexOf cannot give -1, with which splice
    // would cut out the last file instead.
    one.files.splice(one.files.indexOf(file), 1)
    one.updatedAt = now()
    return context.json(posData({ deleted: true, id: file.id }))
  })
}
