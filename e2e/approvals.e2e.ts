// Requests of a workspace are read, decided and settled on the page, across starts of the application.

import { beforeEach, expect, it, onTestFinished } from 'vitest'
import { startOtherBrowser } from '../platform/linux/desktop/other-browser.fixture.ts'
import { type Application, launch, serve, until } from './harness.ts'
import { button, field, go } from './page-steps.ts'
import { signedInAs, signIn } from './sign-in-page.ts'

/**
 * All tests here share these services, so anything a test changes on them would carry over to the
 * next one.
 */
const services = await serve()
// Two tests expect exactly one decision without first counting the earlier ones. That number holds
// because the recorded requests start afresh here.
beforeEach(() => services.switches.reset())

/**
 * Waits until an element holds the text. The part is pasted between double quotes into the XPath,
 * so it must not contain one itself. XPath compares the first text node of an element, so wording
 * that is split by child elements is not found as a whole.
 */
const text = (application: Pick<Application, 'page'>, part: string) =>
  application.page.locator(`::-p-xpath(//*[contains(text(), "${part}")])`).wait()

/**
 * Asks for no more than a page, so that a separately started process can be opened in the same
 * way. It waits for the signed-in person first and then for the heading of the inbox, so callers
 * can go straight on to the requests.
 */
const open = async (application: Pick<Application, 'page'>) => {
  await signedInAs(application, 'Mara Lindqvist')
  // The function runs in the page and cannot see variables of the test. A change of the hash alone
  // moves to the route without loading the document again.
  await application.page.evaluate(() => {
    location.hash = '/native-approvals'
  })
  await text(application, 'Current requests you are permitted to review.')
}

const start = async () => {
  const application = await launch({ services })
  await signIn(application, { username: 'mara', password: services.password, workspace: 'acme' })
  await open(application)
  return application
}

/**
 * Takes the first claim in the list whose button reads exactly "Review request".
 */
const reviewClaim = ({ page }: Pick<Application, 'page'>) =>
  page.locator("::-p-xpath(//li[contains(., 'Expense Claim')]//button[. = 'Review request'])").click()

/** Chooses "Approve" for the first claim that waits; answers its name. */
const approveClaim = async ({ page }: Pick<Application, 'page'>): Promise<string> => {
  // The same list item that `reviewClaim` presses: both take the first match, so the name that is
  // read belongs to the claim that is decided.
  const claim = "::-p-xpath(//li[contains(., 'Expense Claim')])"
  const row = await page
    .locator(claim)
    .map(found => found.textContent)
    .wait()
  // A row with "Expense Claim EXP-2026-0007" gives "EXP-2026-0007"; a row without such a number
  // gives an empty name.
  const name = /EXP-\d+-\d+/.exec(row ?? '')?.[0] ?? ''
  await reviewClaim({ page })
  // Choosing an option sends nothing yet. The decision goes out after two presses, one to review
  // it and one to confirm it.
  await page.locator('::-p-aria([name="Decision"][role="combobox"])').click()
  await page.locator('::-p-aria([name="Approve"][role="option"])').click()
  await button(page, 'Review decision').click()
  await button(page, 'Confirm decision').click()
  return name
}

/**
 * Counts attempts, not successes: a request that was dropped on its way is in the record too, as
 * the test with the killed process expects.
 */
const decisions = () => services.switches.requests().filter(({ path }) => path.endsWith('.decide_approval'))

it('approves a claim once it was confirmed, and the claim is no draft any more', async () => {
  const application = await start()
  const name = await approveClaim(application)
  await text(application, 'Native decision completed: Approve. Current state: Approved.')
  // The inbox may still list the claim for a moment after the page reports success, so it is asked
  // until the claim is gone. Its ids put the kind before the name, as in "expense:EXP-2026-0007".
  await until('the inbox without the claim', async () => {
    const { items } = await application.onScreen(orvanta => orvanta.approvalInbox.status())
    return items.every(({ requestId }) => requestId !== `expense:${name}`)
  })
  // Asks the site for the record itself, so the result does not rest on what the page says. The
  // name goes in as an argument because the function runs in the page.
  const record = await application.onScreen(
    (orvanta, claim) =>
      orvanta.api({
        method: 'GET',
        path: '/api/method/orvanta.desktop_api.record_detail',
        params: { domain: 'expenses', name: claim },
      }),
    name,
  )
  // In Frappe a docstatus of 0 is a draft and 1 a submitted document.
  expect(record).toMatchObject({ docstatus: 1 })
  expect(decisions()).toHaveLength(1)
})

