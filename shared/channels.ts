// Every message between the screens and the main process has its name here and nowhere else.
// Its types stand beside it in messages.ts.

/** Asked by the screens, answered once by the main process. */
export const requestChannels = {
  config: 'orvanta:config',

  sessionRestore: 'orvanta:session:restore',
  sessionLogin: 'orvanta:session:login',
  sessionTwoFactorVerify: 'orvanta:session:two-factor:verify',
  sessionTwoFactorResend: 'orvanta:session:two-factor:resend',
  sessionTwoFactorCancel: 'orvanta:session:two-factor:cancel',
  sessionOAuth: 'orvanta:session:oauth',
  sessionLogout: 'orvanta:session:logout',

  accountDeletionLoad: 'orvanta:account-deletion:load',
  accountDeletionReauthenticate: 'orvanta:account-deletion:reauthenticate',
  accountDeletionSubmit: 'orvanta:account-deletion:submit',

  qrCreate: 'orvanta:qr:create',
  qrStatus: 'orvanta:qr:status',
  qrFinalize: 'orvanta:qr:finalize',
  qrCancel: 'orvanta:qr:cancel',

  apiRequest: 'orvanta:api:request',

  dashboardCacheRead: 'orvanta:dashboard-cache:read',
  dashboardCacheWrite: 'orvanta:dashboard-cache:write',

  vynShifts: 'orvanta:vyn:shifts',

  realtimeConnect: 'orvanta:realtime:connect',
  realtimeDisconnect: 'orvanta:realtime:disconnect',

  windowMinimize: 'orvanta:window:minimize',
  windowMaximize: 'orvanta:window:maximize',
  windowClose: 'orvanta:window:close',

  appCheckForUpdates: 'orvanta:app:check-for-updates',
  appUpdateState: 'orvanta:app:update-state',
  appInstallUpdate: 'orvanta:app:install-update',
  appShowAbout: 'orvanta:app:about',

  saveFile: 'orvanta:file:save',

  selectProductMedia: 'orvanta:product:select-media',

  pdfOptions: 'orvanta:document:pdf-options',
  previewPdf: 'orvanta:document:preview-pdf',
  savePdf: 'orvanta:document:save-pdf',
  printDocument: 'orvanta:document:print',

  filesList: 'orvanta:files:list',
  filesSearch: 'orvanta:files:search',
  filesCreateFolder: 'orvanta:files:create-folder',
  filesSelectFiles: 'orvanta:files:select-files',
  filesSelectFolder: 'orvanta:files:select-folder',
  filesPlanUpload: 'orvanta:files:plan-upload',
  filesUploadPaths: 'orvanta:files:upload-paths',
  filesUnzip: 'orvanta:files:unzip',
  filesMove: 'orvanta:files:move',
  filesRename: 'orvanta:files:rename',
  filesDelete: 'orvanta:files:delete',
  filesDownload: 'orvanta:files:download',
  filesOpen: 'orvanta:files:open',

  communicationHistory: 'orvanta:communications:history',
  communicationAccounts: 'orvanta:communications:accounts',
  communicationAccountsWithStatus: 'orvanta:communications:accounts-with-status',
  draftDocumentEmail: 'orvanta:communications:draft-document-email',
  downloadOutboxAttachment: 'orvanta:communications:download-outbox-attachment',

  vynAiMemories: 'orvanta:vyn-ai:memories',
  vynAiMemoryPreferences: 'orvanta:vyn-ai:memory-preferences',
  vynAiMemorySavePreferences: 'orvanta:vyn-ai:memory-save-preferences',
  vynAiMemoryDelete: 'orvanta:vyn-ai:memory-delete',
  vynAiMemoryDeleteAll: 'orvanta:vyn-ai:memory-delete-all',
  vynAiProductDescriptionOptions: 'orvanta:vyn-ai:product-description-options',
  vynAiProductDescription: 'orvanta:vyn-ai:product-description',
  vynAiSettings: 'orvanta:vyn-ai:settings',
  vynAiSaveSettings: 'orvanta:vyn-ai:save-settings',
  vynAiChats: 'orvanta:vyn-ai:chats',
  vynAiUpdateChat: 'orvanta:vyn-ai:chats:update',
  vynAiDeleteChat: 'orvanta:vyn-ai:chats:delete',
  vynAiProjects: 'orvanta:vyn-ai:projects',
  vynAiCreateProject: 'orvanta:vyn-ai:projects:create',
  vynAiUpdateProject: 'orvanta:vyn-ai:projects:update',
  vynAiDeleteProject: 'orvanta:vyn-ai:projects:delete',
  vynAiProjectFiles: 'orvanta:vyn-ai:projects:files',
  vynAiAddProjectFile: 'orvanta:vyn-ai:projects:files:add',
  vynAiRemoveProjectFile: 'orvanta:vyn-ai:projects:files:remove',
  vynAiMessages: 'orvanta:vyn-ai:messages',
  vynAiEvents: 'orvanta:vyn-ai:events',
  vynAiSend: 'orvanta:vyn-ai:send',
  vynAiCancel: 'orvanta:vyn-ai:cancel',
  vynAiRetryMessage: 'orvanta:vyn-ai:messages:retry',
  vynAiRequestSpeech: 'orvanta:vyn-ai:messages:speech',
  vynAiJobs: 'orvanta:vyn-ai:jobs',
  vynAiCancelJob: 'orvanta:vyn-ai:jobs:cancel',
  vynAiSelectAttachment: 'orvanta:vyn-ai:attachment:select',
  vynAiDownloadAttachment: 'orvanta:vyn-ai:attachment:download',
  vynAiDocumentWork: 'orvanta:vyn-ai:document-work',
  vynAiDocumentFeedback: 'orvanta:vyn-ai:document-work:feedback',
  vynAiOpenWorkDocument: 'orvanta:vyn-ai:document-work:open',
  vynAiDocumentNavigation: 'orvanta:vyn-ai:document-work:navigation',
  vynAiCustomizations: 'orvanta:vyn-ai:customizations',
  vynAiCustomization: 'orvanta:vyn-ai:customization',
  vynAiCustomizationExecutions: 'orvanta:vyn-ai:customization:executions',
  vynAiCustomizationApprove: 'orvanta:vyn-ai:customization:approve',
  vynAiCustomizationReject: 'orvanta:vyn-ai:customization:reject',
  vynAiCustomizationApprovalReissue: 'orvanta:vyn-ai:customization:approval:reissue',
  vynAiCustomizationDeploy: 'orvanta:vyn-ai:customization:deploy',
  vynAiCustomizationRollback: 'orvanta:vyn-ai:customization:rollback',
  vynAiConnections: 'orvanta:vyn-ai:connections',
  vynAiStartConnection: 'orvanta:vyn-ai:connections:start',
  vynAiDeleteConnection: 'orvanta:vyn-ai:connections:delete',
  vynAiImapPresets: 'orvanta:vyn-ai:connections:imap:presets',
  vynAiCreateImapConnection: 'orvanta:vyn-ai:connections:imap:create',
  vynAiUpdateConnection: 'orvanta:vyn-ai:connections:update',
  vynAiTestConnection: 'orvanta:vyn-ai:connections:test',

  voiceModels: 'orvanta:voice:models',
  voiceEnsureModels: 'orvanta:voice:models:ensure',
  voiceListenStart: 'orvanta:voice:listen:start',
  voiceListenReset: 'orvanta:voice:listen:reset',
  voiceListenStop: 'orvanta:voice:listen:stop',
  voiceSpeak: 'orvanta:voice:speak',
  voiceSpeakCancel: 'orvanta:voice:speak:cancel',
  voiceNotes: 'orvanta:voice:notes',
  voiceNoteSave: 'orvanta:voice:notes:save',
  voiceNoteRead: 'orvanta:voice:notes:read',

  voiceShortcutStatus: 'orvanta:voice-shortcut:status',
  voiceShortcutConfigure: 'orvanta:voice-shortcut:configure',
  voiceShortcutPending: 'orvanta:voice-shortcut:pending',

  liveVoiceCapabilities: 'orvanta:live-voice:capabilities',
  liveVoiceStart: 'orvanta:live-voice:start',
  liveVoiceInterrupt: 'orvanta:live-voice:interrupt',
  liveVoiceAvatarConnect: 'orvanta:live-voice:avatar-connect',
  liveVoicePlaybackReady: 'orvanta:live-voice:playback-ready',
  liveVoiceInterruptResponse: 'orvanta:live-voice:interrupt-response',
  liveVoiceDisableAvatar: 'orvanta:live-voice:disable-avatar',
  liveVoiceAvatarReady: 'orvanta:live-voice:avatar-ready',
  liveVoiceTelemetry: 'orvanta:live-voice:telemetry',
  liveVoiceMeasureLatency: 'orvanta:live-voice:measure-latency',
  liveVoiceStop: 'orvanta:live-voice:stop',

  approvalInboxStatus: 'orvanta:approval-inbox:status',
  approvalInboxConfigure: 'orvanta:approval-inbox:configure',
  approvalInboxRefresh: 'orvanta:approval-inbox:refresh',
  approvalInboxOpenNative: 'orvanta:approval-inbox:open-native',
  approvalInboxNavigation: 'orvanta:approval-inbox:navigation',

  approvalReviewStart: 'orvanta:approval-review:start',
  approvalReviewManualStart: 'orvanta:approval-review:manual-start',
  approvalReviewManualPrepare: 'orvanta:approval-review:manual-prepare',
  approvalReviewManualConfirm: 'orvanta:approval-review:manual-confirm',
  approvalReviewAutomaticPending: 'orvanta:approval-review:automatic-pending',
  approvalReviewAutomaticStart: 'orvanta:approval-review:automatic-start',
  approvalReviewCurrent: 'orvanta:approval-review:current',
  approvalReviewDismiss: 'orvanta:approval-review:dismiss',
  approvalReviewDrained: 'orvanta:approval-review:drained',
  approvalReviewReconcile: 'orvanta:approval-review:reconcile',
  approvalReviewRecoveries: 'orvanta:approval-review:recoveries',
  approvalReviewRecover: 'orvanta:approval-review:recover',

  backgroundAiStatus: 'orvanta:background-ai:status',
  backgroundAiConfigure: 'orvanta:background-ai:configure',
  backgroundAiQuit: 'orvanta:background-ai:quit',
  backgroundAiNavigation: 'orvanta:background-ai:navigation',

  computerControlStatus: 'orvanta:computer-control:status',
  computerControlSetMode: 'orvanta:computer-control:mode',
  computerControlAddApp: 'orvanta:computer-control:apps:add',
  computerControlRemoveApp: 'orvanta:computer-control:apps:remove',
  computerControlRunningApps: 'orvanta:computer-control:apps:running',
  computerControlSetCommand: 'orvanta:computer-control:commands:set',
  computerControlAudit: 'orvanta:computer-control:audit',
  computerControlRevokeGrants: 'orvanta:computer-control:grants:revoke',
  computerControlRespondConsent: 'orvanta:computer-control:consent:respond',
  computerControlStop: 'orvanta:computer-control:stop',
  computerControlRequestPermission: 'orvanta:computer-control:permission:request',
  computerControlOpenSystemSettings: 'orvanta:computer-control:permission:open-settings',
  computerControlRunAction: 'orvanta:computer-control:dev:run',
} as const

