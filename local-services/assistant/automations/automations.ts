/*
 * Takes an automation from proposal through approval and deployment to rollback, and runs the
 * deployed rule on invoices. Each decision quotes the checksum of the revision it was made on and
 * is refused with a conflict once that has changed. A deployment uses up its approval and copies
 * the rule to `running`, which `consider` tests whenever the business reports a changed invoice.
 * Runs move on by timers, and both they and the steps of an automation are published to the
 * owner's channel.
 */
import { createHash, randomUUID } from 'node:crypto'
import { type Change, PosError, posNotFound } from '../../contract.ts'
import type { World } from '../../world.ts'
import { now, type Publish, sameOwner } from '../chats.ts'
import { channelOf, type Owner } from '../records.ts'
import type { Automation, Run } from './automation.ts'
import { applies, difference, numberFor, type Rule } from './rule.ts'
import { definitionOf } from './views.ts'

const APPROVAL_DAYS = 7
/** Milliseconds between the steps of a run. */
const STEP = 700

const conflict = (message: string): PosError => new PosError(409, 'CUSTOMIZATION_CHANGED', message)

/**
 * Each call makes a new id, so a deployment that names an earlier approval is refused. Asked for
 * on 12 March, it runs out on 19 March at the same time.
 */
const newApproval = (at: string): Automation['approval'] => ({
  id: randomUUID(),
  status: 'pending',
  expires_at: new Date(Date.parse(at) + APPROVAL_DAYS * 24 * 60 * 60 * 1000).toISOString(),
  decided_at: null,
})

/**
 * Made from the definition and not from ids or times, so equal rules have equal checksums.
 */
const checksumOf = (rule: Rule): string =>
  createHash('sha256')
    .update(JSON.stringify(definitionOf(rule)))
    .digest('hex')

/**
 * What the assistant has proposed to whom, what was decided, and the runs. Each step may be told to have happened at a
 * time that is past; of that nobody is told.
 */
export class Automations {
  private readonly all: Automation[] = []
  private readonly timers = new Set<NodeJS.Timeout>()

  constructor(
    private readonly world: World,
    private readonly publish: Publish,
  ) {
    world.watchers.add(change => this.consider(change))
  }

  /** The one that was touched last comes first. */
  of(owner: Owner): Automation[] {
    // `filter` makes a new array, so sorting leaves `all` in its order. The ISO times sort as text
    // in the order of time.
    return this.all
      .filter(one => sameOwner(one.owner, owner))
      .sort((left, right) => right.updatedAt.localeCompare(left.updatedAt))
  }

  get(owner: Owner, id: string): Automation {
    const found = this.of(owner).find(one => one.id === id.toLowerCase())
    if (!found) throw posNotFound('customization')
    return found
  }

  propose(owner: Owner, rule: Rule, past?: string): Automation {
    const at = past ?? now()
    const automation: Automation = {
      id: randomUUID(),
      owner,
      rule,
      state: 'awaiting_approval',
      revision: { id: randomUUID(), number: 1, checksum: checksumOf(rule), diff: null },
      approval: newApproval(at),
      deployment: null,
      active: null,
      running: null,
      waiting: new Set(),
      runs: [],
      createdAt: at,
      updatedAt: at,
    }
    this.all.push(automation)
    this.tell(automation, 'awaiting_approval', past)
    return automation
  }

  /** A new revision, which nobody has approved yet. What runs goes on running. */
  revise(automation: Automation, rule: Rule, past?: string): void {
    const { revision } = automation
    // The difference needs the old rule, so this comes before `automation.rule` is replaced. The
    // new approval below also ends whatever was decided on the revision before.
    automation.revision = {
      id: randomUUID(),
      number: revision.number + 1,
      checksum: checksumOf(rule),
      diff: difference(automation.rule, rule),
    }
    automation.rule = rule
    automation.approval = newApproval(past ?? now())
    automation.state = 'awaiting_approval'
    this.tell(automation, 'awaiting_approval', past)
  }

