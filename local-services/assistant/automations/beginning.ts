// The automations that everybody finds at first, one in each state that there is to see.

import type { Account } from '../../contract.ts'
import type { Owner } from '../records.ts'
import type { Automation } from './automation.ts'
import type { Automations } from './automations.ts'
import type { Rule } from './rule.ts'

const HOUR = 3_600_000
const DAY = 24 * HOUR

/** Of a range that no telephone company gives out. */
export const mobileOf = ({ id }: Pick<Account, 'id'>): string => `+447700900${String(id).padStart(3, '0')}`

/**
 * Everything hangs on the account's first company, so an account without one gets no automations.
 * Each rule goes in through propose, with times given as milliseconds before now, so a larger
 * number lies further back. The steps of one automation must therefore run with falling numbers,
 * such as 18, 17 and 16 days for the thanks.
 */
export const prepareAutomations = (automations: Automations, account: Account, owner: Owner): void => {
  const [company] = account.companies
  if (!company) return
  const { currency, name } = company
  const customer = { kind: 'field', path: 'doc.contact_mobile' } as const
  const own = { kind: 'literal', value: mobileOf(account) } as const
  const above = (value: number) => ({ path: 'doc.grand_total', operator: 'gte', value }) as const
  const inCurrency = (value: string) => ({ path: 'doc.currency', operator: 'eq', value }) as const
  const withMobile = { path: 'doc.contact_mobile', operator: 'exists', value: true } as const
  const at = (ago: number) => new Date(Date.now() - ago).toISOString()

  // Adds requiresAi as false to the rules below, which are typed without it, and turns the age
  // into a timestamp.
  const propose = (ago: number, rule: Omit<Rule, 'requiresAi'>) =>
    automations.propose(owner, { ...rule, requiresAi: false }, at(ago))
  const approve = (automation: Automation, ago: number) =>
    automations.decide(automation, automation.revision.checksum, 'approved', at(ago))
  // The approval is dated one hour before the deployment, because adding to ago moves back in
  // time: 17 days gives an approval 17 days and 1 hour ago. Approving comes first, since the next
  // call passes on the id of that approval.
  const deploy = (automation: Automation, ago: number) => {
    approve(automation, ago + HOUR)
    automations.deploy(automation, automation.revision.checksum, automation.approval?.id, at(ago))
  }

  const drafting = propose(20 * DAY, {
    title: 'Notify the showroom of walk-in sales',
    request: 'Let the showroom know when somebody buys without an appointment.',
    conditions: [],
    recipient: own,
    message: 'Walk-in sale {{ doc.name }}',
  })
  // Sets the state directly on the proposed automation. In this state customizationView answers
  // null for both the preview and the revision.
  Object.assign(drafting, { state: 'drafting', approval: null })

  const thanks = propose(18 * DAY, {
    title: 'Thank new customers',
    request: 'Thank customers by text for every order.',
    conditions: [withMobile],
    recipient: customer,
    message: `${name}: thank you for your order {{ doc.name }}.`,
  })
  deploy(thanks, 17 * DAY)
  // The ids are read from the active deployment before the call runs, so this has to follow
  // deploy.
  automations.rollBack(
    thanks,
    {
      deployment_id: thanks.active?.deployment_id,
      automation_version: thanks.active?.version,
      definition_checksum: thanks.active?.definition_checksum,
    },
    at(16 * DAY),
  )

  // A currency other than the company's own: EUR leads to USD, and GBP or any other leads to EUR.
  const foreign = currency === 'EUR' ? 'USD' : 'EUR'
  const notice = propose(7 * DAY, {
    title: `Delivery notice for ${foreign} invoices`,
    request: `Text customers who pay in ${foreign} that their order is on its way.`,
    conditions: [inCurrency(foreign), withMobile],
    recipient: customer,
    message: `${name}: your order {{ doc.name }} is on its way.`,
  })
  // An invoice takes its currency from its company, so a rule for the foreign currency matches
  // nothing while no company of the account uses it. If one does, the notice is left as merely
  // proposed and can't text real customers.
  if (!account.companies.some(one => one.currency === foreign)) deploy(notice, 6 * DAY)

  const deployed = propose(5 * DAY, {
    title: `Text ${account.fullName.split(' ')[0]} about large orders`,
    request: `Text me when somebody orders for ${currency} 2,000 or more.`,
    conditions: [above(2000), inCurrency(currency)],
    recipient: own,
    message: 'Order {{ doc.name }} for {{ doc.currency }} {{ doc.grand_total }} has come in.',
  })
  deploy(deployed, 4 * DAY)
  // Goes from the oldest run to the newest, as unshift puts each in front and the latest must end
  // up first. The reference carries the age in hours: 3 days is 72 hours and gives SM-8840072.
  // Subtracting from ago moves forward, so a run starts one second after it was made and ends two
  // seconds later.
  for (const [ago, state] of [
    [3 * DAY, 'succeeded'],
    [2 * DAY, 'uncertain'],
    [1 * DAY, 'succeeded'],
  ] as const)
    deployed.runs.unshift({
      ...automations.newRun(deployed, at(ago)),
      state,
      attempt: state === 'uncertain' ? 3 : 1,
      reference: state === 'uncertain' ? null : `SM-${8_840_000 + Math.round(ago / HOUR)}`,
      fault: state === 'uncertain' ? 'The provider did not confirm the message.' : null,
      startedAt: at(ago - 1000),
      endedAt: at(ago - 3000),
    })

  // The first conditions begin at 1,000 although the request says 5,000. The revision below
  // corrects that, so the two versions differ in a single condition: doc.grand_total >= 1000
  // becomes doc.grand_total >= 5000.
  const large: Omit<Rule, 'requiresAi'> = {
    title: 'Text the customer about large invoices',
    request: `Text customers when we issue an invoice of ${currency} 5,000 or more.`,
    conditions: [above(1000), inCurrency(currency), withMobile],
    recipient: customer,
    message: `${name}: invoice {{ doc.name }} for {{ doc.currency }} {{ doc.grand_total }} has been emailed.`,
  }
  const proposed = propose(4 * HOUR, large)
  automations.revise(
    proposed,
    { ...large, conditions: [above(5000), inCurrency(currency), withMobile], requiresAi: false },
    at(3 * HOUR),
  )
}
