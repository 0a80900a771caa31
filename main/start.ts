/*
 * Brings the application up and arranges its end. The session store, sign-in, the request registry
 * and the main window are built before the platform is ready, along with the listeners for links,
 * further starts and closed windows. These objects then go as one bundle to the second function,
 * which creates the features, lets the window appear and initialises what may wait until then.
 * Callbacks tie the two halves together, since some objects are used by code written above the
 * line that creates them. A failure that escapes the second function is logged and shown through
 * the platform.
 */
import { join } from 'node:path'
import type { Platform } from '../platform/index.ts'
import { errorText, withoutSystemWords } from '../shared/failures.ts'
import { settings } from '../shared/settings.ts'
import type { ShortcutCommand } from '../shared/shortcuts.ts'
import { createApprovalRuntime } from './approvals/index.ts'
import { createVynAiService, registerAssistant } from './assistant/index.ts'
import {
  type BackgroundAiRuntime,
  createBackgroundAiRuntime,
  createDocumentWorkNotifications,
} from './background/index.ts'
import { registerCommunications } from './communications/index.ts'
import { createComputerControl, registerComputerControlIpc } from './computer-control/index.ts'
import { RENDERER_SCHEME, registerRendererProtocol, withPolicy } from './core/bundle.ts'
import { type Clock, systemClock } from './core/clock.ts'
import { type ConfigReader, createConfigReader } from './core/config.ts'
import { StateFile } from './core/files.ts'
import { createHttp, type Http } from './core/http.ts'
import { backgroundLaunch, deepLinkOf, LINK_SCHEME } from './core/launch.ts'
import type { Log } from './core/log.ts'
import { MainWindow } from './core/main-window.ts'
import { createApplicationMenuTemplate } from './core/menu.ts'
import { Presses } from './core/presses.ts'
import { noInput, RequestRegistry, sendEvent } from './core/requests.ts'
import { DocumentOutputs, registerDocumentOutput } from './document-output/index.ts'
import { FilesService, GivenPaths, registerFilesIpc } from './files/index.ts'
import { ApiClient, DashboardCache, registerChosenFiles } from './gateway/index.ts'
import { registerVynAiMemoryIpc } from './memories/index.ts'
import { RealtimeService } from './realtime/index.ts'
import { registerAccountDeletion, registerIpc } from './session/index.ts'
import { AuthService, SecureStore } from './sign-in/index.ts'
import { UpdateService } from './updates/index.ts'
import {
  AudioSessionArbiter,
  createVoiceShortcutRuntime,
  openVoiceSocket,
  PageMicrophone,
  registerLiveVoiceIpc,
  registerVoiceIpc,
  startSpeechProcess,
  unpackInThread,
  VoiceEngine,
  VoiceModelStore,
  VoiceNoteStore,
} from './voice/index.ts'

/** A credential that a server has replaced and that isn't stored yet costs the user the sign-in. */
const LONGEST_CREDENTIAL_CHANGE_MS = 15_000

/** What the application takes from outside beside the platform. */
export interface Surroundings {
  log: Log
  clock?: Clock
  http?: Http
}

interface Application {
  platform: Platform
  log: Log
  clock: Clock
  http: Http
  config: ConfigReader
  auth: AuthService
  requests: RequestRegistry
  mainWindow: MainWindow
  givenPaths: GivenPaths
  audio: AudioSessionArbiter
  /** Where the compiled code lies: the folders "main", "renderer" and "bridge". */
  codeFolder: string
  handleDeepLink(argv: readonly string[]): void
  /**
   * The listener for closed windows is set up before this runtime exists and learns of it here.
   */
  setBackgroundAi(runtime: BackgroundAiRuntime): void
}

