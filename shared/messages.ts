// What each message carries, beside its name in channels.ts.

import type {
  AccountDeletionIdentityCheck,
  AccountDeletionReauthentication,
  AccountDeletionResult,
  AccountDeletionSubmitInput,
  AccountDeletionWorkflow,
} from './account-deletion.ts'
import type { RendererApiRequest } from './api-request.ts'
import type {
  ApprovalAlertSettings,
  ApprovalInboxStatus,
  ApprovalRecovery,
  ApprovalReviewEvent,
  ApprovalReviewState,
  PendingApprovalPrompt,
} from './approvals.ts'
import type {
  ProductDescriptionFacts,
  ProductDescriptionOptions,
  ProductDescriptionSuggestion,
  VynAiAttachment,
  VynAiAutomationExecution,
  VynAiChatFilter,
  VynAiChatPatch,
  VynAiChatSummary,
  VynAiConnection,
  VynAiConnectionList,
  VynAiConnectionRefusal,
  VynAiConnectionStart,
  VynAiCustomization,
  VynAiDeleted,
  VynAiDeployDecision,
  VynAiDocumentFeedback,
  VynAiDocumentTarget,
  VynAiDocumentWork,
  VynAiEmailAccountInput,
  VynAiEmailAccountPatch,
  VynAiEventPage,
  VynAiFeedbackReceipt,
  VynAiImapPreset,
  VynAiJob,
  VynAiJobQuery,
  VynAiLiveVoiceCatalog,
  VynAiMemoryPage,
  VynAiMemoryPreferences,
  VynAiMemoryQuery,
  VynAiMemorySwitches,
  VynAiPreferences,
  VynAiProject,
  VynAiProjectFile,
  VynAiProjectInput,
  VynAiRealtimeEvent,
  VynAiRetryableFailure,
  VynAiRetryInput,
  VynAiRetryReceipt,
  VynAiRevisionDecision,
  VynAiRollbackDecision,
  VynAiSendInput,
  VynAiSendReceipt,
  VynAiSettings,
  VynAiSettingsInput,
  VynAiSpeechReceipt,
  VynAiStopReceipt,
  VynAiStreamEvent,
  VynAiTranscriptPage,
} from './assistant/index.ts'
import type { BackgroundAiPreferences, BackgroundAiStatus } from './background-ai.ts'
import type { EventKey, OneWayKey, RequestKey } from './channels.ts'
import type { ProductMediaSelection, SaveFileRequest } from './chosen-files.ts'
import type {
  CommunicationAccount,
  CommunicationAccounts,
  CommunicationHistoryQuery,
  CommunicationPage,
  CommunicationRecord,
  DocumentEmailDraftRequest,
} from './communications.ts'
import type {
  AllowedApp,
  AuditEntry,
  ComputerControlMode,
  ComputerControlStatus,
  ConsentAnswer,
  ConsentRequest,
  DesktopActionUpdate,
  DesktopToolFailure,
  DesktopToolResult,
} from './computer-control/index.ts'
import type { DesktopConfig } from './config.ts'
import type { CachedDashboardSnapshot, DashboardFilters, DashboardSnapshot } from './dashboard.ts'
import type { DocumentPdfInput, DocumentPdfOptions, DocumentPdfSnapshot, DocumentPdfTarget } from './document-pdf.ts'
import type { LiveVoiceEvent, LiveVoiceMetrics, LiveVoiceStarted, LiveVoiceStartInput } from './live-voice.ts'
import type { BackgroundAiNavigation, DocumentReviewTarget, PendingVoiceShortcut } from './opened-targets.ts'
import type {
  OrvantaEvent,
  OwnVynAiConnectionEvent,
  OwnVynAiControlPlaneEvent,
  RealtimeStatus,
  VynAiReconcileSnapshot,
} from './realtime.ts'
import type {
  BrowserSignIn,
  LoginRequest,
  LoginResult,
  QrHandleRequest,
  QrRequest,
  QrSignInChallenge,
  RendererSession,
  TwoFactorChallenge,
  TwoFactorCode,
  TwoFactorResend,
} from './session.ts'
import type { VynShift } from './shifts.ts'
import type { ShortcutCommand } from './shortcuts.ts'
import type { UpdateState } from './updates.ts'
import type {
  SpeakRequest,
  SpokenAudio,
  VoiceModelSnapshot,
  VoiceNote,
  VoiceNoteInput,
  VoiceNoteKey,
  VoiceShortcutPreferences,
  VoiceShortcutStatus,
  VoiceTranscript,
} from './voice.ts'
import type {
  FilesListing,
  FilesListRequest,
  FilesSearchRequest,
  FilesUploadResult,
  UploadPlan,
  WorkspaceFileItem,
} from './workspace-files.ts'