  decide(automation: Automation, checksum: unknown, verdict: 'approved' | 'rejected', past?: string): void {
    const { approval, rule } = this.reviewed(automation, checksum)
    // An approved revision can still be rejected as long as it isn't deployed; a consumed approval
    // is open to neither verdict. For a step in the past the expiry isn't checked, as it would be
    // measured against today.
    const open = verdict === 'approved' ? ['pending'] : ['pending', 'approved']
    if (!approval || !open.includes(approval.status) || (past === undefined && isOver(approval)))
      throw conflict('This approval is no longer open. Reissue it first.')
    if (verdict === 'approved' && rule.requiresAi) throw conflict('This revision can’t be deployed.')
    approval.status = verdict
    approval.decided_at = past ?? now()
    // After a rejection the state is again awaiting approval, and the verdict stands in the
    // approval itself. It takes a reissue or a revision before anybody can approve.
    automation.state = verdict === 'approved' ? 'approved' : 'awaiting_approval'
    this.tell(automation, verdict, past)
  }

  reissue(automation: Automation, checksum: unknown): void {
    const { approval } = this.reviewed(automation, checksum)
    // Closed means rejected, or run out without being consumed. A pending approval of eight days
    // ago can be reissued, one of three days ago can't, and neither can one that was deployed.
    const isClosed =
      approval?.status === 'rejected' || (approval?.status !== 'consumed' && approval && isOver(approval))
    if (!isClosed) throw conflict('This approval is still open.')
    automation.approval = newApproval(now())
    automation.state = 'awaiting_approval'
    this.tell(automation, 'awaiting_approval')
  }

  deploy(automation: Automation, checksum: unknown, approvalId: unknown, past?: string): void {
    const { approval, rule, owner, revision } = this.reviewed(automation, checksum)
    const isApproved = approval?.status === 'approved' && (past !== undefined || !isOver(approval))
    if (!approval || !isApproved || approval.id !== approvalId) throw conflict('This revision has no such approval.')
    const at = past ?? now()
    const id = randomUUID()
    // A rule without a condition on the currency skips this check. If no company of the owner has
    // that currency, the deployment fails before the approval is consumed, so the approval stays
    // usable and an earlier active deployment goes on.
    const currency = rule.conditions.find(({ path }) => path === 'doc.currency')?.value
    const { companies } = this.world.account(owner.person, owner.service)
    if (currency !== undefined && !companies.some(one => one.currency === currency)) {
      automation.deployment = { id, state: 'failed', deployed_at: null, rolled_back_at: null }
      automation.state = 'verification_failed'
      this.tell(automation, 'verification_failed', past)
      // In a history told afterwards the failure is a step like others, so it is recorded without
      // an error.
      if (past !== undefined) return
      throw new PosError(422, 'VERIFICATION_FAILED', `Verification failed: no company here invoices in ${currency}.`)
    }
    approval.status = 'consumed'
    automation.deployment = { id, state: 'verified', deployed_at: at, rolled_back_at: null }
    // The automation keeps its id when it is deployed again; the version and checksum are those of
    // the revision approved now.
    automation.active = {
      id: automation.active?.id ?? randomUUID(),
      deployment_id: id,
      status: 'active',
      version: revision.number,
      definition_checksum: revision.checksum,
    }
    automation.running = rule
    // Invoices gathered under the previous rule are dropped, so the new one starts with those
    // created from here on.
    automation.waiting.clear()
    automation.state = 'deployed'
    this.tell(automation, 'deployed', past)
  }

  rollBack(automation: Automation, target: Record<string, unknown>, past?: string): void {
    const { active, deployment } = automation
    // All three values must match, so a rollback meant for version 1 can't end version 2 deployed
    // meanwhile.
    const isSame =
      active?.status === 'active' &&
      target.deployment_id === active.deployment_id &&
      target.automation_version === active.version &&
      target.definition_checksum === active.definition_checksum
    if (!isSame || !deployment) throw conflict('Another deployment is active by now.')
    // This alone stops further runs, since `consider` passes over what isn't active. Runs already
    // begun go on to their end.
    active.status = 'retired'
    automation.deployment = {
      ...deployment,
      id: active.deployment_id,
      state: 'rolled_back',
      rolled_back_at: past ?? now(),
    }
    automation.state = 'rolled_back'
    this.tell(automation, 'rolled_back', past)
  }

