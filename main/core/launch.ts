const BACKGROUND_SWITCH = '--orvanta-background'
export const LINK_SCHEME = 'orvanta'

/** Whether these arguments ask for a start without a window: the login item, or Windows delivering a notification. */
export const backgroundLaunch = (argv: readonly string[]): boolean =>
  argv.some(argument => argument === BACKGROUND_SWITCH || /^[-/]embedding$/i.test(argument))

export const deepLinkOf = (argv: readonly string[]): string | undefined =>
  argv.find(argument => argument.startsWith(`${LINK_SCHEME}://`))