/** `asks` is what the screens send, `gets` what they receive. `void` means that no value is sent. */
interface RequestTypes {
  config: { asks: void; gets: DesktopConfig }
  /**
   * Null is an ordinary answer here, not a failure: there is no session to go on with, and the
   * screens have to offer a sign-in.
   */
  sessionRestore: { asks: void; gets: RendererSession | null }
  /**
   * This answer has a type of its own, while sessionTwoFactorVerify, sessionOAuth and qrFinalize
   * get a RendererSession. Don't pass it on as a session unread.
   */
  sessionLogin: { asks: LoginRequest; gets: LoginResult }
  sessionTwoFactorVerify: { asks: TwoFactorCode; gets: RendererSession }
  /**
   * Gets a whole challenge, so a screen can replace the one it holds instead of patching it.
   */
  sessionTwoFactorResend: { asks: TwoFactorResend; gets: TwoFactorChallenge }
  /** Asks with the challenge's handle. */
  sessionTwoFactorCancel: { asks: string; gets: void }
  /**
   * The answer is the session itself, so the request stays open for as long as the person is busy
   * in the browser.
   */
  sessionOAuth: { asks: BrowserSignIn; gets: RendererSession }
  sessionLogout: { asks: void; gets: void }
  accountDeletionLoad: { asks: void; gets: AccountDeletionWorkflow }
  accountDeletionReauthenticate: { asks: AccountDeletionIdentityCheck; gets: AccountDeletionReauthentication }
  accountDeletionSubmit: { asks: AccountDeletionSubmitInput; gets: AccountDeletionResult }
  /**
   * Creating and asking for the status get the same type, so each answer can take the place of the
   * one before. The session comes from qrFinalize.
   */
  qrCreate: { asks: QrRequest; gets: QrSignInChallenge }
  qrStatus: { asks: QrHandleRequest; gets: QrSignInChallenge }
  qrFinalize: { asks: QrHandleRequest; gets: RendererSession }
  qrCancel: { asks: QrHandleRequest; gets: void }
  /**
   * The answer is `unknown` because its shape depends on the request. The caller has to check or
   * narrow it before reading a field; the types here are gone at run time and check nothing.
   */
  apiRequest: { asks: RendererApiRequest; gets: unknown }
  /**
   * Null means that nothing is kept for these filters, so the caller needs a way to go on without
   * a snapshot.
   */
  dashboardCacheRead: { asks: DashboardFilters; gets: CachedDashboardSnapshot | null }
  /**
   * No filters are sent beside the snapshot, so whatever a later read is matched by has to be
   * found in the snapshot itself.
   */
  dashboardCacheWrite: { asks: DashboardSnapshot; gets: void }
  vynShifts: { asks: void; gets: VynShift[] }
  pdfOptions: { asks: DocumentPdfTarget; gets: DocumentPdfOptions }
  /**
   * Preview, saving and printing ask with the same type, so the input that was previewed can be
   * handed on unchanged to the other two.
   */
  previewPdf: { asks: DocumentPdfInput; gets: DocumentPdfSnapshot }
  /** False when the user cancels. */
  savePdf: { asks: DocumentPdfInput; gets: boolean }
  /** False when the user cancels. */
  printDocument: { asks: DocumentPdfInput; gets: boolean }
  communicationHistory: { asks: CommunicationHistoryQuery; gets: CommunicationPage }
  communicationAccounts: { asks: void; gets: CommunicationAccount[] }
  /**
   * Gets one object, where communicationAccounts gets a bare list. The two answers can't stand in
   * for each other.
   */
  communicationAccountsWithStatus: { asks: void; gets: CommunicationAccounts }
  /** Gets the message as it now lies in the Outbox. */
  draftDocumentEmail: { asks: DocumentEmailDraftRequest; gets: CommunicationRecord }
  /** False when the user cancels. */
  downloadOutboxAttachment: { asks: { messageId: string; attachmentId: string }; gets: boolean }
  saveFile: { asks: SaveFileRequest; gets: boolean }
  /** Null when the user picks nothing. */
  selectProductMedia: { asks: void; gets: ProductMediaSelection | null }
  filesList: { asks: FilesListRequest; gets: FilesListing }
  filesSearch: { asks: FilesSearchRequest; gets: { items: WorkspaceFileItem[] } }
  /**
   * The new folder comes back as an item, so a screen can show it without asking for the whole
   * listing again.
   */
  filesCreateFolder: { asks: { name: string; parent?: string }; gets: { item: WorkspaceFileItem } }
  /** Paths on this computer; none when the user cancels. */
  filesSelectFiles: { asks: void; gets: string[] }
  /**
   * Null stands for no choice, while filesSelectFiles gives an empty list. Test for null here and
   * for the length there.
   */
  filesSelectFolder: { asks: void; gets: string | null }
  /**
   * The plan isn't sent back: filesUploadPaths takes the paths themselves. What was planned
   * therefore holds only while those files stay as they are on the disk.
   */
  filesPlanUpload: { asks: { paths: string[] }; gets: UploadPlan }
  filesUploadPaths: { asks: { paths: string[]; folder?: string; extract?: boolean }; gets: FilesUploadResult }
  /**
   * Gets the same type as filesUploadPaths, so one piece of code can report on both.
   */
  filesUnzip: { asks: { item: WorkspaceFileItem }; gets: FilesUploadResult }
  /**
   * A workspace names a folder by its path, so a moved folder can come back under another name. Go
   * on with the items received, not with the names that were sent.
   */
  filesMove: { asks: { names: string[]; folder?: string }; gets: { items: WorkspaceFileItem[] } }
  /**
   * `name` says which item is meant, `fileName` what it is to be called. Both are strings, so the
   * compiler won't notice when they are swapped.
   */
  filesRename: { asks: { name: string; fileName: string }; gets: { item: WorkspaceFileItem } }
  /**
   * `ok` can't be false: a deletion that fails has to reject the request, and the caller must
   * catch that rather than test the value.
   */
  filesDelete: { asks: { names: string[] }; gets: { ok: true } }
  /** False when the user cancels. */
  filesDownload: { asks: { item: WorkspaceFileItem }; gets: boolean }
  filesOpen: { asks: { item: WorkspaceFileItem }; gets: true }
  /**
   * The answer carries no state. How the connection fares is told by the event realtimeStatus, so
   * listen to that before asking.
   */
  realtimeConnect: { asks: void; gets: void }
  realtimeDisconnect: { asks: void; gets: void }
  windowMinimize: { asks: void; gets: void }
  windowMaximize: { asks: void; gets: void }
  windowClose: { asks: void; gets: void }
  appShowAbout: { asks: void; gets: void }
  /**
   * Tells nothing about what was found. That is in the UpdateState, from appUpdateState or the
   * event appUpdateStateChanged.
   */
  appCheckForUpdates: { asks: void; gets: void }
  /**
   * Gets the state of this moment, and appUpdateStateChanged brings later ones in the same type.
   * Listen first and ask second, or a change between the two is missed.
   */
  appUpdateState: { asks: void; gets: UpdateState }
  appInstallUpdate: { asks: void; gets: void }
  /**
   * Status, configure, refresh and the event approvalInboxChanged all carry the whole
   * ApprovalInboxStatus, so a newer one replaces the older one and needs no merging.
   */
  approvalInboxStatus: { asks: void; gets: ApprovalInboxStatus }
  /** What isn't named stays as it is. */
  approvalInboxConfigure: { asks: Partial<ApprovalAlertSettings>; gets: ApprovalInboxStatus }
  approvalInboxRefresh: { asks: void; gets: ApprovalInboxStatus }
  approvalInboxOpenNative: { asks: { requestId: string }; gets: void }
  /** True once when the approvals are to be shown. */
  approvalInboxNavigation: { asks: void; gets: boolean }
  /**
   * Starts go by `requestId`, but later steps of a review go by `viewId`. As nothing is answered
   * here, the view has to be learned from approvalReviewCurrent or approvalReviewEvent.
   */
  approvalReviewStart: { asks: { requestId: string }; gets: void }
  approvalReviewManualStart: { asks: { requestId: string }; gets: void }
  /**
   * The answer is empty, so the `confirmationId` that the next step needs has to reach the screens
   * by another way than this request.
   */
  approvalReviewManualPrepare: { asks: { viewId: string; choiceId: string; reason: string }; gets: void }
  /**
   * Neither the choice nor the reason is sent again. The receiving side has to keep what was
   * prepared and find it by `confirmationId`.
   */
  approvalReviewManualConfirm: { asks: { viewId: string; confirmationId: string }; gets: void }
  /**
   * The event approvalReviewAutomaticReady carries nothing, so the prompt is fetched here. Null
   * means that none is waiting; otherwise approvalReviewAutomaticStart asks with its id.
   */
  approvalReviewAutomaticPending: { asks: void; gets: PendingApprovalPrompt | null }
  approvalReviewAutomaticStart: { asks: { promptId: string }; gets: void }
  approvalReviewCurrent: { asks: void; gets: ApprovalReviewState | null }
  approvalReviewDismiss: { asks: { viewId: string }; gets: void }
  /**
   * Reports on a single segment, not on the whole view, so a review in several segments needs one
   * report for each.
   */
  approvalReviewDrained: { asks: { viewId: string; segmentId: string }; gets: void }
  approvalReviewReconcile: { asks: { viewId: string }; gets: void }
  approvalReviewRecoveries: { asks: void; gets: ApprovalRecovery[] }
  approvalReviewRecover: { asks: { recoveryId: string }; gets: void }
  backgroundAiStatus: { asks: void; gets: BackgroundAiStatus }
  /** What isn't named stays as it is. */
  backgroundAiConfigure: { asks: Partial<BackgroundAiPreferences>; gets: BackgroundAiStatus }
  backgroundAiQuit: { asks: void; gets: void }
  /**
   * The partner of the event backgroundAiNavigate, which carries no target. A screen that wasn't
   * listening yet can still ask here; null means there is nowhere to go.
   */
  backgroundAiNavigation: { asks: void; gets: BackgroundAiNavigation | null }
  vynAiDocumentNavigation: { asks: void; gets: DocumentReviewTarget | null }
  vynAiChats: { asks: VynAiChatFilter; gets: { chats: VynAiChatSummary[] } }
  /**
   * The id and the changed fields lie side by side in one flat object, not in a nested patch.
   */
  vynAiUpdateChat: { asks: { chatId: number } & VynAiChatPatch; gets: { chat: VynAiChatSummary } }
  vynAiDeleteChat: { asks: { chatId: number }; gets: VynAiDeleted<number> }
  /** Only the messages after this one. */
  vynAiMessages: { asks: { chatId: number; after?: number }; gets: VynAiTranscriptPage }
  /**
   * `afterVersion` counts versions, while `after` in vynAiMessages names a message. Both are
   * numbers, so the compiler accepts one for the other.
   */
  vynAiEvents: { asks: { chatId: number; afterVersion?: number; limit?: number }; gets: VynAiEventPage }
  /**
   * A failure that can be retried arrives as an ordinary answer. That the request resolved doesn't
   * prove that the message was sent: tell the two types apart first.
   */
  vynAiSend: { asks: VynAiSendInput; gets: VynAiSendReceipt | VynAiRetryableFailure }
  vynAiRetryMessage: { asks: VynAiRetryInput; gets: VynAiRetryReceipt }
  /**
   * Stops by chat, while vynAiCancelJob stops a single job by its own id. The two numbers aren't
   * interchangeable.
   */
  vynAiCancel: { asks: { chatId: number }; gets: VynAiStopReceipt }
  vynAiRequestSpeech: { asks: { chatId: number; messageId: number }; gets: VynAiSpeechReceipt }
  vynAiJobs: { asks: VynAiJobQuery; gets: { jobs: VynAiJob[] } }
  vynAiCancelJob: { asks: { jobId: number }; gets: VynAiJob }
  vynAiDocumentWork: { asks: VynAiDocumentTarget; gets: VynAiDocumentWork }
  vynAiDocumentFeedback: { asks: VynAiDocumentFeedback; gets: VynAiFeedbackReceipt | VynAiRetryableFailure }
  vynAiOpenWorkDocument: { asks: VynAiDocumentTarget & { documentIndex: number }; gets: void }
  /** Null when the user picks nothing. */
  vynAiSelectAttachment: { asks: void; gets: VynAiAttachment | null }
  /** False when the user cancels. */
  vynAiDownloadAttachment: { asks: VynAiAttachment; gets: boolean }
  vynAiSettings: { asks: void; gets: VynAiSettings }
  /**
   * `preferences` may be absent or hold just some of the fields. Merge them into those at hand; an
   * answer of {} must not wipe the others.
   */
  vynAiSaveSettings: { asks: VynAiSettingsInput; gets: { preferences?: Partial<VynAiPreferences> } }
  vynAiProjects: { asks: void; gets: { projects: VynAiProject[] } }
  vynAiCreateProject: { asks: VynAiProjectInput; gets: { project: VynAiProject } }
  vynAiUpdateProject: { asks: { projectId: number } & Partial<VynAiProjectInput>; gets: { project: VynAiProject } }
  vynAiDeleteProject: { asks: { projectId: number }; gets: VynAiDeleted<number> }
  vynAiProjectFiles: { asks: { projectId: number }; gets: { files: VynAiProjectFile[] } }
  /**
   * The id sent is that of an attachment. Removal goes by the id in the project's list, so take it
   * from the `file` received rather than reuse this one.
   */
  vynAiAddProjectFile: { asks: { projectId: number; attachmentId: string }; gets: { file: VynAiProjectFile } }
  /** Takes the id that the project's list gave the file. */
  vynAiRemoveProjectFile: { asks: { projectId: number; attachmentId: string }; gets: VynAiDeleted<string> }
  vynAiMemories: { asks: VynAiMemoryQuery; gets: VynAiMemoryPage }
  vynAiMemoryPreferences: { asks: void; gets: VynAiMemoryPreferences }
  /** What isn't named stays as it is. */
  vynAiMemorySavePreferences: { asks: Partial<VynAiMemorySwitches>; gets: VynAiMemoryPreferences }
  vynAiMemoryDelete: { asks: { id: string }; gets: { deleted: true; revision: number } }
  /**
   * `confirm` accepts nothing but true, so a call that leaves it out doesn't compile. The request
   * has no other field that could narrow what is deleted.
   */
  vynAiMemoryDeleteAll: { asks: { confirm: true }; gets: { deleted_count: number; revision: number } }
  vynAiProductDescriptionOptions: { asks: void; gets: ProductDescriptionOptions }
  vynAiProductDescription: { asks: ProductDescriptionFacts; gets: ProductDescriptionSuggestion }
  /**
   * The whole input may be undefined, unlike most requests with optional fields, so the receiver
   * has to allow for that before it reads `limit`.
   */
  vynAiCustomizations: { asks: { limit?: number } | undefined; gets: { customizations: VynAiCustomization[] } }
  vynAiCustomization: { asks: { customizationId: string }; gets: { customization: VynAiCustomization } }
  vynAiCustomizationExecutions: {
    asks: { customizationId: string; limit?: number }
    gets: { executions: VynAiAutomationExecution[] }
  }
  /**
   * Approving, rejecting and reissuing ask with the same type. The key of the message alone tells
   * them apart, and a mix-up would compile.
   */
  vynAiCustomizationApprove: { asks: VynAiRevisionDecision; gets: { customization: VynAiCustomization } }
  vynAiCustomizationReject: { asks: VynAiRevisionDecision; gets: { customization: VynAiCustomization } }
  vynAiCustomizationApprovalReissue: { asks: VynAiRevisionDecision; gets: { customization: VynAiCustomization } }
  vynAiCustomizationDeploy: { asks: VynAiDeployDecision; gets: { customization: VynAiCustomization } }
  vynAiCustomizationRollback: { asks: VynAiRollbackDecision; gets: { customization: VynAiCustomization } }
  vynAiConnections: { asks: void; gets: VynAiConnectionList }
  /** Opens the provider's sign-in in the browser. The account shows up later, in an event and in the list. */
  vynAiStartConnection: { asks: { provider: string; redirect: 'desktop' }; gets: VynAiConnectionStart }
  vynAiDeleteConnection: { asks: { id: string }; gets: VynAiDeleted<string> }
  /**
   * Null means that there is no preset for this domain, and the settings have to come from
   * elsewhere.
   */
  vynAiImapPresets: { asks: { domain: string }; gets: { preset: VynAiImapPreset | null } }
  /**
   * A refusal is an answer, not a rejection. Rule it out before reading `connection`; catching
   * failures alone would miss it.
   */
  vynAiCreateImapConnection: {
    asks: VynAiEmailAccountInput
    gets: { connection: VynAiConnection } | VynAiConnectionRefusal
  }
  vynAiUpdateConnection: {
    asks: VynAiEmailAccountPatch & { id: string }
    gets: { connection: VynAiConnection } | VynAiConnectionRefusal
  }
  /**
   * A passed test may still bring null as `connection`. Judge the outcome by `verified`, and don't
   * take null for a failed test.
   */
  vynAiTestConnection: {
    asks: { id: string }
    gets: { verified: true; connection: VynAiConnection | null } | VynAiConnectionRefusal
  }
  voiceShortcutStatus: { asks: void; gets: VoiceShortcutStatus }
  voiceShortcutConfigure: { asks: VoiceShortcutPreferences; gets: VoiceShortcutStatus }
  /**
   * The event voiceShortcutRequested carries nothing, so the press is fetched here. Null means
   * that none is waiting.
   */
  voiceShortcutPending: { asks: void; gets: PendingVoiceShortcut | null }
  liveVoiceCapabilities: { asks: void; gets: VynAiLiveVoiceCatalog }
  /** Answers once the service listens. */
  liveVoiceStart: { asks: LiveVoiceStartInput; gets: LiveVoiceStarted }
  /** So much of the item was heard. */
  liveVoiceInterrupt: { asks: { sessionId: string; itemId: string; audioEndMs: number }; gets: void }
  /**
   * The other side's description isn't the answer to this request. It comes in liveVoiceEvent as
   * `avatar-answer` with the same `sessionId`, so listen before asking.
   */
  liveVoiceAvatarConnect: { asks: { sessionId: string; clientSdp: string }; gets: void }
  liveVoicePlaybackReady: { asks: { sessionId: string }; gets: void }
  /**
   * Names no item and no time heard, unlike liveVoiceInterrupt. It suits a reply of which no
   * position can be given.
   */
  liveVoiceInterruptResponse: { asks: { sessionId: string }; gets: void }
  liveVoiceDisableAvatar: { asks: { sessionId: string }; gets: void }
  liveVoiceAvatarReady: { asks: { sessionId: string }; gets: void }
  /**
   * Send just the figures that were measured. parseLiveVoiceMetrics turns 123.456 into 123.46, but
   * gives null for an empty set, or for a whole set with one unknown name or one negative figure
   * in it.
   */
  liveVoiceTelemetry: { asks: { sessionId: string; metrics: LiveVoiceMetrics }; gets: void }
  liveVoiceMeasureLatency: { asks: { sessionId: string }; gets: void }
  /**
   * The answer is empty. In liveVoiceEvent a conversation closes with `ended`, which also follows
   * each `error`, so tidying up can hang on that one event.
   */
  liveVoiceStop: { asks: { sessionId: string }; gets: void }
  voiceModels: { asks: void; gets: VoiceModelSnapshot }
  /** Of recognition and one voice, the default one unless named. Answers once they are installed. */
  voiceEnsureModels: { asks: { voice?: string }; gets: VoiceModelSnapshot }
  voiceListenStart: { asks: { sessionId: string }; gets: void }
  voiceListenReset: { asks: { sessionId: string }; gets: void }
  /** Gets all that was said in the session. */
  voiceListenStop: { asks: { sessionId: string }; gets: { text: string } }
  voiceSpeak: { asks: SpeakRequest; gets: SpokenAudio }
  /**
   * The answer is `unknown`, so nothing may be built on it beyond the request having been
   * answered.
   */
  voiceSpeakCancel: { asks: { utteranceId: string }; gets: unknown }
  voiceNotes: { asks: { chatId: number }; gets: VoiceNote[] }
  voiceNoteSave: { asks: VoiceNoteInput; gets: VoiceNote }
  /**
   * The format travels with the bytes, which don't tell their type by themselves. It is taken from
   * VoiceNote, so a format added there holds here too.
   */
  voiceNoteRead: { asks: VoiceNoteKey; gets: { format: VoiceNote['format']; bytes: Uint8Array } }
  computerControlStatus: { asks: void; gets: ComputerControlStatus }
  computerControlSetMode: { asks: { mode: ComputerControlMode }; gets: ComputerControlStatus }
  computerControlAddApp: { asks: { app: AllowedApp }; gets: ComputerControlStatus }
  /**
   * Removal goes by the name alone, though an app is added as a whole AllowedApp. Two apps of the
   * same name couldn't be told apart here.
   */
  computerControlRemoveApp: { asks: { name: string }; gets: ComputerControlStatus }
  /** Those that could be allowed. */
  computerControlRunningApps: { asks: void; gets: AllowedApp[] }
  computerControlSetCommand: { asks: { commandId: string; enabled: boolean }; gets: ComputerControlStatus }
  computerControlAudit: { asks: { limit?: number }; gets: AuditEntry[] }
  computerControlRevokeGrants: { asks: void; gets: ComputerControlStatus }
  computerControlRespondConsent: { asks: ConsentAnswer; gets: void }
  computerControlStop: { asks: void; gets: void }
  /**
   * `automation` is missing here but is among the panes of computerControlOpenSystemSettings, so
   * for that permission the screens can just open the settings.
   */
  computerControlRequestPermission: {
    asks: { permission: 'accessibility' | 'screen_recording' }
    gets: ComputerControlStatus
  }
  computerControlOpenSystemSettings: { asks: { pane: 'accessibility' | 'automation' | 'screen_recording' }; gets: void }
  /** Only in a development run that asks for it. */
  computerControlRunAction: {
    /**
     * `arguments` is typed loosely, so the compiler can't tell whether they fit the tool. A
     * failure comes back as a value beside the result and has to be told from it.
     */
    asks: { tool: string; arguments: Record<string, unknown> }
    gets: DesktopToolResult | DesktopToolFailure
  }
}

