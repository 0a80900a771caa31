// What every page builds on: the session, the route, the filters, what the account may do, and the reads of its data.
//
// - Pages live in feature folders beside this one. renderer/app stands above them all: it knows the pages and the frame
//   around them. scripts/check-imports.mjs holds the features' order; each imports only those before it.
// - A page has one row in app/page-table.tsx: its path, who may open it, its component, its heading and its place in the
//   sidebar.
// - It reads with `businessQuery`, under a scope that cache-scopes.ts names: then it stays fresh.
// - Ids enter paths through `pathSegment`. Whether a record's path opens for the account, `isReleaseRoute` tells.

export * from './access-rules.ts'
export { type AppStoreState, useAppStore, type WorkspaceCapabilities } from './app-store.ts'
export * from './assistant-account.ts'
export * from './assistant-references.ts'
export * from './assistant-requests.ts'
export { BackBar } from './back-bar.tsx'
export * from './business-locations.ts'
export {
  businessPagesQuery,
  businessQuery,
  confirmed,
  readBusiness,
  type Unpaged,
  writeBusiness,
} from './business-request.ts'
export { eventQueryKeys, refreshAfter, untoldReadings } from './cache-scopes.ts'
export { showVynAiChat, useVynAiChatRequests } from './chat-requests.ts'
export { useDebouncedValue, useLasting } from './debounced-value.ts'
export * from './export-names.ts'
export { FiguresScope, locationLabel } from './figures-scope.tsx'
export { type FilesAccess, useFilesAccess } from './files-access.ts'
export * from './filters.ts'
export { FilterBar, type FilterBarProps } from './filters-bar/filter-bar.tsx'
export {
  Link,
  type LinkProps,
  navigate,
  normalizePath,
  pathname,
  useLocation,
  useNavigate,
} from './hash-router.tsx'
export { SaveButton } from './keyboard/save-button.tsx'
export { isDarwin, shortcutHint, withShortcutHint } from './keyboard/shortcut-hints.ts'
export { useSaveShortcut, useShortcut, useShortcutSources } from './keyboard/shortcuts.ts'
export { lazyPage } from './lazy-page.tsx'
export { NATIVE_MAIL_SENTENCES, nativeMailReason } from './mail-failures.ts'
export * from './names.ts'
export { usePassingTime } from './passing-time.ts'
export { idOfSegment, isWithin, pathSegment } from './paths.ts'
export { usePeriodOfToday } from './period-of-today.ts'
export {
  emptyQueryCache,
  ownChanges,
  queryClient,
  readAnew,
  readOnReturn,
  readScreen,
  readScreenWhenConnected,
} from './query-client.ts'
export * from './release-capabilities.ts'
export * from './release-routes.ts'
export { filesAccount, personOf, seesNoLess, vynAiAccountScope, withHeldAssistant } from './same-account.ts'
export { type EnteredAside, exchangeEntered, haveSameCurrency } from './same-currency.ts'
export { useSaving } from './saving.ts'
export { useScopeInView } from './scope-in-view.ts'
export * from './vyn-shift-labels.ts'
export { useVynShifts } from './vyn-shifts.ts'
export { publishWorkspaceFilesOff } from './workspace-capabilities.ts'
