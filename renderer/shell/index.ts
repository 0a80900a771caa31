// What the pages of other features build on. No page is exported here, so that none is loaded with another.
//
// - A page takes its place in pages.tsx, and workspace-routes.tsx gives it what the account may do.
// - It reads with `readBusiness`, under keys whose beginnings frame/cache-scopes.ts names: then it stays fresh.
// - Ids enter paths through `pathSegment`. Whether a record's path opens for the account, `isReleaseRoute` tells.

export * from './access-rules.ts'
export { type AppStore, type AppStoreState, useAppStore, type WorkspaceCapabilities } from './app-store.ts'
export {
  hasVynAiAuthority,
  rememberedVynAiChat,
  rememberVynAiChat,
  sessionHintsVynAi,
  vynAiAccountScope,
} from './assistant-account.ts'
export * from './business-locations.ts'
export { readBusiness } from './business-request.ts'
export { useDebouncedValue } from './debounced-value.ts'
export * from './export-names.ts'
export { type FilesAccess, useFilesAccess } from './files-access.ts'
export * from './filters.ts'
export { FilterBar, type FilterBarProps } from './filters-bar/filter-bar.tsx'
export { avatarUrl, displayName, initialFrom, initialsFrom, NO_NAME } from './frame/names.ts'
export {
  Link,
  type LinkProps,
  navigate,
  normalizePath,
  pathname,
  useLocation,
  useNavigate,
} from './hash-router.tsx'
export { useNewVynAiChatRequests } from './keyboard/new-chat-requests.ts'
export { isDarwin, shortcutHint, withShortcutHint } from './keyboard/shortcut-hints.ts'
export { useSaveShortcut, useShortcut } from './keyboard/shortcuts.ts'
export { lazyPage } from './lazy-page.tsx'
export { NATIVE_MAIL_SENTENCES, nativeMailReason } from './mail-failures.ts'
export { pathSegment } from './paths.ts'
export { queryClient } from './query-client.ts'
export * from './release-capabilities.ts'
export * from './release-routes.ts'
export * from './vyn-shift-labels.ts'
export { useVynShifts } from './vyn-shifts.ts'
export { publishWorkspaceFilesOff } from './workspace-capabilities.ts'