it('settles after a restart what became of a decision whose answer was lost', async () => {
  const application = await start()
  // The site carries out the decision and only its answer is lost, so the page cannot know how it
  // ended.
  services.switches.fault({ path: 'orvanta.desktop_api.decide_approval', drop: 'after' })
  await approveClaim(application)
  await text(application, 'The native decision response is uncertain.')
  // No sign-in follows: `open` waits for the same person, so the session has to outlast the
  // restart.
  await application.restart()
  await open(application)
  await button(application.page, 'Previous native decision 1').click()
  await text(application, 'Native decision completed: Approve. Current state: Approved.')
  // Still one request: the outcome was looked up, and the decision was not sent a second time.
  expect(decisions()).toHaveLength(1)
})

// Each row gives the words for the title, what is added to the delayed request, and what the next
// start has to say about it.
it.each([
  ['that the site then makes', {}, 'Native decision completed: Approve. Current state: Approved.'],
  ['that never got through', { drop: 'before' }, 'The native receipt could not be verified in this session.'],
] as const)(
  'is killed while it waits for the answer to a decision %s, and the next start tells',
  async (_, end, told) => {
    const application = await start()
    const process = await application.becomeProcess()
    // Ends the process even when a step before the planned kill fails. In a run that succeeds it
    // is called a second time here.
    onTestFinished(process.kill)
    await open(process)
    // Three seconds leave room to kill the process while the answer is still due. In the second
    // row the request is also dropped before the site acts on it.
    services.switches.fault({ path: 'orvanta.desktop_api.decide_approval', delay: 3_000, ...end })
    const before = decisions().length
    await approveClaim(process)
    // Killed any sooner, the process might not have sent the decision at all, and there would be
    // nothing to settle.
    await until('the decision on its way', () => decisions().length > before)
    await process.kill()
    await application.start()
    await open(application)
    // The site may still be holding the delayed request when the application is back. Asking for
    // the outcome before its 200 would come too early. The dropped request gets no such status, so
    // waiting for it would run out of time.
    if (!('drop' in end)) await until('the decision on the site', () => decisions().at(-1)?.status === 200)
    await button(application.page, 'Previous native decision 1').click()
    await text(application, told)
    expect(decisions()).toHaveLength(before + 1)
  },
)

it('shows why the site refuses a decision, and the request can be reviewed again', async () => {
  const application = await start()
  // Frappe packs its messages twice: a JSON list whose items are themselves JSON texts. So the
  // object is turned into a string, put into a list, and the list is turned into a string again.
  const messages = JSON.stringify([JSON.stringify({ message: 'Insufficient leave balance.' })])
  // Without `times` the fault is used up by one request, which is why the second approval below
  // goes through.
  services.switches.fault({
    path: 'orvanta.desktop_api.decide_approval',
    status: 417,
    body: { exc_type: 'ValidationError', _server_messages: messages },
  })
  await approveClaim(application)
  await text(application, 'Insufficient leave balance.')
  await approveClaim(application)
  await text(application, 'Native decision completed: Approve. Current state: Approved.')
})

