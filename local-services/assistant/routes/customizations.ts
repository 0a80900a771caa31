// Automations that the assistant has proposed, and what their owner decides. A decision must name what is there now.

import type { Hono } from 'hono'
import { posData } from '../../contract.ts'
import { readBody } from '../../pos/request.ts'
import type { SignedInEnv } from '../../pos/sessions.ts'
import type { Assistant } from '../assistant.ts'
import type { Automation } from '../automations/automation.ts'
import { customizationView, executionView } from '../automations/views.ts'
import { type AssistantContext, invalid, ownerOf, textOf } from './common.ts'

/**
 * Lists the owner's automations and their runs, and takes the owner's decisions on them. Each
 * route with an id looks the automation up under the signed-in owner; the routes that change
 * something hand it to the shared automations object and then answer with a view of that same
 * automation. The two list routes cut their rows to a limit from 1 to 100, which is 50 when none
 * is given; 2.5 or 101 is refused.
 */
const limitOf = (context: AssistantContext): number => {
  const limit = Number(context.req.query('limit') ?? 50)
  if (!Number.isInteger(limit) || limit < 1 || limit > 100) throw invalid('limit', 'The limit must be from 1 to 100.')
  return limit
}

export const customizationRoutes = (app: Hono<SignedInEnv>, { automations }: Assistant): void => {
  const automationOf = (context: AssistantContext) => automations.get(ownerOf(context), context.req.param('id') ?? '')
  const answer = (context: AssistantContext, automation: Automation) =>
    context.json(posData({ customization: customizationView(automation) }))

  app.get('/customizations', context => {
    const customizations = automations.of(ownerOf(context)).slice(0, limitOf(context)).map(customizationView)
    return context.json(posData({ customizations }))
  })

  app.get('/customizations/:id', context => answer(context, automationOf(context)))

  app.get('/customizations/:id/executions', context => {
    const { runs } = automationOf(context)
    return context.json(posData({ executions: runs.slice(0, limitOf(context)).map(executionView) }))
  })

  for (const [path, verdict] of [
    ['approve', 'approved'],
    ['reject', 'rejected'],
  ] as const)
    app.post(`/customizations/:id/${path}`, async context => {
      const body = await readBody(context, 'revision_checksum', 'reason')
      // The reason is only passed through textOf here: the result is dropped, and decide does not
      // receive it.
      textOf(body, 'reason', 2000)
      // The lookup comes after the body has been read. From here to the decision there is no
      // await, so no other request can run in between and change the automation.
      const automation = automationOf(context)
      automations.decide(automation, body.revision_checksum, verdict)
      return answer(context, automation)
    })

  app.post('/customizations/:id/approval/reissue', async context => {
    const { revision_checksum } = await readBody(context, 'revision_checksum')
    const automation = automationOf(context)
    automations.reissue(automation, revision_checksum)
    return answer(context, automation)
  })

  app.post('/customizations/:id/deploy', async context => {
    const body = await readBody(context, 'approval_id', 'revision_checksum', 'confirmation')
    // The word must match exactly, so deploy in small letters is refused, and this happens before
    // the automation is looked up.
    if (body.confirmation !== 'DEPLOY') throw invalid('confirmation', 'Type DEPLOY to confirm.')
    const automation = automationOf(context)
    automations.deploy(automation, body.revision_checksum, body.approval_id)
    return answer(context, automation)
  })

  app.post('/customizations/:id/rollback', async context => {
    // Taking confirmation out leaves in target the fields that tell rollBack where to return to.
    const { confirmation, ...target } = await readBody(
      context,
      'confirmation',
      'deployment_id',
      'automation_version',
      'definition_checksum',
    )
    if (confirmation !== 'ROLLBACK') throw invalid('confirmation', 'Type ROLLBACK to confirm.')
    const automation = automationOf(context)
    automations.rollBack(automation, target)
    return answer(context, automation)
  })
}
