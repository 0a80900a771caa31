/*
 * Builds the object through which the page makes requests of the main process and hears its
 * events, and has the shell expose it to the page. A few small makers turn a channel key into a
 * function, so the object itself is little more than a table of keys. Requests run through
 * `invoke`, which reduces a failure to a sentence and a kind; one-way signals and subscriptions go
 * straight to the shell. What a store build or an operating system changes is settled once, when
 * the object is made.
 */
import type { PageShell } from '../platform/page.ts'
import { channels, type EventKey, type OneWayKey, type RequestKey } from '../shared/channels.ts'
import { supportsVoiceConversations } from '../shared/config.ts'
import { failureKind, failureOf } from '../shared/failures.ts'
import type { Asks, Gets, Payload, Signal } from '../shared/messages.ts'
import { businessMessage } from './failure-sentence.ts'

/**
 * The arguments of a request as a tuple: the value may be left out only where its type admits
 * undefined. This holds for the compiler alone; at run time a caller can still pass anything.
 */
type Input<T> = undefined extends T ? [value?: T] : [value: T]
/**
 * Listeners of an event without payload take no parameter, so that a screen cannot come to rely on
 * a value that is not sent.
 */
type Listener<K extends EventKey> = Payload<K> extends void ? () => void : (payload: Payload<K>) => void

