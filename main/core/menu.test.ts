/*
 * Tests the menu template as plain data, without a real menu. `outline` turns the nested items
 * into indented lines that can be compared as text, and `commands` gathers the clickable ones so
 * that a test can choose them by label. The actions are mocks, which show whether a click went to
 * its own action or was sent on as a shortcut. The last test covers the shared shortcut texts that
 * the menu is built from.
 */
import { describe, expect, it, vi } from 'vitest'
import type { MenuItem } from '../../platform/index.ts'
import { shortcutReference, withShortcutHint } from '../../shared/shortcuts.ts'
import { createApplicationMenuTemplate, type MenuActions } from './menu.ts'

const actions = () =>
  ({
    checkOrInstallUpdate: vi.fn(),
    showMainWindow: vi.fn(),
    sendShortcut: vi.fn(),
    showShortcuts: vi.fn(),
    showAbout: vi.fn(),
    openUrl: vi.fn(),
  }) satisfies MenuActions

/** One line for each item: its label or role, then its key. */
const outline = (items: MenuItem[], depth = 0): string[] =>
  items.flatMap(item => {
    // Two spaces for each level. The order of the checks below narrows the union: separators,
    // roles and submenus are gone before the last line reads `accelerator`.
    const indent = '  '.repeat(depth)
    if ('type' in item) return [`${indent}-`]
    if ('role' in item) return [`${indent}<${item.role}>`]
    if ('submenu' in item) return [indent + item.label, ...outline(item.submenu, depth + 1)]
    return [indent + item.label + (item.accelerator ? ` [${item.accelerator}]` : '')]
  })

/**
 * Goes down into submenus and drops separators and roles, which have no `click`.
 */
const commands = (items: MenuItem[]): { label: string; click(): void }[] =>
  items.flatMap(item => ('submenu' in item ? commands(item.submenu) : 'click' in item ? item : []))

describe('the application menu', () => {
  it('of an installed build on Windows', () => {
    const build = { os: 'windows', storeBuild: false, packaged: true } as const
    // An entry with a key in brackets has an accelerator. Vyn AI has none: its key stands in the
    // label alone.
    expect(outline(createApplicationMenuTemplate(build, actions())).join('\n')).toBe(`File
  New… [Control+N]
  Save [Control+S]
  -
  <quit>
Edit
  <undo>
  <redo>
  -
  <cut>
  <copy>
  <paste>
  <selectAll>
  -
  Find [Control+F]
View
  <resetZoom>
  <zoomIn>
  <zoomOut>
  -
  <togglefullscreen>
Go
  Vyn AI (Ctrl+A)
Window
  Show Orvanta
  -
  <minimize>
  <zoom>
  <close>
Help
  Check for Updates… [Control+U]
  -
  Keyboard Shortcuts
    Show Keyboard Shortcuts
    -
    Search your business (Ctrl+F)
    New record palette (Ctrl+N / Ctrl+K)
    -
    Save the form on screen (Ctrl+S)
    -
    Open Vyn AI (outside text fields) (Ctrl+A)
    -
    Check for updates (Ctrl+U)
  -
  Orvanta Help Center
  Vyn website
  -
  About Orvanta`)
  })

  it('on macOS begins with the application, and a store build offers no updates', () => {
    const menu = (storeBuild: boolean) =>
      outline(createApplicationMenuTemplate({ os: 'macos', storeBuild, packaged: false }, actions()))
    expect(menu(false).slice(0, 6)).toEqual([
      'Orvanta',
      '  <about>',
      '  -',
      '  Check for Updates… [Command+U]',
      '  -',
      '  <services>',
    ])
    expect(menu(false)).toEqual(expect.arrayContaining(['  <reload>', '  Orvanta [Command+1]', '  <front>']))
    // The capital U matters: the shortcut list has its own "Check for updates", which this filter
    // passes over. One match means that Help doesn't repeat the item of the application menu.
    expect(menu(false).filter(line => line.includes('Check for Updates'))).toHaveLength(1)
    expect(menu(false)).not.toContain('  About Orvanta')
    // Without regard to case, so that neither the menu item nor the line in the shortcut list may
    // remain.
    expect(menu(true).filter(line => /check for updates/i.test(line))).toEqual([])
  })

  it('checks for updates itself and leaves the other commands to the screens', () => {
    const done = actions()
    const menu = createApplicationMenuTemplate({ os: 'linux', storeBuild: false, packaged: false }, done)
    const choose = (label: string) =>
      commands(menu)
        .find(item => item.label === label)
        ?.click()
    choose('Check for Updates…')
    expect(done.checkOrInstallUpdate).toHaveBeenCalledOnce()
    expect(done.sendShortcut).not.toHaveBeenCalled()
    // Nearly the same label as above, but from the shortcut list: this one sends the command to
    // the screens instead of starting the check.
    choose('Check for updates (Ctrl+U)')
    choose('New…')
    expect(done.sendShortcut.mock.calls).toEqual([['check-for-updates'], ['new']])
  })
})

it('groups any choice of commands by area and writes keys as the system does', () => {
  // Given as save, then new, yet General comes first: the order is that of the areas, not of the
  // argument.
  expect(shortcutReference(false, ['save', 'new']).map(({ area, items }) => [area, items.map(i => i.hints)])).toEqual([
    ['General', [['Ctrl+N', 'Ctrl+K']]],
    ['Forms', [['Ctrl+S']]],
  ])
  expect(withShortcutHint('Vyn AI', 'vyn-ai', true)).toBe('Vyn AI (⌘A)')
})
