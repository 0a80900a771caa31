// Proposals, decisions and runs at the assistant of this machine, read by the application's own client.

import { randomUUID } from 'node:crypto'
import { beforeEach, expect, it } from 'vitest'
import { saveSale } from '../../local-services/business/writes/index.ts'
import type { Account } from '../../local-services/contract.ts'
import { startRoutedServices } from '../../local-services/routed-services.ts'
import type { VynAiCustomization } from '../../shared/assistant/index.ts'
import { createHttp, systemClock } from '../core/index.ts'
import { localPos } from '../gateway/vyn/local-pos.ts'
import type { DesktopSession } from '../identity/index.ts'
import { createVynAiService } from './index.ts'

const vynApi = 'https://pos.vyn.test/mobile-app/v1'
const services = await startRoutedServices({ today: '2026-03-12' })
const { switches } = services
/**
 * One client and one set of services serve all tests here; the session is made anew before each
 * test.
 */
const vynAi = createVynAiService({ clock: systemClock, http: createHttp(), vynApiUrl: () => vynApi, log: () => {} })
let pos: DesktopSession

beforeEach(async () => {
  switches.reset()
  switches.setAssistant({ pace: 0 })
  pos = (await localPos(vynApi, 'mara', services.password)).session
})

const latest = async (): Promise<VynAiCustomization> => {
  // Relies on the list having the most recently changed customization first, which `proposed`
  // needs in order to notice a change.
  const [first] = (await vynAi.customizations(pos)).customizations
  if (!first) throw new Error('Nothing is proposed')
  return first
}

/** Says it to the assistant, and waits for what comes of it. */
const proposed = async (text: string): Promise<VynAiCustomization> => {
  // The change is noticed by updated_at and not by id, because a request such as 'Make that
  // automation 4,000' revises an existing customization and keeps its id. There must already be
  // one in the list, or `latest` throws.
  const before = await latest()
  await switches.say('mara', text)
  await expect.poll(async () => (await latest()).updated_at).not.toBe(before.updated_at)
  return latest()
}

/**
 * The checksum ties the decision to the revision that the caller saw. Every call makes a new
 * idempotency key, so approving and deploying the same customization are separate requests.
 */
const decision = ({ id, revision }: VynAiCustomization) => ({
  customizationId: id,
  revisionChecksum: revision?.checksum ?? '',
  idempotencyKey: randomUUID(),
})

const deploy = async (customization: VynAiCustomization) => {
  // Taken from the customization as it was passed in. After a rejection the caller must pass the
  // reissued one, because the approval of the older object is closed.
  const approvalId = customization.approval?.id ?? ''
  await vynAi.approveCustomization(pos, decision(customization))
  return vynAi.deployCustomization(pos, { ...decision(customization), approvalId, confirmation: 'DEPLOY' })
}

/** An invoice like one of the book's own. */
const issue = (dueDate: string) => {
  const { book } = services
  // An issued invoice of company 1 serves as the model; a draft would not do for one that is meant
  // to fall due.
  const like = book.sales.find(one => one.companyId === 1 && !one.draft)
  if (!like) throw new Error('There are no sales')
  // The line keys are left out so that the copy doesn't carry those of the original invoice. The
  // due date alone varies between calls.
  saveSale(book, { id: 11 } as Account, {
    ...like,
    date: '2026-02-01',
    dueDate,
    lines: like.lines.map(({ key: _, ...line }) => line),
  })
}

it('shows an automation in each state at first', async () => {
  const { customizations } = await vynAi.customizations(pos)
  expect(customizations.map(({ state }) => state)).toEqual([
    ...['awaiting_approval', 'deployed', 'verification_failed', 'rolled_back', 'drafting'],
  ])
  // Index 1 is the deployed automation in the order checked above.
  const { executions } = await vynAi.customizationExecutions(pos, customizations[1]?.id ?? '')
  expect(executions.map(({ state }) => state)).toEqual(['succeeded', 'uncertain', 'succeeded'])
})

