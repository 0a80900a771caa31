/*
 * Renders the whole customizations page against a scripted `window.orvanta` and checks what a
 * person can read and do there. Most tests go through `open`, which installs the answers, renders
 * and waits for the page to settle before it returns the fake calls. The test of the unreadable
 * list sets up its own window, because its first call has to fail. The label helpers are also
 * checked directly where the page would show too little of them.
 */
import { cleanup, fireEvent, render, screen, waitFor, within } from '@testing-library/react'
import userEvent from '@testing-library/user-event'
import { afterEach, expect, it, vi } from 'vitest'
import type { VynAiCustomization } from '../../shared/assistant/index.ts'
import { scriptedCustomization, scriptedExecution } from '../../shared/assistant/scripted-automations.ts'
import { VynAiCustomizationsPage } from './customizations-page.tsx'
import { conditionValue, customizationDateLabel, executionTime, sentence } from './labels.ts'

// The pages share one document, so one left standing would answer the next test's queries too.
afterEach(cleanup)

const open = async (customization?: VynAiCustomization, executions: object[] = []) => {
  // Each call gets the same answer, however often the page asks again.
  const answer = (value: object) => vi.fn<() => Promise<object>>(async () => value)
  const vynAi = {
    customizations: answer({ customizations: customization ? [customization] : [] }),
    customization: answer({ customization }),
    customizationExecutions: answer({ executions }),
    deployCustomization: answer({ customization }),
  }
  Object.assign(window, { orvanta: { vynAi, realtime: { onVynAiControlPlaneEvent: () => () => undefined } } })
  render(<VynAiCustomizationsPage />)
  // Until this text is there the answers have not been drawn, and a query made at once could miss
  // them.
  await screen.findByText(customization ? 'Proposed automation' : 'Build a business automation with Vyn AI')
  return vynAi
}

const approval = scriptedCustomization().approval as NonNullable<VynAiCustomization['approval']>
const revision = scriptedCustomization().revision as NonNullable<VynAiCustomization['revision']>
const preview = scriptedCustomization().preview as NonNullable<VynAiCustomization['preview']>

// Each row changes a few fields of the scripted automation and names the texts that must follow.
// The two past approvals have the same date: the rejected one reads Expired, while the consumed
// one stays Consumed, so the date alone does not decide.
it.each<[string, Partial<VynAiCustomization>, string[]]>([
  ['without a preview', { preview: null }, ['The draft preview is not ready yet. Orvanta will refresh when']],
  ['without an approval', { approval: null }, ['Not Requested']],
  [
    'whose rejected approval is over',
    { approval: { ...approval, status: 'rejected', expires_at: '2026-01-01' } },
    ['Expired'],
  ],
  [
    'whose consumed approval is over',
    { approval: { ...approval, status: 'consumed', expires_at: '2026-01-01' } },
    ['Consumed'],
  ],
  ['for every invoice', { preview: { ...preview, conditions: [] } }, ['Every newly inserted Sales Invoice.']],
  [
    'that can’t be deployed',
    { revision: { ...revision, security: { ...revision.security, deployable: false, document_projection: [] } } },
    ['This revision is not deployable.', 'Document projection: none'],
  ],
])('shows an automation %s', async (_, more, texts) => {
  await open(scriptedCustomization(more))
  // With `exact` off a part of the text is enough, but getByText still throws when it finds none
  // or more than one.
  for (const text of texts) expect(screen.getByText(text, { exact: false })).toBeTruthy()
})

