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

const processes = () => system.applicationProcesses.whose({ backgroundOnly: false })()

/** A window has no number of its own here: its process and its place among the windows name it. */
const windows = () =>
  processes().flatMap(process =>
    ask(() => process.windows(), []).map((window, at) => {
      const [x, y] = ask(() => window.position(), [])
      const [width, height] = ask(() => window.size(), [])
      const id = `${process.unixId()}:${at}`
      return {
        app: { name: process.displayedName(), id: ask(() => process.bundleIdentifier()) },
        id,
        title: ask(() => window.name(), ''),
        bounds: x === undefined || width === undefined ? null : { x, y, width, height },
        focused: process.frontmost() && at === 0,
        minimized: ask(() => window.attributes.byName('AXMinimized').value(), false),
      }
    }),
  )

const find = id => {
  const [unixId, at] = id.split(':').map(Number)
  const [process] = system.applicationProcesses.whose({ unixId })()
  const window = process && ask(() => process.windows()[at])
  if (!window) refuse('stale_ref')
  return { process, window }
}

const nameOf = element => ask(() => element.name()) || ask(() => element.description())

const read = (window, { maxElements, maxDepth }) => {
  const elements = []
  let truncated = false
  const visit = (parent, place, depth) => {
    if (depth > maxDepth) {
      truncated = true
      return
    }
    ask(() => parent.uiElements(), []).forEach((element, at) => {
      if (elements.length >= maxElements) {
        truncated = true
        return
      }
      const password = ask(() => element.subrole()) === 'AXSecureTextField'
      const here = [...place, at]
      elements.push({
        role: ask(() => element.role(), 'AXUnknown'),
        name: nameOf(element),
        value: password ? null : ask(() => element.value()),
        password,
        depth,
        enabled: ask(() => element.enabled(), true),
        focused: ask(() => element.focused(), false),
        place: here,
      })
      visit(element, here, depth + 1)
    })
  }
  visit(window, [], 0)
  return { elements, truncated }
}

const locate = (window, { place, role, name }) => {
  const element = place.reduce((parent, at) => parent && ask(() => parent.uiElements()[at]), window)
  if (!element || ask(() => element.role()) !== role || nameOf(element) !== name) refuse('stale_ref')
  return element
}

const press = element => {
  const actions = ask(() => element.actions.name(), [])
  const action = ['AXPress', 'AXConfirm', 'AXPick'].find(one => actions.includes(one))
  if (action) element.actions.byName(action).perform()
  else element.focused = true
}

const write = (element, { text, replace }) => {
  if (ask(() => element.subrole()) === 'AXSecureTextField') refuse('unreachable')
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
  if (request.op === 'probe') return { ok: system.uiElementsEnabled() || refuse('unreachable') }
  if (request.op === 'windows') return { windows: windows() }
  if (request.op === 'launch') return launch(request)
  const { process, window } = find(request.window)
  switch (request.op) {
    case 'read':
      return read(window, request)
    case 'focus':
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
      return refuse('unsupported_platform')
  }
}

// biome-ignore lint/correctness/noUnusedVariables: the system's program calls it
function run() {
  const input = $.NSFileHandle.fileHandleWithStandardInput.readDataToEndOfFile
  const text = $.NSString.alloc.initWithDataEncoding(input, $.NSUTF8StringEncoding).js
  try {
    return JSON.stringify({ ok: true, ...answer(JSON.parse(text)) })
  } catch (failure) {
    return JSON.stringify({ code: failure.code ?? 'unreachable' })
  }
}
