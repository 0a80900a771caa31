// The building blocks of every screen: one look, one behaviour, one place.
//
// - A list is a `RecordList` with its parts; `cells` has the looks of its cells. It ends in `RecordListPagination`, or
//   in `RecordListLoadMore` with the ref of `useNextPageSentinel`.
// - Whatever is read from a server goes through `useReading`: it tells whether to draw the loader, the failure or the
//   content, and what to say beside content that couldn't be read anew.
// - What somebody writes on outlives a change of the account's rights by `useKeptAnswer`.
// - Every field takes `label`, `error` and `hint`, and ties them to its control.
// - Icons come from lucide-react. Their size and stroke are set once, in main.tsx; they are hidden from assistive
//   technology unless they have a name.
export { Badge, type Tone } from './badge.tsx'
export { Button, type ButtonProps, buttonLook, LinkButton, PlainIconButton, useFocusKept } from './button.tsx'
export { classes } from './classes.ts'
export { comeIntoView } from './come-into-view.ts'
export {
  ComposerColumns,
  ComposerNotices,
  ComposerRow,
  ComposerSection,
  ComposerTable,
  ComposerToolbar,
} from './composer.tsx'
export { createCsv } from './csv.ts'
export { tellCutText } from './cut-text.ts'
export { DateField } from './date-field.tsx'
export {
  bookDayLabel,
  chatTimeLabel,
  clockLabel,
  dateAndTimeLabel,
  dateLabel,
  dividerLabel,
  planDayLabel,
  readableDate,
  secondsLabel,
} from './date-labels.ts'
export { ConfirmDialog, Dialog, QuestionDialog, WindowLayer } from './dialog.tsx'
export { dragLeaves } from './drag-leaves.ts'
export { endlessWordLook } from './endless-words.ts'
export { ErrorBoundary } from './error-boundary.tsx'
export { failureKind, isRefusal, messageOf } from './failure-message.ts'
export { CheckBox, ChoiceList, SelectField, TextArea, TextField } from './field.tsx'
export { type BandFigure, FiguresBand } from './figures-band.tsx'
export { FormDialog } from './form-dialog.tsx'
export { IconButton } from './icon-button.tsx'
export { useIsShown } from './is-shown.ts'
export { useKeptAnswer } from './kept-answer.ts'
export { Logo } from './logo.tsx'
export { isFocusLost } from './lost-focus.ts'
export {
  Menu,
  MenuFact,
  MenuGroup,
  MenuItem,
  MenuLink,
  MenuSeparator,
  MenuSubmenu,
  Popover,
  RowsMenu,
} from './menu.tsx'
export { Money } from './money.tsx'
export { useNextPageRun, useNextPageSentinel } from './next-page.ts'
export { Notice } from './notice.tsx'
export { NumberField, TypedNumbers } from './number-field.tsx'
export {
  currencyFractionDigits,
  fileSize,
  formatDashboardMoney,
  formatDocumentMoney,
  formatLineCell,
  formatMoney,
  formatNumber,
  formatQuantity,
  resolveCurrency,
} from './number-format.ts'
export { useOneRun } from './one-run.ts'
export { type NumberedPages, usePageNumber } from './page-number.ts'
export { EmptyState, ErrorState, PageLoader, StateView } from './page-states.tsx'
export { PageTitle } from './page-title.tsx'
export { previousPeriodLabel, selectedPeriodLabel } from './period-labels.ts'
export { PickDialog } from './pick-dialog.tsx'
export { Picture } from './picture.tsx'
export { ProgressBar } from './progress.tsx'
export { notNegative, type TypedNumber } from './read-number.ts'
export { type Reading, ReadNotice, type ReadProblem, RetryButton, useReading } from './reading.tsx'
export { RecordId } from './record-id.tsx'
export {
  cells,
  RecordList,
  RecordListFailure,
  RecordListFooter,
  RecordListHead,
  RecordListHeadCell,
  RecordListHeader,
  RecordListLoading,
  RecordListLoadMore,
  RecordListNotice,
  RecordListPagination,
  RecordListRow,
  RecordListRowLink,
  RecordListState,
  RecordListTable,
  RecordListToolbar,
} from './record-list.tsx'
export { SearchChoices } from './search-choices.tsx'
export { ToggleGroup, ViewSwitch } from './segments.tsx'
export { keepSelectAll } from './select-all.ts'
export { Skeleton } from './skeleton.tsx'
export { Spinner } from './spinner.tsx'
export { statusTone } from './status-tone.ts'
export { Switch } from './switch.tsx'
export { Tabs } from './tabs.tsx'
export { Told } from './told.tsx'
export { Tooltip, TooltipGroup } from './tooltip.tsx'
export { isAnythingUnsaved, useUnsaved } from './unsaved.ts'
export { WindowControls } from './window-controls.tsx'
