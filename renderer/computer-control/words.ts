/** What a step does, in the present; empty for one that isn't known. */
export const describeComputerControlTool = (tool: string, app: string | null): string => {
  // Begins with a space, so that it can be appended directly: "Clicking" becomes "Clicking in
  // Firefox", and without an app nothing trails behind.
  const where = app === null ? '' : ` in ${app}`
  switch (tool) {
    case 'desktop_status':
      return 'Checking your computer'
    case 'desktop_apps_list':
      return 'Looking at which apps are open'
    case 'desktop_windows_list':
      return `Listing windows${where}`
    case 'desktop_read':
      return `Reading the screen${where}`
    case 'desktop_find':
      return `Looking for something${where}`
    case 'desktop_app_launch':
      // Here the app is the object of the sentence rather than the place, so `where` doesn't fit
      // and a missing name needs a phrase of its own.
      return app === null ? 'Opening an app' : `Opening ${app}`
    case 'desktop_app_focus':
      return app === null ? 'Switching apps' : `Switching to ${app}`
    case 'desktop_click':
      return `Clicking${where}`
    case 'desktop_type':
      return `Typing${where}`
    case 'desktop_key':
      return `Pressing a key${where}`
    // From here on only the screenshot names the app; the others read the same whatever `app`
    // holds.
    case 'desktop_open_url':
      return 'Opening a web page'
    case 'desktop_screenshot':
      return `Taking a picture of ${app ?? 'the screen'}`
    case 'desktop_file_handoff':
      return 'Handing over a file'
    case 'desktop_run':
      return 'Running a registered command'
    default:
      return ''
  }
}

/**
 * Keyed by the reason code of a step, which may carry a detail after a colon. A code that isn't
 * listed makes `reasonText` return undefined, so the caller has to choose what to show instead.
 * The own-key check there keeps a code such as "toString" from finding an inherited member.
 */
const reasons: Readonly<Record<string, string>> = {
  user_declined: "You didn't allow it",
  user_stopped: 'You stopped Vyn',
  app_not_allowed: 'App not on the allow-list',
  mode_forbids: 'Not allowed by the computer-control mode',
  command_not_allowed: 'Command not enabled',
  'permission_missing:accessibility': 'Accessibility permission missing',
  'permission_missing:automation': 'Automation permission missing',
  'permission_missing:screen_recording': 'Screen Recording permission missing',
  turn_cap_reached: 'Action limit for this request reached',
  timeout: 'Took too long',
  consent_timeout: 'No answer in time',
  stale_ref: 'The screen changed',
  secure_field: 'Secure field, never typed into',
  blocked_key: 'Key not allowed',
  blocked_url: 'Address not allowed',
  unsupported_platform: 'Not possible on this computer yet',
  unreachable: 'Could not reach the app',
}

/** Why a step came to nothing, where there are words for it. */
export const reasonText = (code: string): string | undefined =>
  Object.hasOwn(reasons, code) ? reasons[code] : undefined