/** The whole life of one start. Resolves when starting up has ended: well, badly, or because another instance runs. */
export const runApplication = async (
  platform: Platform,
  { log, clock = systemClock, http = createHttp(platform.network.fetch) }: Surroundings,
): Promise<void> => {
  const { facts, life, opener } = platform
  const config = createConfigReader(facts)
  const codeFolder = join(facts.applicationRoot, 'dist')
  let backgroundAi: BackgroundAiRuntime | null = null

  const store = new SecureStore({
    file: new StateFile(join(facts.userData, 'orvanta-session.json')),
    vault: platform.vault,
    clock,
    log,
  })
  const auth = new AuthService({ store, config, http, clock, log, facts, opener })
  // The arrow names mainWindow, which is declared further down. It may run only after that
  // declaration: calling it earlier throws a ReferenceError.
  const requests: RequestRegistry = new RequestRegistry(() => mainWindow.live(), new Presses(clock))
  const audio = new AudioSessionArbiter()
  const microphone = new PageMicrophone({
    audio,
    clock,
    // Asks the registry for a noted press; the voice shortcut has one noted for it through
    // presses.allow in startApplication.
    isPressed: () => requests.presses.take('microphone', 'recently'),
    close: () => mainWindow.live()?.closeMicrophone(),
  })
  const givenPaths = new GivenPaths()
  const mainWindow = new MainWindow({
    facts,
    windows: platform.windows,
    opener,
    clock,
    log,
    bridgeScript: join(codeFolder, 'bridge', 'bridge.js'),
    icon: join(facts.applicationRoot, 'build', 'icon.png'),
    mayListen: () => microphone.mayOpen(),
    connect(window) {
      requests.attach(window)
      window.on('filesGiven', givenPaths.add)
    },
    fail: reason => life.fail(reason),
  })
  const handleDeepLink = (argv: readonly string[]): void => {
    // Of several links in one start the first counts: given a third and a fourth, the start test
    // sees the third arrive.
    const link = deepLinkOf(argv)
    if (link !== undefined) auth.receiveDeepLink(link)
  }

  platform.screens.registerScheme(RENDERER_SCHEME)
  life.onAllWindowsClosed(() => {
    // Until the runtime is set, optional chaining makes its part undefined, so the system and the
    // returning window decide alone. On linux with nothing kept alive this quits; on macos it
    // doesn't.
    if (facts.os === 'macos' || backgroundAi?.keepsProcessAlive() || mainWindow.returning) return
    life.quit()
  })
  try {
    // Asked before startApplication runs, so a second copy leaves without registering links or
    // opening a window.
    if (!(await life.claimSingleInstance())) {
      life.quit()
      return
    }
    // Set before the wait below, so a start during it is noticed. Calling show this early is fine:
    // the window still waits for mainWindow.allow in startApplication.
    life.onSecondInstance(argv => {
      handleDeepLink(argv)
      if (!backgroundLaunch(argv)) mainWindow.show()
    })
    life.onOpenUrl(url => auth.receiveDeepLink(url))
    await life.ready()
    await startApplication({
      platform,
      log,
      clock,
      http,
      config,
      auth,
      requests,
      mainWindow,
      givenPaths,
      audio,
      codeFolder,
      handleDeepLink,
      setBackgroundAi: runtime => {
        backgroundAi = runtime
      },
    })
  } catch (failure) {
    const error = errorText(failure)
    log('error', 'Application startup failed', { error })
    const plain = withoutSystemWords(failure)
    // The same object back means that nothing was replaced, and the message begins "Orvanta could
    // not start." Otherwise it also names the data folder.
    const folder = plain === failure ? '' : ` with its folder ${facts.userData}`
    // Nothing is thrown on, so the promise resolves after a failed start as well.
    life.fail(`Orvanta could not start${folder}. ${errorText(plain)}`)
  }
}

/**
 * Builds every service in the order in which they need each other. All requests have their handler before the window
 * exists, and what must end in order is registered for the end as soon as it exists.
 */