  /**
   * Copies the deployment's details, so a later deployment doesn't alter what an older run says
   * about itself.
   */
  newRun({ active }: Automation, at = now()): Run {
    if (!active) throw new Error('Nothing is deployed')
    return {
      id: randomUUID(),
      event_id: randomUUID(),
      deployment_id: active.deployment_id,
      automation_version: active.version,
      definition_checksum: active.definition_checksum,
      state: 'queued',
      attempt: 1,
      reference: null,
      fault: null,
      createdAt: at,
      startedAt: null,
      endedAt: null,
    }
  }

  end(): void {
    for (const timer of this.timers) clearTimeout(timer)
  }

  /**
   * Guards decisions, reissues and deployments alike: whoever looked at revision 1 can't act on
   * revision 2 by mistake.
   */
  private reviewed(automation: Automation, checksum: unknown): Automation {
    if (automation.revision.checksum !== checksum) throw conflict('This revision was changed. Review it again.')
    return automation
  }

  private consider({ doctype, action, id }: Change): void {
    const { book } = this.world.business
    const sale = doctype === 'Sales Invoice' ? book.sales.find(one => one.id === id) : undefined
    if (!sale) return
    for (const automation of this.all) {
      const { active, owner, running, waiting } = automation
      const { companies } = this.world.account(owner.person, owner.service)
      if (!running || active?.status !== 'active' || !companies.some(one => one.id === sale.companyId)) continue
      // An invoice is remembered when created and tested again at each later change, as it may
      // meet the conditions only then. One from before the deployment isn't in the set, so its
      // changes start nothing. Taking it out before the run gives at most one run for each
      // invoice.
      if (action === 'created') waiting.add(sale)
      if (!waiting.has(sale) || !applies(running, book, sale)) continue
      waiting.delete(sale)
      this.run(automation, numberFor(running, book, sale))
    }
  }

  /** Nothing is really sent. */
  private run(automation: Automation, number: string): void {
    const run = this.newRun(automation)
    automation.runs.unshift(run)
    // Changes the run that is already in the list, so a reader sees each state as soon as it is
    // told.
    const step = (state: Run['state'], changed: Partial<Run>) => {
      Object.assign(run, { state, ...changed })
      this.tellRun(automation, run)
    }
    step('queued', {})
    // Queued is told at once, running after 700 ms and the end after 1400 ms at a pace of 1; at
    // 0.2 these are 140 and 280.
    this.later(() => {
      step('running', { startedAt: now() })
      this.later(() =>
        number === ''
          ? step('failed', { endedAt: now(), fault: 'The invoice’s customer has no mobile number.' })
          : step('succeeded', {
              endedAt: now(),
              reference: `SM-${8_841_000 + this.all.length + automation.runs.length}`,
            }),
      )
    })
  }

  private later(work: () => void): void {
    // A timer leaves the set when it fires, so `end` clears just those still waiting. Through
    // `unref` a waiting step doesn't keep the process alive.
    const timer = setTimeout(() => {
      this.timers.delete(timer)
      work()
    }, STEP * this.world.assistant.pace).unref()
    this.timers.add(timer)
  }

  private tell(automation: Automation, type: string, past?: string): void {
    // Set for past steps too, because the order of the list depends on it; only the publishing is
    // left out for them.
    automation.updatedAt = past ?? now()
    if (past !== undefined) return
    const { id, owner, state, revision, approval, deployment, active, updatedAt } = automation
    this.publish(channelOf(owner), 'vyn-ai.event', {
      schema_version: 1,
      type: `customization.${type}`,
      user_id: owner.userId,
      customization_id: id,
      task_id: null,
      execution_id: null,
      state,
      occurred_at: updatedAt,
      revision_id: revision.id,
      ...(approval && { approval_request_id: approval.id }),
      ...(deployment && { deployment_id: deployment.id }),
      ...(active && { automation_id: active.id }),
    })
  }

  private tellRun({ owner, active }: Automation, { id, state }: Run): void {
    this.publish(channelOf(owner), 'vyn-ai.event', {
      schema_version: 1,
      type: `automation.${state}`,
      user_id: owner.userId,
      automation_id: active?.id,
      execution_id: id,
      state,
      occurred_at: now(),
    })
  }
}

/**
 * The very moment of expiry already counts as over.
 */
const isOver = ({ expires_at }: { expires_at: string }): boolean => Date.parse(expires_at) <= Date.now()
