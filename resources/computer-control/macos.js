// Reaches other programs for the helper process: reads one JSON request from the standard input, answers with JSON.
ObjC.import('Foundation')

const system = Application('System Events')
const app = Application.currentApplication()
app.includeStandardAdditions = true

const refuse = code => {
  throw Object.assign(new Error(code), { code })
}

/** What an element doesn't have fails when it is asked for. */
const ask = (question, fallback = null) => {
  try {
    return question() ?? fallback
  } catch {
    return fallback
  }
}

// Programs and elements are named by number, never by what the system's lists give: that is their title, and the first
// of several with the same one would stand for them all.
const processOf = unixId => system.applicationProcesses.whose({ unixId })[0]

/** Looks at every program that isn't hidden in the background. One that ends meanwhile gives nothing. */
const eachProcess = look =>
  system.applicationProcesses
    .whose({ backgroundOnly: false })
    .unixId()
    .flatMap(unixId => ask(() => look(processOf(unixId), unixId), []))

const appOf = process => ({ name: process.displayedName(), id: ask(() => process.bundleIdentifier()) })

const apps = () => eachProcess(process => [{ ...appOf(process), frontmost: process.frontmost() }])

const titleOf = window => ask(() => window.name(), '')

const range = length => Array.from({ length }, (_, at) => at)

/** A window has no number of its own here: its process and its place among the windows name it. */
const windows = () =>
  eachProcess((process, unixId) => {
    const app = appOf(process)
    const isInFront = process.frontmost()
    return range(ask(() => process.windows.length, 0)).map(at => {
      const window = process.windows[at]
      const [x, y] = ask(() => window.position(), [])
      const [width, height] = ask(() => window.size(), [])
      return {
        app,
        id: `${unixId}:${at}`,
        title: titleOf(window),
        bounds: x === undefined || width === undefined ? null : { x, y, width, height },
        focused: isInFront && at === 0,
        minimized: ask(() => window.attributes.byName('AXMinimized').value(), false),
      }
    })
  })

const find = ({ window: id, title }) => {
  const [unixId, at] = id.split(':').map(Number)
  const process = processOf(unixId)
  const window = process.windows[at]
  // Whenever another window comes to the front they change their places.
  if (titleOf(window) !== title) refuse('stale_ref')
  return { process, window }
}

const LONGEST_NAME = 500
const LONGEST_TEXT = 2000
/** Never through the middle of a character: half of one is no text. */
const cut = (value, length) =>
  typeof value === 'string' ? value.slice(0, length).replace(/[\ud800-\udbff]$/, '') : value

const nameOf = element => cut(ask(() => element.name()) || ask(() => element.description()), LONGEST_NAME)
const isSecure = element => ask(() => element.subrole()) === 'AXSecureTextField'

const read = (window, { maxElements, maxDepth }) => {
  const elements = []
  let truncated = false
  const visit = (parent, place, depth) => {
    if (depth > maxDepth) {
      truncated = true
      return
    }
    for (const at of range(ask(() => parent.uiElements.length, 0))) {
      if (elements.length >= maxElements) {
        truncated = true
        return
      }
      const element = parent.uiElements[at]
      const password = isSecure(element)
      const here = [...place, at]
      elements.push({
        role: ask(() => element.role(), 'AXUnknown'),
        name: nameOf(element),
        value: password
          ? null
          : cut(
              ask(() => element.value()),
              LONGEST_TEXT,
            ),
        password,
        depth,
        enabled: ask(() => element.enabled(), true),
        focused: ask(() => element.focused(), false),
        place: here,
      })
      visit(element, here, depth + 1)
    }
  }
  visit(window, [], 0)
  return { elements, truncated }
}

const locate = (window, { place, role, name }) => {
  const element = place.reduce((parent, at) => parent.uiElements[at], window)
  if (ask(() => element.role(), 'AXUnknown') !== role || nameOf(element) !== name) refuse('stale_ref')
  return element
}

const press = element => {
  const actions = ask(() => element.actions.name(), [])
  const action = ['AXPress', 'AXConfirm', 'AXPick'].find(one => actions.includes(one))
  if (action) element.actions.byName(action).perform()
  else element.focused = true
}

const write = (element, { text, replace }) => {
  if (isSecure(element)) refuse('secure_field')
  const wanted = replace ? text : `${ask(() => element.value(), '')}${text}`
  element.value = wanted
  if (element.value() !== wanted) refuse('unreachable')
}

const codes = {
  Enter: 36,
  Tab: 48,
  Space: 49,
  Backspace: 51,
  Delete: 117,
  Home: 115,
  End: 119,
  PageUp: 116,
  PageDown: 121,
  Left: 123,
  Right: 124,
  Down: 125,
  Up: 126,
}
const functionKeys = [122, 120, 99, 118, 96, 97, 98, 100, 101, 109, 103, 111]

const key = (process, request) => {
  // Keys go to whoever has the focus, so it must still be this program.
  if (!process.frontmost()) refuse('unreachable')
  const focused = ask(() => process.attributes.byName('AXFocusedUIElement').value())
  if (focused && isSecure(focused)) refuse('secure_field')
  const using = [...(request.primary ? ['command down'] : []), ...(request.shift ? ['shift down'] : [])]
  const code = codes[request.key] ?? functionKeys[Number(/^F(\d+)$/.exec(request.key)?.[1]) - 1]
  if (code === undefined) system.keystroke(request.key.toLowerCase(), { using })
  else system.keyCode(code, { using })
}

const launch = ({ app: { name, bundle_id }, file }) => {
  const quoted = text => `'${text.replaceAll("'", "'\\''")}'`
  const program = bundle_id ? `-b ${quoted(bundle_id)}` : `-a ${quoted(name)}`
  app.doShellScript(`/usr/bin/open ${program}${file ? ` ${quoted(file)}` : ''}`)
}

const answer = request => {
  // Without the right to it the person is told so, which is looked up elsewhere.
  if (request.op === 'probe') return { accessible: system.uiElementsEnabled() }
  if (request.op === 'apps') return { apps: apps() }
  if (request.op === 'windows') return { windows: windows() }
  if (request.op === 'launch') return launch(request)
  const { process, window } = find(request)
  switch (request.op) {
    case 'read':
      return read(window, request)
    case 'focus':
      ask(() => {
        window.attributes.byName('AXMinimized').value = false
      })
      window.actions.byName('AXRaise').perform()
      process.frontmost = true
      return
    case 'click':
      return press(locate(window, request))
    case 'type':
      return write(locate(window, request), request)
    case 'key':
      return key(process, request)
    default:
      return refuse('unreachable')
  }
}

// biome-ignore lint/correctness/noUnusedVariables: the system's program calls it
function run() {
  const input = $.NSFileHandle.fileHandleWithStandardInput.readDataToEndOfFile
  const text = $.NSString.alloc.initWithDataEncoding(input, $.NSUTF8StringEncoding).js
  try {
    return JSON.stringify({ ok: true, ...answer(JSON.parse(text)) })
  } catch (failure) {
    // The person has not let this application speak to others.
    const isForbidden = failure.errorNumber === -1743
    return JSON.stringify({ code: isForbidden ? 'permission_missing:automation' : (failure.code ?? 'unreachable') })
  }
}
