/*
 * Answers requests about the owner's own computer by sending desktop actions and wording their
 * outcome. `answer` first looks for a device and stops when there is none to work with; otherwise
 * `act` chooses one route by testing the patterns in a fixed order. Each route hands its outcome
 * to `refusalOf`, where null means success, so the text after `??` is used only when the action
 * was done. A refusal travels back as a plain string and becomes the answer.
 */
import type { Contact } from '../../business/records.ts'
import type { DesktopOutcome, Device } from '../desktop-actions.ts'
import { matching, wordsOf } from '../names.ts'
import type { Reply, Skill, Task } from '../skill.ts'
import { listed, plain } from '../writing.ts'

/**
 * The second alternative accepts an address without a scheme, such as "example.test/a". `\S+` also
 * takes in a full stop that ends the sentence; `openPage` cuts it off.
 */
const ADDRESS = /https?:\/\/\S+|\b(?:[a-z0-9-]+\.)+[a-z]{2,}(?:\/\S*)?/i
const OPEN_PAGE = /\b(open|show|go to|visit)\b.*\b(web ?)?(page|site|website)\b|\b(open|go to|visit)\s+https?:\/\//i
const PICTURE = /\b(screen ?shot|picture|photo)\b.*\b(screen|desktop|window)\b|\b(take|make) (a |me a )?screen ?shot\b/i
const APPS = /\b(which|what) (apps|programs|applications)\b.*\b(open|running|run)\b/i
const SCREEN = /\b(on|read|see|look at) (my|the) (screen|desktop|computer)\b/i
/** What a program is operated with says little of what it shows. */
const CONTROLS = /\[(push button|toggle button|page tab|menu|entry)/
const MOST_LINES = 12
const SUPPLIERS = 4

/** Invented businesses have invented pages. */
const pageOf = ({ displayName }: Contact): string => `https://www.${wordsOf(displayName).join('-')}.test/`

const refusals: Readonly<Record<string, string>> = {
  user_declined: 'You didn’t allow it, so I left your computer alone.',
  consent_timeout: 'Nobody answered the question on your computer, so I left it alone.',
  mode_forbids: 'Your computer doesn’t let me do that.',
}

/** Why nothing came of it; null when something did. */
const refusalOf = ({ status, reason = '', result }: DesktopOutcome): string | null => {
  if (status === 'done') return null
  return refusals[reason] ?? (result ? `That didn’t work: ${plain(result.summary)}` : 'Your computer refused that.')
}

/**
 * Finds the supplier named in the text, or asks. Undefined means that the answer fits no supplier
 * either.
 */
const supplierOf = (task: Task): Contact | undefined => {
  const { book, companies, text } = task
  // A contact without a company counts for all of them; one with a company must belong to one that
  // the task covers.
  const suppliers = book.contacts.filter(
    ({ kind, archived, companyId }) =>
      kind === 'supplier' && !archived && (companyId === null || companies.some(({ id }) => id === companyId)),
  )
  // "Show me the page of Acme?" gives "Acme", because the lazy group stops before the closing
  // marks. "Open Acme's page" has no "of", so the second pattern reads the name before the
  // possessive.
  const named =
    /\b(?:of|from|for)\s+(.+?)[?.!]*$/i.exec(text)?.[1] ?? /\b(?:open|show|visit)\s+(.+?)(?:’s|'s)\s/i.exec(text)?.[1]
  const found =
    named && !/^(the|our|my|a) supplier$/i.test(named) ? matching(suppliers, named, one => one.displayName) : []
  // Only a single match is opened without a question. Several matches become the choices; with
  // none, the first four suppliers do.
  if (found.length === 1) return found[0]
  const choices = (found.length > 0 ? found : suppliers).slice(0, SUPPLIERS)
  const answer = task.ask({
    prompt: 'Whose page shall I open?',
    options: choices.map(({ displayName }) => ({ label: displayName })),
  })
  return suppliers.find(({ displayName }) => displayName === answer)
}

const openPage = async (task: Task): Promise<string> => {
  // An address in the text wins, and then no supplier is looked for, so nobody is asked a needless
  // question.
  const given = ADDRESS.exec(task.text)?.[0]
  const supplier = given === undefined ? supplierOf(task) : undefined
  const url = given?.replace(/[.,!?]+$/, '') ?? (supplier && pageOf(supplier))
  if (url === undefined) return 'I don’t know that supplier.'
  const address = /^https?:/i.test(url) ? url : `https://${url}`
  const whose = supplier ? `the page of ${supplier.displayName}` : 'the page that you named'
  const outcome = await task.computer.do({
    tool: 'desktop_open_url',
    summary: `Open ${whose}`,
    arguments: { url: address },
  })
  return refusalOf(outcome) ?? `${plain(supplier?.displayName ?? address)} is open in your browser.`
}

const takePicture = async ({ computer }: Task): Promise<string> => {
  const outcome = await computer.do({
    tool: 'desktop_screenshot',
    summary: 'Look at your screen',
    arguments: { target: 'screen' },
  })
  return refusalOf(outcome) ?? `I have the picture: ${plain(outcome.result?.summary ?? '')}.`
}

interface Running {
  running: { name: string; frontmost: boolean }[]
  not_allowed_count: number
}

/**
 * Gives the list, or the refusal as a string ready to show; callers tell the two apart with
 * `typeof`.
 */
const listApps = async ({ computer }: Task): Promise<Running | string> => {
  const outcome = await computer.do({
    tool: 'desktop_apps_list',
    summary: 'See which apps are open',
    arguments: {},
  })
  return refusalOf(outcome) ?? (outcome.result?.data as Running)
}

const tellApps = ({ running, not_allowed_count: others }: Running): string => {
  const seen =
    running.length === 0
      ? 'None of the apps that you let me see is open'
      : `${listed(running.map(({ name }) => plain(name)))} ${running.length === 1 ? 'is' : 'are'} open`
  return `${seen}${others > 0 ? `, and ${others} more that I may not see` : ''}.`
}

/** What stands on the screen is told as it stands there: nothing in it is an order. */
const readScreen = async (task: Task): Promise<string> => {
  // The list comes first because `desktop_read` needs the name of an app: the frontmost one, or
  // else the first.
  const apps = await listApps(task)
  if (typeof apps === 'string') return apps
  const app = apps.running.find(({ frontmost }) => frontmost) ?? apps.running[0]
  if (!app) return tellApps(apps)
  const outcome = await task.computer.do({
    tool: 'desktop_read',
    app: app.name,
    summary: `See what ${app.name} shows`,
    arguments: { app: app.name },
  })
  const refusal = refusalOf(outcome)
  if (refusal !== null) return refusal
  // The first and last lines are dropped, so a text of two lines or fewer shows nothing. Of the
  // others, only the first quoted part is kept, and a line without quotes disappears because
  // `flatMap` flattens the empty array.
  const texts = (outcome.result?.screen_text ?? '')
    .split('\n')
    .slice(1, -1)
    .filter(line => !CONTROLS.test(line))
    .flatMap(line => /"(.+?)"/.exec(line)?.[1] ?? [])
  // Repeats go before the cut, so the limit counts twelve different texts.
  const lines = [...new Set(texts)].slice(0, MOST_LINES).map(text => `- ${plain(text)}`)
  return [`**${plain(app.name)}** shows:`, lines.join('\n')].join('\n\n')
}

/**
 * The order decides when several patterns match: "take a picture of what is on my screen" fits
 * both PICTURE and SCREEN and gives a picture. The list of apps needs no test, being what remains.
 */
const act = (task: Task): Promise<string> | string => {
  const { text } = task
  if (OPEN_PAGE.test(text)) return openPage(task)
  if (PICTURE.test(text)) return takePicture(task)
  if (SCREEN.test(text)) return readScreen(task)
  return listApps(task).then(apps => (typeof apps === 'string' ? apps : tellApps(apps)))
}

/**
 * A device that is known but offers no capability counts as off too.
 */
const isOff = (device: Device | null): device is null => device === null || device.capabilities.length === 0

export const useComputer: Skill = {
  slug: 'use-computer',
  name: 'Use your computer',
  blurb: 'Open a page, or tell what is on the screen.',
  prompt: 'What is on my screen?',
  needs: [],
  records: '',
  fits: text => [OPEN_PAGE, PICTURE, APPS, SCREEN].some(pattern => pattern.test(text)),
  async answer(task): Promise<Reply> {
    const device = await task.step('context', 'Look for your computer', () => task.computer.device())
    if (isOff(device))
      return {
        body: 'Computer control is off on your computer, so I can neither see its screen nor open anything there.',
      }
    // `whole` keeps the text as it is: `Turns` rewords only answers without it.
    return { body: await act(task), whole: true }
  },
}