/** The only road from the screens to the main process. It checks nothing and keeps nothing. */
const createBridge = (shell: PageShell) => {
  // All requests pass through here. The value is a rest parameter so that "no value" stays
  // distinct from undefined: without one, the shell is called with the channel alone. The type of
  // the answer is asserted, not checked, so it is only as true as the agreed message types.
  const invoke = async <K extends RequestKey>(key: K, ...value: [] | [unknown]): Promise<Gets<K>> => {
    try {
      // The `await` has to stay inside the `try`. If the promise were returned directly, a
      // rejection would pass by the `catch` and reach the page as it came.
      return (await shell.request(channels[key], ...value)) as Gets<K>
    } catch (failure) {
      // A new error is made instead of passing on the caught one, so its class, stack and extra
      // properties stay behind. "Error: SessionExpiredError: Sign in." arrives as "Sign in."; the
      // kind is carried over separately, because the page could not read it from the sentence.
      throw failureOf(businessMessage(failure), failureKind(failure))
    }
  }
  // Makes a request that carries a value. It counts the arguments rather than testing the value,
  // so `search()` sends nothing while `search(null)` sends null. Anything after the first argument
  // is dropped.
  const ask =
    <K extends RequestKey>(key: K) =>
    (...value: Input<Asks<K>>): Promise<Gets<K>> =>
      value.length === 0 ? invoke(key) : invoke(key, value[0])
  /** Whatever the caller passes, no value is sent. */
  const get =
    <K extends RequestKey>(key: K) =>
    (): Promise<Gets<K>> =>
      invoke(key)
  // Makes a request whose value is a record of optional settings. Undefined and null both become
  // `{}`, so the receiver gets a record even if the caller had none to give; `{ archived: true }`
  // goes through unchanged.
  const askOrEmpty =
    <K extends RequestKey>(key: K) =>
    (value?: Asks<K> | null): Promise<Gets<K>> =>
      invoke(key, value ?? {})
  // Makes a one-way message, used for the chunks of audio. There is no promise to wait for, and
  // nothing tells the caller whether the message arrived. Since it does not go through `invoke`,
  // an error thrown by the shell would reach the caller unchanged.
  const send =
    <K extends OneWayKey>(key: K) =>
    (value: Signal<K>): void =>
      shell.signal(channels[key], value)
  // Makes a subscription and returns the function that ends it, which the caller has to keep and
  // call. The listener is wrapped in a new function each time, so adding the same one twice gives
  // two subscriptions that end separately. The payload is spread: an event without one calls the
  // listener with no arguments.
  const on =
    <K extends EventKey>(key: K) =>
    (listener: Listener<K>): (() => void) =>
      shell.listen(channels[key], (...payload) => (listener as (...payload: unknown[]) => void)(...payload))

  // Worked out once, from a fact that the shell knows at the start. The screens read this same
  // value, so what they offer agrees with the groups that exist.
  const voiceConversationsAvailable = supportsVoiceConversations(shell.storeBuild)
  // Gives the group, or undefined where voice conversations are not available. The key stays in
  // the object either way, so a screen has to test the value: `'liveVoice' in orvanta` is true
  // even in a store build. The group is built before this is called, which does no harm, as making
  // its functions sends nothing.
  const withVoice = <T>(group: T): T | undefined => (voiceConversationsAvailable ? group : undefined)

  // Kept apart from the object below because a store build must lack the whole group, key
  // included. A member added here is therefore left out there without further work.
  const computerControl = {
    status: get('computerControlStatus'),
    setMode: ask('computerControlSetMode'),
    addApp: ask('computerControlAddApp'),
    removeApp: ask('computerControlRemoveApp'),
    runningApps: get('computerControlRunningApps'),
    setCommand: ask('computerControlSetCommand'),
    audit: askOrEmpty('computerControlAudit'),
    revokeGrants: get('computerControlRevokeGrants'),
    respondConsent: ask('computerControlRespondConsent'),
    stop: get('computerControlStop'),
    requestPermission: ask('computerControlRequestPermission'),
    openSystemSettings: ask('computerControlOpenSystemSettings'),
    runAction: ask('computerControlRunAction'),
    onStatus: on('computerControlStatusChanged'),
    onConsentRequested: on('computerControlConsentRequested'),
    onActionUpdated: on('computerControlActionUpdated'),
  }
  // The annotation makes the key optional in the type of the bridge, so the compiler has screens
  // check for it. Spreading the empty object adds no key, unlike `withVoice`, which leaves one
  // that holds undefined.
  const optional: { computerControl?: typeof computerControl } = shell.storeBuild ? {} : { computerControl }

  // Left are the names that the screens use, right the keys of the channels; a key of the wrong
  // sort, such as an event given to `ask`, does not compile. Choose the maker by what the request
  // takes: `get` silently drops a value, so a request that gains an input has to move to `ask`.
  // `approvalManual` and `approvalReview` share several channels, among them those for the current
  // review, its dismissal and its events, so a change to one of these touches both, and listeners
  // in both groups hear the same events.
  return {
    voiceConversationsAvailable,
    approvalInbox: {
      status: get('approvalInboxStatus'),
      configure: ask('approvalInboxConfigure'),
      refresh: get('approvalInboxRefresh'),
      openNative: ask('approvalInboxOpenNative'),
      takeNavigation: get('approvalInboxNavigation'),
      onNavigate: on('approvalInboxNavigate'),
      onStatus: on('approvalInboxChanged'),
    },
    approvalManual: {
      start: ask('approvalReviewManualStart'),
      prepare: ask('approvalReviewManualPrepare'),
      confirm: ask('approvalReviewManualConfirm'),
      current: get('approvalReviewCurrent'),
      dismiss: ask('approvalReviewDismiss'),
      reconcile: ask('approvalReviewReconcile'),
      recoveries: get('approvalReviewRecoveries'),
      recover: ask('approvalReviewRecover'),
      onEvent: on('approvalReviewEvent'),
    },
    approvalReview: withVoice({
      start: ask('approvalReviewStart'),
      pendingAutomatic: get('approvalReviewAutomaticPending'),
      startAutomatic: ask('approvalReviewAutomaticStart'),
      onAutomatic: on('approvalReviewAutomaticReady'),
      current: get('approvalReviewCurrent'),
      dismiss: ask('approvalReviewDismiss'),
      sendAudio: send('approvalReviewAudio'),
      playbackDrained: ask('approvalReviewDrained'),
      reconcile: ask('approvalReviewReconcile'),
      recoveries: get('approvalReviewRecoveries'),
      recover: ask('approvalReviewRecover'),
      onEvent: on('approvalReviewEvent'),
    }),
    voiceShortcut: withVoice({
      status: get('voiceShortcutStatus'),
      configure: ask('voiceShortcutConfigure'),
      pending: get('voiceShortcutPending'),
      onRequested: on('voiceShortcutRequested'),
      onStatus: on('voiceShortcutStatusChanged'),
    }),
    liveVoice: withVoice({
      capabilities: get('liveVoiceCapabilities'),
      start: ask('liveVoiceStart'),
      sendAudio: send('liveVoiceAudio'),
      interrupt: ask('liveVoiceInterrupt'),
      connectAvatar: ask('liveVoiceAvatarConnect'),
      playbackReady: ask('liveVoicePlaybackReady'),
      interruptResponse: ask('liveVoiceInterruptResponse'),
      disableAvatar: ask('liveVoiceDisableAvatar'),
      avatarReady: ask('liveVoiceAvatarReady'),
      telemetry: ask('liveVoiceTelemetry'),
      measureLatency: ask('liveVoiceMeasureLatency'),
      stop: ask('liveVoiceStop'),
      onEvent: on('liveVoiceEvent'),
    }),
    isDarwin: shell.os === 'macos',
    ...optional,
    voice: {
      models: get('voiceModels'),
      ensureModels: ask('voiceEnsureModels'),
      onModelProgress: on('voiceModelProgress'),
      startListening: ask('voiceListenStart'),
      sendAudio: send('voiceListenAudio'),
      resetListening: ask('voiceListenReset'),
      stopListening: ask('voiceListenStop'),
      onTranscript: on('voiceTranscript'),
      onListeningEnded: on('voiceListeningEnded'),
      speak: ask('voiceSpeak'),
      cancelSpeech: ask('voiceSpeakCancel'),
      notes: ask('voiceNotes'),
      saveNote: ask('voiceNoteSave'),
      readNote: ask('voiceNoteRead'),
    },
    backgroundAi: {
      status: get('backgroundAiStatus'),
      configure: ask('backgroundAiConfigure'),
      quit: get('backgroundAiQuit'),
      takeNavigation: get('backgroundAiNavigation'),
      onStatus: on('backgroundAiStatusChanged'),
      onNavigate: on('backgroundAiNavigate'),
    },
    config: get('config'),
    session: {
      restore: get('sessionRestore'),
      login: ask('sessionLogin'),
      verifyTwoFactor: ask('sessionTwoFactorVerify'),
      resendTwoFactor: ask('sessionTwoFactorResend'),
      cancelTwoFactor: ask('sessionTwoFactorCancel'),
      beginOAuth: ask('sessionOAuth'),
      logout: get('sessionLogout'),
      onUpdated: on('sessionUpdated'),
      onExpired: on('sessionExpired'),
    },
    accountDeletion: {
      load: get('accountDeletionLoad'),
      reauthenticate: ask('accountDeletionReauthenticate'),
      submit: ask('accountDeletionSubmit'),
    },
    qr: {
      create: ask('qrCreate'),
      status: ask('qrStatus'),
      finalize: ask('qrFinalize'),
      cancel: ask('qrCancel'),
    },
    api: ask('apiRequest'),
    dashboardCache: {
      read: ask('dashboardCacheRead'),
      write: ask('dashboardCacheWrite'),
    },
    vyn: { shifts: get('vynShifts') },
    files: {
      list: ask('filesList'),
      search: ask('filesSearch'),
      createFolder: ask('filesCreateFolder'),
      selectFiles: get('filesSelectFiles'),
      selectFolder: get('filesSelectFolder'),
      planUpload: ask('filesPlanUpload'),
      /** Where the dropped files lie on disk; those that lie nowhere are left out. Call it while the drop is handled. */
      dropPaths: async (files: ArrayLike<File>): Promise<string[]> => {
        // Covers errors thrown at once as well as a rejected promise, so the handler of a drop
        // needs no error path of its own.
        try {
          // `Array.from` copies the list before the first wait, while the browser still holds the
          // dropped files. Paths `/a`, an empty one and `/b` give two entries, so the result can
          // be shorter than the input and must not be matched to the files by position.
          return (await shell.pathsOf(Array.from(files))).filter(path => path !== '')
        } catch {
          // Unlike the requests, a failure here is not reported: the caller gets the same empty
          // list as for files that lie nowhere on disk.
          return []
        }
      },
      uploadPaths: ask('filesUploadPaths'),
      unzip: ask('filesUnzip'),
      move: ask('filesMove'),
      rename: ask('filesRename'),
      delete: ask('filesDelete'),
      download: ask('filesDownload'),
      open: ask('filesOpen'),
    },
    realtime: {
      connect: get('realtimeConnect'),
      disconnect: get('realtimeDisconnect'),
      onStatus: on('realtimeStatus'),
      onEvent: on('realtimeEvent'),
      onVynAiStream: on('realtimeVynAiStream'),
      onVynAiStreamReset: on('realtimeVynAiStreamReset'),
      onVynAiEvent: on('realtimeVynAiEvent'),
      onVynAiControlPlaneEvent: on('realtimeVynAiControlPlaneEvent'),
      onVynAiConnectionEvent: on('realtimeVynAiConnectionEvent'),
      onVynAiReconcile: on('realtimeVynAiReconcile'),
    },
    communications: {
      history: ask('communicationHistory'),
      accounts: get('communicationAccounts'),
      accountsWithStatus: get('communicationAccountsWithStatus'),
      draftDocumentEmail: ask('draftDocumentEmail'),
      downloadAttachment: ask('downloadOutboxAttachment'),
    },
    documents: {
      pdfOptions: ask('pdfOptions'),
      previewPdf: ask('previewPdf'),
      savePdf: ask('savePdf'),
      print: ask('printDocument'),
    },
    vynAi: {
      memory: {
        list: askOrEmpty('vynAiMemories'),
        preferences: get('vynAiMemoryPreferences'),
        savePreferences: ask('vynAiMemorySavePreferences'),
        delete: ask('vynAiMemoryDelete'),
        deleteAll: ask('vynAiMemoryDeleteAll'),
      },
      productDescriptionOptions: get('vynAiProductDescriptionOptions'),
      suggestProductDescription: ask('vynAiProductDescription'),
      settings: get('vynAiSettings'),
      saveSettings: ask('vynAiSaveSettings'),
      chats: askOrEmpty('vynAiChats'),
      updateChat: ask('vynAiUpdateChat'),
      deleteChat: ask('vynAiDeleteChat'),
      projects: get('vynAiProjects'),
      createProject: ask('vynAiCreateProject'),
      updateProject: ask('vynAiUpdateProject'),
      deleteProject: ask('vynAiDeleteProject'),
      projectFiles: ask('vynAiProjectFiles'),
      addProjectFile: ask('vynAiAddProjectFile'),
      removeProjectFile: ask('vynAiRemoveProjectFile'),
      messages: ask('vynAiMessages'),
      events: ask('vynAiEvents'),
      send: ask('vynAiSend'),
      documentWork: ask('vynAiDocumentWork'),
      documentFeedback: ask('vynAiDocumentFeedback'),
      openWorkDocument: ask('vynAiOpenWorkDocument'),
      takeDocumentNavigation: get('vynAiDocumentNavigation'),
      onDocumentNavigate: on('vynAiDocumentNavigate'),
      cancel: ask('vynAiCancel'),
      retryMessage: ask('vynAiRetryMessage'),
      requestSpeech: ask('vynAiRequestSpeech'),
      jobs: askOrEmpty('vynAiJobs'),
      cancelJob: ask('vynAiCancelJob'),
      selectAttachment: get('vynAiSelectAttachment'),
      downloadAttachment: ask('vynAiDownloadAttachment'),
      customizations: ask('vynAiCustomizations'),
      customization: ask('vynAiCustomization'),
      customizationExecutions: ask('vynAiCustomizationExecutions'),
      approveCustomization: ask('vynAiCustomizationApprove'),
      rejectCustomization: ask('vynAiCustomizationReject'),
      reissueCustomizationApproval: ask('vynAiCustomizationApprovalReissue'),
      deployCustomization: ask('vynAiCustomizationDeploy'),
      rollbackCustomization: ask('vynAiCustomizationRollback'),
      connections: get('vynAiConnections'),
      startConnection: ask('vynAiStartConnection'),
      deleteConnection: ask('vynAiDeleteConnection'),
      imapPresets: ask('vynAiImapPresets'),
      createImapConnection: ask('vynAiCreateImapConnection'),
      updateConnection: ask('vynAiUpdateConnection'),
      testConnection: ask('vynAiTestConnection'),
    },
    app: {
      minimize: get('windowMinimize'),
      maximize: get('windowMaximize'),
      close: get('windowClose'),
      canCheckForUpdates: !shell.storeBuild,
      checkForUpdates: get('appCheckForUpdates'),
      updateState: get('appUpdateState'),
      installUpdate: get('appInstallUpdate'),
      onUpdateState: on('appUpdateStateChanged'),
      onShortcut: on('appShortcut'),
      onShowShortcuts: on('appShowShortcuts'),
      showAbout: get('appShowAbout'),
      saveFile: ask('saveFile'),
      selectProductMedia: get('selectProductMedia'),
    },
  }
}

/** What the screens find as `window.orvanta`. */
export type OrvantaBridge = ReturnType<typeof createBridge>

/** Called by the platform in the main window, before the page's own scripts run. */
export const start = (shell: PageShell): void => shell.expose('orvanta', createBridge(shell))