const startApplication = async (application: Application): Promise<void> => {
  const { platform, log, clock, http, config, auth, requests, mainWindow, audio, codeFolder } = application
  const { dialogs, facts, life, opener, screens } = platform
  // Both are passed around without their object, so they have to stay bound to it.
  const liveWindow = mainWindow.live
  const showMainWindow = mainWindow.show

  if (facts.os === 'windows') life.setApplicationId(settings.windowsApplicationId)
  // The system's register of links can be slow, and nothing below depends on it.
  life.registerLinks(LINK_SCHEME).catch(failure => {
    // Nobody awaits this promise; without the handler a failure would be an unhandled rejection.
    log('warn', 'Orvanta links could not be registered with the system', { error: errorText(failure) })
  })
  life.setAbout({
    name: 'Orvanta',
    version: facts.version,
    owner: `© ${new Date(clock.now()).getFullYear()} ${settings.makerName}`,
  })
  screens.rewriteHeaders(withPolicy)
  registerRendererProtocol(screens, join(codeFolder, 'renderer'), log)

  const api = new ApiClient({ http, clock, log, vynApiUrl: () => config().vynApiUrl })
  const dashboardCache = new DashboardCache({
    file: new StateFile(join(facts.userData, 'orvanta-dashboard-cache.json')),
    vault: platform.vault,
    clock,
    log,
  })
  // The address is read once here, while api and vynAi get a function they can ask again.
  const realtime = new RealtimeService(liveWindow, config().vynApiUrl, { http, clock, log, network: platform.network })
  const updates = new UpdateService(liveWindow, config().releaseChannel, {
    client: platform.updates,
    facts,
    clock,
    log,
  })
  // Runs on the request to quit, ahead of the ends registered with onQuit. The start test sees
  // stop twice in one quit, so it has to bear being repeated.
  life.onQuitRequest(() => updates.stop())
  const vynAi = createVynAiService({ http, clock, log, vynApiUrl: () => config().vynApiUrl })
  const { access, broker, business, proofs } = registerIpc(requests, {
    auth,
    api,
    realtime,
    vynAi,
    dashboardCache,
    liveWindow,
    config,
    clock,
    log,
  })
  // The user has quit and sees no window, however long the rest takes.
  life.onQuit(() => liveWindow()?.close())
  // This end alone passes a time limit: a token exchange may be under way, and its result has to
  // be stored before the process goes.
  life.onQuit(() => broker.close(), LONGEST_CREDENTIAL_CHANGE_MS)
  life.onQuit(platform.power.on('resume', () => broker.afterSleep()))
  registerAccountDeletion(requests, broker, { auth, config, http, clock })

  const outputs = new DocumentOutputs(broker)
  registerDocumentOutput(requests, { broker, outputs, api, windows: platform.windows, dialogs, liveWindow })
  registerCommunications(requests, { access, broker, business, outputs, api, dialogs, liveWindow })
  registerChosenFiles(requests, { currentSession: () => broker.active, dialogs, liveWindow })
  registerFilesIpc(requests, {
    broker,
    files: new FilesService(api),
    dialogs,
    opener,
    liveWindow,
    given: application.givenPaths,
    temporary: facts.temporary,
  })
  registerAssistant({ requests, broker, proofs, vynAi, realtime, dialogs, opener, liveWindow, clock, log })
  registerVynAiMemoryIpc(requests, { access, liveWindow })

  const voiceShortcut = createVoiceShortcutRuntime(requests, {
    access,
    audio,
    getWindow: liveWindow,
    showWindow: showMainWindow,
    facts,
    power: platform.power,
    shortcuts: platform.shortcuts,
    file: new StateFile(join(facts.userData, 'voice-shortcut.json')),
    clock,
  })
  life.onQuit(() => {
    voiceShortcut.dispose()
    audio.cancel()
  })
  // Awaited, so the window can't open until this has settled; a failure is logged and start-up
  // goes on.
  await voiceShortcut.service
    .initialize()
    .catch(failure => log('warn', 'The voice shortcut stays off until the next start', { error: errorText(failure) }))
  const { assertAudioAllowed } = voiceShortcut
  // An inner call that throws leaves the microphone without its press.
  const consumeShortcut: typeof voiceShortcut.consumeShortcut = (...press) => {
    voiceShortcut.consumeShortcut(...press)
    // It opens the microphone as a press in the window does, and answers nothing that the window asks.
    requests.presses.allow('microphone')
  }

  updates.registerIpc(requests)

  const engine = new VoiceEngine({
    spawn: () => startSpeechProcess(join(codeFolder, 'main', 'speech-process.js'), log),
    clock,
    log,
  })
  const stopLocalVoice = registerVoiceIpc(requests, {
    engine,
    models: new VoiceModelStore({
      root: join(facts.userData, 'models'),
      baseUrl: settings.voiceModels,
      fetch: platform.network.fetch,
      extract: unpackInThread(join(codeFolder, 'main', 'model-unpacker.js')),
      // Ties the store to the engine: replaced models make the engine renew, which is why it is
      // created first.
      onReplaced: () => engine.renew(),
      log,
    }),
    notes: new VoiceNoteStore(join(facts.userData, 'voice')),
    getWindow: liveWindow,
    audio,
    assertAudioAllowed,
    storeBuild: facts.storeBuild,
    log,
  })
  // Requests are stopped before the engine is disposed of; the other way round, one could still
  // reach an engine that is gone.
  life.onQuit(async () => {
    stopLocalVoice()
    await engine.dispose()
  })
  life.onQuit(
    registerLiveVoiceIpc(requests, {
      access,
      getWindow: liveWindow,
      audio,
      assertAudioAllowed,
      consumeShortcut,
      storeBuild: facts.storeBuild,
      trustedOrigin: () => config().vynApiUrl,
      openSocket: openVoiceSocket({ network: platform.network, clock }),
      clock,
    }),
  )

  const approvals = createApprovalRuntime(requests, {
    access,
    // A site may refuse the approvals alone: the renewal tells, and ends the session that is over.
    sessionRefused: () => broker.scheduleRenewal(0),
    audio,
    realtime,
    getWindow: liveWindow,
    showWindow: showMainWindow,
    facts,
    power: platform.power,
    notifications: platform.notifications,
    opener,
    vault: platform.vault,
    network: platform.network,
    config,
    http,
    clock,
    log,
  })
  life.onQuit(() => approvals.dispose())
  const documentNotifications = createDocumentWorkNotifications(requests, {
    access,
    realtime,
    getWindow: liveWindow,
    showWindow: showMainWindow,
    facts,
    file: new StateFile(join(facts.userData, 'document-notifications.json')),
    notifications: platform.notifications,
    opener,
    clock,
    log,
  })
  life.onQuit(() => documentNotifications.dispose())

  // Stays a function that does nothing in a store build, so the background runtime can call it
  // without asking.
  let stopOtherAutomation = async (): Promise<void> => {}
  if (!facts.storeBuild) {
    const control = createComputerControl({
      platform,
      getWindow: liveWindow,
      access,
      realtime,
      helperScript: join(codeFolder, 'main', 'computer-control-helper.js'),
      clock,
      log,
    })
    registerComputerControlIpc(requests, control)
    life.onQuit(() => control.dispose())
    stopOtherAutomation = async () => {
      const { service } = control
      // All of them are done, whatever becomes of one: a setting that can't be stored holds all the same.
      await Promise.allSettled([service.stop(), service.setMode('off'), service.revokeGrants()])
    }
  }

  requests.handle('appShowAbout', noInput, () => life.showAbout())
  // Without a window the command is spent on opening one and isn't sent: in the start test, a
  // click on the first File item opens the window and the next click sends "new".
  const toScreens = (send: () => void): void => {
    if (liveWindow()) send()
    else showMainWindow()
  }
  platform.menu.install(
    createApplicationMenuTemplate(facts, {
      checkOrInstallUpdate: () => void updates.checkOrInstall(),
      showMainWindow,
      sendShortcut: (command: ShortcutCommand) => toScreens(() => sendEvent(liveWindow, 'appShortcut', command)),
      showShortcuts: () => toScreens(() => sendEvent(liveWindow, 'appShowShortcuts')),
      showAbout: () => life.showAbout(),
      openUrl: mainWindow.openOutside,
    }),
  )

  // Created last because it takes the notifications, the shortcut, the approvals and the
  // automation stop made above.
  const backgroundAi = createBackgroundAiRuntime(requests, {
    access,
    realtime,
    getWindow: liveWindow,
    showWindow: showMainWindow,
    stopOtherAutomation,
    documentNotifications,
    voiceShortcut: voiceShortcut.service,
    approvalAlerts: {
      // Asked anew at the call: copying the value here would freeze the state of start-up.
      keepsProcessAlive: () => approvals.inbox.keepsProcessAlive,
      // Whatever the inbox passes along is ignored; the listener gets the status read at that
      // moment.
      onStatus: listener => approvals.inbox.onStatus(() => listener(approvals.inbox.status())),
      activate: details => approvals.activate(details),
    },
    facts,
    file: new StateFile(join(facts.userData, 'background-ai.json')),
    life,
    notifications: platform.notifications,
    tray: platform.tray,
    clock,
    log,
  })
  // From here on, closing the last window can leave the application running for background work.
  application.setBackgroundAi(backgroundAi)
  life.onQuit(() => backgroundAi.dispose())
  // Registered after the features that use realtime, so that they end first; the start test sees
  // the features end in the order of their creation.
  life.onQuit(() => realtime.disconnect())
  life.onQuit(platform.power.on('resume', () => realtime.reconnect()))

  // Requests to show the window that came during start-up are answered here, with one window
  // however many there were.
  mainWindow.allow(backgroundAi.shouldShowWindow())

  // A rejection of this or of the approvals ends the start in the catch of runApplication; of
  // these three, only the document notifications may fail.
  await backgroundAi.initialize()
  await approvals.initialize()
  try {
    await documentNotifications.initialize()
  } catch {
    log('warn', 'Document notifications are unavailable; requests remain available in chat')
  }

  // A reloaded page starts without the update state, so it is repeated on each load, not just the
  // first.
  liveWindow()?.on('loaded', () => updates.resend())
  updates.start()
  // The link of this very start is handed over last, once the services exist.
  application.handleDeepLink(facts.arguments)
  life.onActivate(showMainWindow)
}