/** Microphone audio from the screens; nothing comes back. */
export const oneWayChannels = {
  voiceListenAudio: 'orvanta:voice:listen:audio',

  liveVoiceAudio: 'orvanta:live-voice:audio',

  approvalReviewAudio: 'orvanta:approval-review:audio',
} as const

/** Told by the main process to the page of the main window. */
export const eventChannels = {
  sessionUpdated: 'orvanta:session:updated',
  sessionExpired: 'orvanta:session:expired',

  realtimeStatus: 'orvanta:realtime:status',
  realtimeEvent: 'orvanta:realtime:event',
  realtimeVynAiStream: 'orvanta:realtime:vyn-ai-stream',
  realtimeVynAiStreamReset: 'orvanta:realtime:vyn-ai-stream-reset',
  realtimeVynAiEvent: 'orvanta:realtime:vyn-ai-event',
  realtimeVynAiControlPlaneEvent: 'orvanta:realtime:vyn-ai-control-plane-event',
  realtimeVynAiConnectionEvent: 'orvanta:realtime:vyn-ai-connection-event',
  realtimeVynAiReconcile: 'orvanta:realtime:vyn-ai-reconcile',

  appUpdateStateChanged: 'orvanta:app:update-state-changed',
  appShortcut: 'orvanta:app:shortcut',

  appShowShortcuts: 'orvanta:help:shortcuts',

  vynAiDocumentNavigate: 'orvanta:vyn-ai:document-work:navigate',

  voiceModelProgress: 'orvanta:voice:models:progress',
  voiceTranscript: 'orvanta:voice:transcript',
  voiceListeningEnded: 'orvanta:voice:listening-ended',

  voiceShortcutRequested: 'orvanta:voice-shortcut:requested',
  voiceShortcutStatusChanged: 'orvanta:voice-shortcut:status-changed',

  liveVoiceEvent: 'orvanta:live-voice:event',

  approvalInboxNavigate: 'orvanta:approval-inbox:navigate',
  approvalInboxChanged: 'orvanta:approval-inbox:changed',

  approvalReviewAutomaticReady: 'orvanta:approval-review:automatic-ready',
  approvalReviewEvent: 'orvanta:approval-review:event',

  backgroundAiStatusChanged: 'orvanta:background-ai:status-changed',
  backgroundAiNavigate: 'orvanta:background-ai:navigate',

  computerControlStatusChanged: 'orvanta:computer-control:status-changed',
  computerControlConsentRequested: 'orvanta:computer-control:consent-requested',
  computerControlActionUpdated: 'orvanta:computer-control:action-updated',
} as const

export const channels = { ...requestChannels, ...oneWayChannels, ...eventChannels } as const

export type RequestKey = keyof typeof requestChannels
export type OneWayKey = keyof typeof oneWayChannels
export type EventKey = keyof typeof eventChannels