it('asks for a new sign-in when the session ended before the decision, and the request still waits', async () => {
  // Asked for behind the page, it would find the end of the session first.
  services.switches.fault({ path: '/vyn-ai/document-work/completions', delay: 60_000, times: 0 })
  const application = await start()
  const { page } = application
  await reviewClaim(application)
  await page.locator('::-p-aria([name="Decision"][role="combobox"])').click()
  await page.locator('::-p-aria([name="Approve"][role="option"])').click()
  await button(page, 'Review decision').click()
  // The review asks the workspace once more before that.
  await button(page, 'Confirm decision').wait()
  // The tokens end between the last check of the review and the press, so it is the decision
  // itself that meets the ended session.
  services.switches.endTokens('mara', 'all')
  await button(page, 'Confirm decision').click()
  const again = { username: 'mara', password: services.password, workspace: 'acme' }
  await signIn(application, again)
  await open(application)
  // The request is still on offer, so the press before the sign-in decided nothing.
  await text(application, 'Review request')
  // The session ends once more, now before a review is opened, and opening one has to lead to the
  // sign-in as well.
  services.switches.endTokens('mara', 'all')
  await reviewClaim(application)
  await signIn(application, again)
  await open(application)
  await approveClaim(application)
  await text(application, 'Native decision completed: Approve. Current state: Approved.')
})

it('signs nobody out whose site refuses the approvals alone', async () => {
  const application = await start()
  // The list has to be there before the fault is set, because the fault covers the reading of
  // approvals too.
  await text(application, 'Review request')
  // With `times: 0` the fault stays until it is cleared. The pattern matches names that begin with
  // "approval_", so `decide_approval` is left alone.
  services.switches.fault({ path: 'orvanta.desktop_api.approval_*', status: 401, times: 0 })
  // With the renewed session the approvals are asked for once more: by then the site has to take it.
  services.switches.fault({ path: 'orvanta.desktop_api.refresh_device_session', delay: 1_000 })
  await reviewClaim(application)
  const renewals = () => services.switches.requests().filter(({ path }) => path.endsWith('.refresh_device_session'))
  // The renewal is held back for a second, and the refusals are lifted within that second.
  await until('a renewal', () => renewals().length > 0)
  services.switches.clearFaults()
  await until('a renewed session', () => renewals().at(-1)?.status === 200)
  // There is no sign-in before this approval, so its success shows that the person stayed signed
  // in.
  await approveClaim(application)
  await text(application, 'Native decision completed: Approve. Current state: Approved.')
})

it('tells how a decision ended on the page that the person has gone to', async () => {
  const application = await start()
  const before = decisions().length
  services.switches.fault({ path: 'orvanta.desktop_api.decide_approval', delay: 2_000 })
  await approveClaim(application)
  // The page is left once the request is out. Its answer is due two seconds later and so finds the
  // person elsewhere.
  await until('the decision on its way', () => decisions().length > before)
  await go(application.page, '/')
  await text(application, 'Native decision completed: Approve. Current state: Approved.')
  await button(application.page, 'Open approvals').click()
  await text(application, 'Current review')
})

it('says that a review ended with the focus, and still has its reason', async () => {
  const application = await start()
  const { page } = application
  await reviewClaim(application)
  await field(page, 'Reason (optional)').fill('Twice the same taxi.')
  // A window of another program takes the focus from the application, which a second page of its
  // own would not do.
  const other = await startOtherBrowser({ title: 'Other work', body: '' })
  onTestFinished(() => other.close())
  await text(application, 'Approval review ended because the window')
  await page.bringToFront()
  await reviewClaim(application)
  await field(page, 'Reason (optional)').wait()
  // The value is read from the field, since typed text is not part of the text content of the
  // page.
  expect(await page.$eval('textarea', area => area.value)).toBe('Twice the same taxi.')
})

it('ends a review with its page', async () => {
  const application = await start()
  await application.page.locator("::-p-xpath(//button[. = 'Review request'])").click()
  await text(application, 'Review the complete request')
  // Leaves the route without closing the window, so the review has to end because its page is
  // gone.
  await application.page.evaluate(() => {
    location.hash = '/'
  })
  await until('the end of the review', async () => {
    const review = await application.onScreen(orvanta => orvanta.approvalManual.current())
    // Without a current review there is no phase to compare, and the wait goes on until one is
    // reported as closed.
    return review?.phase === 'closed'
  })
})