it('deploys only when the exact word is typed, and closes only by those who want to', async () => {
  const customization = scriptedCustomization({ state: 'approved', approval: { ...approval, status: 'approved' } })
  const { deployCustomization } = await open(customization)
  fireEvent.click(screen.getByRole('button', { name: 'Deploy' }))
  const dialog = await screen.findByRole('dialog', { name: 'Deploy this automation?' })
  // The dialog has to show the checksum, so that the person sees which revision is meant.
  expect(within(dialog).getByText(revision.checksum)).toBeTruthy()
  const confirm = within(dialog).getByRole<HTMLButtonElement>('button', { name: 'Deploy exact revision' })
  const word = within(dialog).getByRole('textbox', { name: 'Type DEPLOY to confirm' })
  // The right letters in the wrong case must leave the button locked.
  fireEvent.change(word, { target: { value: 'deploy' } })
  expect(confirm.disabled).toBe(true)
  fireEvent.change(word, { target: { value: 'DEPLOY' } })
  // The word is right by now, so this shows that Enter in the field does not deploy; only the
  // button does.
  fireEvent.keyDown(word, { key: 'Enter' })
  expect(deployCustomization).not.toHaveBeenCalled()
  fireEvent.click(confirm)
  expect(deployCustomization).toHaveBeenCalledOnce()
})

it('leaves the keyboard beside the decisions when the one that was made is offered no more', async () => {
  const vynAi = await open(scriptedCustomization())
  const approved = scriptedCustomization({ state: 'approved', approval: { ...approval, status: 'approved' } })
  // `open` returned the very object the window holds, so a call added now is there when the page
  // makes it.
  Object.assign(vynAi, { approveCustomization: async () => ({ customization: approved }) })
  // Unlike fireEvent, user-event moves the focus as a real click does, and the focus is what this
  // test is about.
  const user = userEvent.setup()
  await user.click(screen.getByRole('button', { name: 'Approve revision' }))
  await user.click(await screen.findByRole('button', { name: 'Approve exact revision' }))
  // The button that had the focus is gone once the revision is approved; the focus must land on
  // the footer instead of falling back to the body.
  await waitFor(() => expect(document.activeElement?.tagName).toBe('FOOTER'))
})

it('tells how runs ended, and nothing of whom they wrote to', async () => {
  const [action] = scriptedExecution().actions
  // The run has no completion time, so its time has to come from `uncertain_at`.
  const uncertain = scriptedExecution({
    ...{ state: 'uncertain', completed_at: null, uncertain_at: '2026-03-02T08:00:00Z' },
    actions: [{ ...action, provider_reference: null, state: 'uncertain' } as never],
  })
  await open(scriptedCustomization(), [uncertain])
  // The number in the tab's name is the count of runs, here one.
  fireEvent.click(await screen.findByRole('tab', { name: 'Executions 1' }))
  expect(screen.getByText('No provider reference · At Most Once')).toBeTruthy()
  expect(executionTime(uncertain)).toBe(customizationDateLabel('2026-03-02T08:00:00Z'))
  // With all four times missing there is still a text to show, not an invalid date.
  const never = { started_at: null, completed_at: null, uncertain_at: null, created_at: null }
  expect(executionTime(scriptedExecution(never))).toBe('Not recorded')
})

it('shows what it can when the list can’t be read', async () => {
  const customizations = () => Promise.reject(new Error('Vyn AI is unavailable right now.'))
  Object.assign(window, {
    orvanta: { vynAi: { customizations }, realtime: { onVynAiControlPlaneEvent: () => () => undefined } },
  })
  render(<VynAiCustomizationsPage />)
  // Waits for the rejected call to reach the page; only then does the missing hint below prove
  // something.
  expect(await screen.findByRole('button', { name: 'Retry' })).toBeTruthy()
  expect(screen.queryByText('No customization drafts yet.', { exact: false })).toBeNull()
})

it('names codes and values', () => {
  // Underscores and dots part words as spaces do, and only the first letter of each is raised:
  // `a.b2c` becomes `A B2c`.
  expect(['not requested', 'at_most_once', 'a.b2c'].map(sentence)).toEqual(['Not Requested', 'At Most Once', 'A B2c'])
  // Quotes tell the text "USD" from a bare value such as null. JSON.stringify throws on a bigint,
  // and such a value must still get a label.
  expect([undefined, 'USD', null, 5n].map(conditionValue)).toEqual(['Not set', '"USD"', 'null', 'Unavailable'])
})