it('reminds of an invoice that is a week overdue, once that was approved and deployed', async () => {
  const reminder = await proposed('Remind me when an invoice is a week overdue')
  expect(reminder.preview).toMatchObject({
    conditions: [{ path: 'event.days_overdue', operator: 'gte', value: 7 }],
    actions: [{ recipient: { kind: 'literal' } }],
  })
  const runs = async () => (await vynAi.customizationExecutions(pos, reminder.id)).executions
  // This invoice is 20 days overdue on 12 March, but nothing is deployed yet, so it must cause no
  // run.
  issue('2026-02-20')
  expect(await runs()).toEqual([])
  const { customization } = await deploy(reminder)
  expect(customization).toMatchObject({
    ...{ state: 'deployed', approval: { status: 'consumed' }, deployment: { state: 'verified' } },
    active_automation: { definition_checksum: reminder.revision?.checksum },
  })
  // Due on 10 March it is 2 days overdue and stays below the limit. The next one, due on 5 March,
  // is exactly 7 days overdue and just meets 'gte'. One run is therefore expected, and the invoice
  // issued before the deployment adds none.
  issue('2026-03-10')
  issue('2026-03-05')
  await expect.poll(async () => (await runs()).map(({ state }) => state)).toEqual(['succeeded'])

  const active = customization.active_automation
  // Names the right deployment but a checksum that is not the active one's, so the service must
  // refuse it. The second attempt corrects the checksum and takes a new idempotency key, as it is
  // a different request.
  const rollback = {
    ...{ customizationId: reminder.id, idempotencyKey: randomUUID(), confirmation: 'ROLLBACK' as const },
    ...{ deploymentId: active?.deployment_id ?? '', automationVersion: 1, definitionChecksum: '0'.repeat(64) },
  }
  await expect(vynAi.rollbackCustomization(pos, rollback)).rejects.toThrow('Another deployment is active by now.')
  const definitionChecksum = active?.definition_checksum ?? ''
  const rolledBack = { ...rollback, definitionChecksum, idempotencyKey: randomUUID() }
  expect((await vynAi.rollbackCustomization(pos, rolledBack)).customization.state).toBe('rolled_back')
  // Twenty days overdue would have caused a run before the rollback; now the count must stay at 1.
  issue('2026-02-20')
  expect(await runs()).toHaveLength(1)
})

it('takes a decision only on the revision that is there', async () => {
  const first = await proposed('Text the customer when an invoice is over 3,000')
  // The change adds revision 2 to the same customization. `first` still holds the checksum of
  // revision 1, so a decision made with it is refused.
  const changed = await proposed('Make that automation 4,000')
  expect(changed).toMatchObject({ id: first.id, revision: { number: 2, diff: expect.stringContaining('>= 4000') } })
  await expect(vynAi.approveCustomization(pos, decision(first))).rejects.toThrow('This revision was changed.')
  await vynAi.rejectCustomization(pos, decision(changed))
  // The rejection closed the approval, so this already fails at the approving step. A reissued
  // approval opens the same revision to a decision again.
  await expect(deploy(changed)).rejects.toThrow('This approval is no longer open.')
  const { customization } = await vynAi.reissueCustomizationApproval(pos, decision(changed))
  expect((await deploy(customization)).customization.state).toBe('deployed')
})

it('says when a deployment failed its verification, or can’t be deployed at all', async () => {
  // The proposal and its approval go through, and only the check after deploying finds that no
  // company uses the currency. The customization then stays in the list as failed.
  await expect(deploy(await proposed('Text customers when an invoice is over 900 CHF'))).rejects.toThrow(
    'Verification failed: no company here invoices in CHF.',
  )
  expect((await latest()).state).toBe('verification_failed')
  // Here the revision itself is marked as not deployable, so it is refused whatever the user
  // approves.
  const personal = await proposed('Text customers in your own words when an invoice is issued')
  expect(personal.revision?.security).toMatchObject({ deployable: false })
  await expect(deploy(personal)).rejects.toThrow('can’t be deployed')
})
