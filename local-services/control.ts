// The switches at an address of their own, for tests in another process and for a person with a browser.

import { Hono } from 'hono'
import { csrf } from 'hono/csrf'
import { html } from 'hono/html'
import { channelOf, ownerIn, ownersOf } from './assistant/index.ts'
import { people } from './people.ts'
import type { Stage } from './stage.ts'
import type { Switches } from './switches.ts'

/**
 * Each switch asks for the stage when it is called and keeps nothing between calls, so it acts on
 * whichever stage is current.
 */
export const createSwitches = (stage: () => Stage, breakOff: () => void, reset: () => void): Switches => ({
  fault(fault) {
    // A copy with its own countdown: without `times` the fault is left once.
    stage().world.faults.push({ ...fault, left: fault.times ?? 1 })
  },
  clearFaults() {
    // Empties the list in place, so whoever holds the same array sees it empty too.
    stage().world.faults.length = 0
  },
  setLifetimes(lifetimes) {
    Object.assign(stage().world.lifetimes, lifetimes)
  },
  endTokens(who, which) {
    // Ends the sign-ins at both services. `which` is passed to the POS sessions alone.
    const { world, pos, erpnext } = stage()
    const person = world.get(who)
    pos.sessions.end(person, which)
    erpnext.devices.end(person)
  },
  setPermission(who, permission, granted) {
    const { world } = stage()
    world.setPermission(world.get(who), permission, granted)
  },
  change(kind, id, patch) {
    stage().world.business.change(kind, id, patch)
  },
  answerQr(answer, who = people[0]?.email ?? '') {
    // Answers the last sign-in in the waiting list. Without `who`, the first of the people
    // answers.
    const { world, pos } = stage()
    pos.qr.answer(pos.qr.waiting().at(-1), answer, world.get(who))
  },
  setBrowserAccount(who) {
    const { world } = stage()
    world.browserAccount = who === null ? null : world.get(who)
  },
  push(event) {
    // Returns how many listeners received the event, 0 when nobody is connected.
    const { listeners } = stage().world
    for (const listener of listeners) listener.receive(event)
    return listeners.size
  },
  setLiveConnections(allowed) {
    // The flag is set before the connections are broken, so a client that reconnects at once
    // already finds it off.
    stage().world.liveConnections = allowed
    if (!allowed) breakOff()
  },
  breakLiveConnections: breakOff,
  setAssistant(conditions) {
    Object.assign(stage().world.assistant, conditions)
  },
  pushToAssistant(who, event, data) {
    const { world, pos } = stage()
    // One person can stand for several owners. Each one's channel gets the event, and the counts
    // are added up: 2 and 1 give 3.
    return ownersOf(world, world.get(who))
      .map(owner => pos.channels.publish(channelOf(owner), event, data))
      .reduce((sum, count) => sum + count)
  },
  async say(who, text, { chatId, workspace } = {}) {
    const { world, pos } = stage()
    const owner = ownerIn(world, world.get(who), workspace)
    await pos.assistant.prepare(owner)
    // null and undefined differ here. Without a chatId, null is handed on to `say`; a chatId that
    // is not found gives undefined and is an error.
    const chat = chatId === undefined ? null : pos.assistant.chats.find(owner, chatId)
    if (chat === undefined) throw new Error(`There is no chat ${chatId}`)
    return pos.assistant.say(owner, chat, text).chat_id
  },
  decideDocuments(who, approved) {
    const { world, pos } = stage()
    return ownersOf(world, world.get(who))
      .map(owner => pos.assistant.works.decide(owner, approved))
      .reduce((sum, decided) => sum + decided)
  },
  checkJobs() {
    stage().pos.assistant.jobs.checkAll()
  },
  requests: () => stage().world.requests,
  reset,
})

export const createControl = (stage: () => Stage, switches: Switches): Hono => {
  const app = new Hono()
  // Registered ahead of the routes, since Hono runs handlers in the order they were added.
  app.use(async (context, next) => {
    // Another name for this machine would let a web page in.
    if (new URL(context.req.url).hostname !== '127.0.0.1') return context.text('Not here.', 403)
    await next()
  })
  app.use(csrf())
  // Whatever a switch or route throws, a body that is not JSON included, is answered with 400 and
  // its message.
  app.onError((failure, context) => context.json({ error: failure.message }, 400))

  /** `POST /switches/fault` with the method's arguments as a JSON list. */
  app.post('/switches/:name', async context => {
    const name = context.req.param('name')
    // Own members only, so inherited names such as toString are not taken for switches.
    if (!Object.hasOwn(switches, name)) return context.json({ error: `There is no switch "${name}"` }, 404)
    const given: unknown = await context.req.json()
    if (!Array.isArray(given)) throw new Error('The arguments must be a JSON list')
    // The arguments are spread in order and their types are not checked: ["who", "permission",
    // true] suits setPermission. The function is called without its object, so a switch must not
    // use `this`.
    const call = switches[name as keyof Switches] as (...given: unknown[]) => unknown
    // A switch that returns nothing gives null, because JSON would drop an undefined member.
    return context.json({ result: (await call(...given)) ?? null })
  })

  // The page reloads every 3 seconds, so new sign-ins appear without a script.
  app.get('/', context => {
    const waiting = stage().pos.qr.waiting()
    return context.html(html`<!doctype html>
      <title>Orvanta local services</title>
      <meta http-equiv="refresh" content="3">
      <style>body { font: 16px sans-serif; margin: 3rem auto; max-width: 40rem }</style>
      <h1>QR sign-ins</h1>
      ${waiting.length === 0 ? html`<p>None is waiting.</p>` : ''}
      ${waiting.map(
        ({ id, deviceName }) => html`<form method="post" action="/qr/${id}">
          <p>${deviceName}</p>
          ${people.map(({ email }) => html`<button name="who" value="${email}">Approve as ${email}</button> `)}
          <button name="who" value="">Deny</button>
        </form>`,
      )}`)
  })

  app.post('/qr/:id', async context => {
    const { world, pos } = stage()
    const who = String((await context.req.parseBody()).who ?? '')
    const signIn = pos.qr.waiting().find(each => each.id === context.req.param('id'))
    // The Deny button sends an empty `who`. An answer still takes a person, so the first one is
    // passed along with the denial.
    pos.qr.answer(signIn, who === '' ? 'denied' : 'approved', world.get(who === '' ? (people[0]?.email ?? '') : who))
    // 303 makes the browser fetch the list with GET, so reloading does not send the answer again.
    return context.redirect('/', 303)
  })

  // No browser can look up the POS site, so its pages are here too.
  for (const page of ['/desktop-auth/*', '/connect/*'])
    app.get(page, context => {
      // Only the path and the query are carried over to the POS site's address; the browser's
      // headers are not.
      const { pathname, search } = new URL(context.req.url)
      return stage().pos.app.fetch(new Request(`${stage().world.options.posSite}${pathname}${search}`))
    })

  return app
}
