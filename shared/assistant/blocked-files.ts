/** Programs, scripts and pages that run: never attached to a chat, never put into the workspace's files. */
export const VYN_AI_BLOCKED_EXTENSIONS: ReadonlySet<string> = new Set(
  `.apk .app .appimage .bat .bash .bin .cgi .cmd .com .cpl .dll .dmg .exe .fish .hta .htm .html .jar .js .mjs .msi
  .phtml .phar .php .php3 .php4 .php5 .pl .ps1 .py .rb .reg .scr .sh .shtml .svg .swf .vbs .wasm .xhtml .zsh`.split(
    /\s+/,
  ),
)

/** The last extension of a name or path, in lower case with its dot. A name that only begins with a dot has none. */
export const fileExtension = (path: string): string => {
  const name = path.split(/[/\\]/).at(-1) ?? ''
  const dot = name.lastIndexOf('.')
  return dot > 0 ? name.slice(dot).toLowerCase() : ''
}

export const isBlockedFileName = (path: string): boolean => VYN_AI_BLOCKED_EXTENSIONS.has(fileExtension(path))

const openedToRun: ReadonlySet<string> = new Set([
  ...VYN_AI_BLOCKED_EXTENSIONS,
  ...'.command .desktop .dylib .jse .lnk .msp .pif .pkg .psm1 .so .url .vbe .wsf'.split(' '),
])

/**
 * Whether a file of this name runs, or makes something else run, once somebody opens it. Systems go by the end of a
 * name, also when nothing stands before it.
 */
export const runsWhenOpened = (name: string): boolean => openedToRun.has(fileExtension(`file${name}`))
