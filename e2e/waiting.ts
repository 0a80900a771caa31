/*
 * Makes a puppeteer timeout name what was waited for and point to the line that waited.
 * sayWhatIsWaitedFor changes the given page itself; its locators come back behind a proxy, and
 * their promises pass through within. Failures other than timeouts go on unchanged.
 */
import { Locator, type Page, TimeoutError } from 'puppeteer-core'

/** The failure leads to where the test has made this call. */
const within = async <T>(what: string, work: Promise<T>, call: (...given: never[]) => unknown): Promise<T> => {
  const failed = new Error()
  // Leaves out call and the frames above it. This is done before the await, while the test's line
  // is still on the stack.
  Error.captureStackTrace(failed, call)
  try {
    return await work
  } catch (failure) {
    if (!(failure instanceof TimeoutError)) throw failure
    failed.message = `Waited in vain: ${what}`
    throw failed
  }
}

const telling = <T>(locator: Locator<T>, what: string): Locator<T> =>
  new Proxy(locator, {
    get(target, name) {
      const member: unknown = Reflect.get(target, name, target)
      if (typeof member !== 'function') return member
      const call = (...given: unknown[]) => {
        const answer: unknown = member.apply(target, given)
        // Chained locators are wrapped again, or their timeouts would lose the description.
        if (answer instanceof Locator) return telling(answer, what)
        return answer instanceof Promise ? within(`${what} (${String(name)})`, answer, call) : answer
      }
      return call
    },
  })

/** Where the page's own failures only tell how long somebody waited. */
export const sayWhatIsWaitedFor = (page: Page): Page => {
  const locate = page.locator.bind(page) as (what: unknown) => Locator<unknown>
  const waitForFunction = page.waitForFunction.bind(page)
  const waitFor = (...given: Parameters<Page['waitForFunction']>) =>
    within(String(given[0]), waitForFunction(...given), waitFor)
  return Object.assign(page, {
    locator: (what: unknown) => telling(locate(what), String(what)),
    waitForFunction: waitFor,
  })
}