/**
 * These have no `gets`: the sender hears neither that a piece has arrived nor that it failed. Each
 * piece names its session or view, since no earlier message is tied to it.
 */
interface OneWayTypes {
  voiceListenAudio: { sessionId: string; sampleRate: number; samples: Float32Array | Uint8Array }
  /**
   * No sample rate is sent along, unlike in voiceListenAudio. The rate of a live session is in the
   * LiveVoiceStarted that opened it.
   */
  liveVoiceAudio: { sessionId: string; pcm: Uint8Array }
  approvalReviewAudio: { viewId: string; listenId: string; pcm: Uint8Array }
}

/**
 * An event has just one type, what it carries. With `void` it is a bare sign, and whoever needs
 * more has to ask, as with approvalInboxNavigate and the request approvalInboxNavigation.
 */
interface EventTypes {
  sessionUpdated: RendererSession
  sessionExpired: void
  appUpdateStateChanged: UpdateState
  appShortcut: ShortcutCommand
  realtimeStatus: RealtimeStatus
  realtimeEvent: OrvantaEvent
  realtimeVynAiStream: VynAiStreamEvent
  /** What was shown of unfinished replies must go: their rest may never come. */
  realtimeVynAiStreamReset: void
  realtimeVynAiEvent: VynAiRealtimeEvent
  realtimeVynAiControlPlaneEvent: OwnVynAiControlPlaneEvent
  realtimeVynAiConnectionEvent: OwnVynAiConnectionEvent
  realtimeVynAiReconcile: VynAiReconcileSnapshot
  appShowShortcuts: void
  approvalInboxNavigate: void
  approvalInboxChanged: ApprovalInboxStatus
  approvalReviewAutomaticReady: void
  approvalReviewEvent: ApprovalReviewEvent
  backgroundAiNavigate: void
  backgroundAiStatusChanged: BackgroundAiStatus
  vynAiDocumentNavigate: void
  voiceShortcutRequested: void
  voiceShortcutStatusChanged: VoiceShortcutStatus
  voiceModelProgress: VoiceModelSnapshot
  voiceTranscript: VoiceTranscript
  voiceListeningEnded: { sessionId: string }
  /**
   * Each variant has a `sessionId` beside its `type`. Compare it first: an event of an earlier
   * session could otherwise be taken for one of the present session.
   */
  liveVoiceEvent: LiveVoiceEvent
  computerControlStatusChanged: ComputerControlStatus
  /** Null once the question is closed. */
  computerControlConsentRequested: ConsentRequest | null
  computerControlActionUpdated: DesktopActionUpdate
}

/**
 * Asks<'filesDelete'> is { names: string[] }. A key in channels.ts without an entry above fails to
 * compile here, but an entry without a key goes unnoticed.
 */
export type Asks<K extends RequestKey> = RequestTypes[K]['asks']
/**
 * Gets<'savePdf'> is boolean, with no Promise around it. A union of keys gives a union of answers
 * and loses which belongs to which, so keep K to a single key.
 */
export type Gets<K extends RequestKey> = RequestTypes[K]['gets']
/**
 * Takes the entry itself, as one-way messages aren't split into `asks` and `gets`.
 */
export type Signal<K extends OneWayKey> = OneWayTypes[K]
/**
 * Payload<'sessionExpired'> is void, so a listener to it gets nothing to read.
 */
export type Payload<K extends EventKey> = EventTypes[K]
