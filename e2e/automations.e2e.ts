// An automation from its proposal to its end, as its owner decides.

import { expect, it } from 'vitest'
import { launchSignedIn, serve, until } from './harness.ts'
import { button, field, go } from './page-steps.ts'

const services = await serve({ today: '2026-03-31' })

it.each([
  ['Vyn POS', undefined],
  ['a Vyn Enterprise workspace', 'acme'],
])('at %s a proposal is approved, deployed by its word, and rolled back', async (_, workspace) => {
  const { switches } = services
  switches.reset()
  switches.setAssistant({ pace: 0 })
  const application = await launchSignedIn(services, { workspace })
  const { page } = application
  await go(page, '/vyn-ai/customizations')
  await page.locator('::-p-text(Text the customer about large invoices)').wait()

  // The proposal below is announced to an open page, so the connection has to stand before the
  // person speaks.
  await until('the assistant’s connection', () => switches.pushToAssistant('mara', 'vyn-ai.event', {}))
  // Without a workspace the value stays undefined; otherwise it is the first workspace of the
  // services.
  const place = { workspace: workspace && services.workspaces[0] }
  // Said through the service and not typed on this page, which has to show the new proposal
  // without being loaded again.
  await switches.say('mara', 'Remind me when an invoice is a week overdue', place)
  await page.locator('::-p-text(Text Mara about overdue invoices)').click()
  await page.locator('::-p-text(event.days_overdue)').wait()

  await button(page, 'Approve revision').click()
  await field(page, 'Reason Optional').fill('Agreed')
  // The service decides, but its answer gets lost.
  switches.fault({ path: '/vyn-ai/customizations/*/approve', drop: 'after' })
  await button(page, 'Approve exact revision').click()

  // The page has to find out by itself that the approval went through, because the answer to it
  // was lost. Deploying is offered after that.
  await button(page, 'Deploy').click()
  await field(page, 'Type DEPLOY to confirm').fill('DEPLOY')
  await button(page, 'Deploy exact revision').click()
  await button(page, 'Rollback').click()
  await field(page, 'Type ROLLBACK to confirm').fill('ROLLBACK')
  await button(page, 'Rollback exact deployment').click()
  await page.locator('main ::-p-text(Rolled Back)').wait()

  const decisions = switches.requests().filter(({ method, path }) => method === 'POST' && path.includes('customiz'))
  // The last part of each path names the decision. The list shows their order, and also that the
  // lost answer did not lead to a second approval.
  expect(decisions.map(({ path }) => path.split('/').at(-1))).toEqual(['approve', 'deploy', 'rollback'])

  // A page that was taken over could write the words as well. The person's last press sets off one of a kind at most.
  const refusals = await application.onScreen(async ({ vynAi }) => {
    const [id, checksum] = ['a0000000-0000-4000-8000-000000000001', 'a'.repeat(64)]
    const target = { customizationId: id, idempotencyKey: 'decision-00000001' }
    const revision = { ...target, revisionChecksum: checksum }
    const running = { deploymentId: id, automationVersion: 1, definitionChecksum: checksum }
    // Functions, not calls, so that the same three attempts can be made twice.
    const decide = [
      () => vynAi.approveCustomization(revision),
      () => vynAi.deployCustomization({ ...revision, approvalId: id, confirmation: 'DEPLOY' }),
      () => vynAi.rollbackCustomization({ ...target, ...running, confirmation: 'ROLLBACK' }),
    ]
    // A refusal becomes its message. An attempt that went through would give its result instead
    // and fail the comparison below.
    const told = () => Promise.all(decide.map(act => act().catch((refused: Error) => refused.message)))
    // The first round uses up what the last press on the page may still permit. The second has no
    // press left to lean on, so all three must be refused.
    await told()
    return told()
  })
  expect(refusals).toEqual(Array(3).fill(expect.stringMatching(/^Only a click or a key press of yours/)))
})
