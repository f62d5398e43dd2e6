/**
 * The core's start, in an order that matters:
 *
 * 1. The public configuration, which `main.ts` has settled by now.
 * 2. The data folder, before anything reads or writes in it; then crash reports and the log, for what fails from here.
 * 3. The single instance: a second start hands over its command line and ends.
 * 4. Every channel, before a window could ask.
 * 5. The settings and the remembered world, so that the page is told the person's settings and never the defaults.
 * 6. The window. Nothing on the way to it waits for a network.
 */
import { join } from "node:path";

import { applicationCalls } from "../../common/bridge/application.ts";
import { settingsCalls } from "../../common/bridge/settings.ts";
import { messageOf } from "../../common/unknown-values.ts";
import type { AppWindow, Desktop } from "../../runtime/index.ts";
import { type CoreServices, registerIpcHandlers } from "../bridge/register-channels.ts";
import { createBridgeRegistry, noOwnerService } from "../bridge/registry.ts";
import { createAchievementTriggers } from "../community/achievement-triggers.ts";
import { pushTo, pushToAll } from "../shell/push.ts";
import { installAssetProtocol } from "../entries/assets/asset-scheme.ts";
import { createSmallPictures } from "../entries/assets/small-pictures.ts";
import { createVectorTrial } from "../entries/assets/vector-trial.ts";
import { RESTORE_TOOLS } from "./recovery-switches-by-flag.ts";
import { configurePersonalDefaults } from "../schemas/personal-defaults.ts";
import { configureSystemTemplatesRoot } from "../formats/entry-types/system-templates.ts";
import { createDeviceBin } from "../world/bin/device-bin.ts";
import { createRecentFolders } from "../world/recent-folders.ts";
import { activeWorldRoot, onWorldChanged } from "../world/world-lease.ts";
import { createWorldLocations } from "../world/world-locations.ts";
import { worldWritesUnderWay } from "../disk/world-transaction.ts";
import { commitsUnderWay } from "../git/repository.ts";
import { reviveDeletedRootsOnOpen } from "../world/removal/world-removal.ts";
import { supplyingSavePlaces, supplyPath } from "../base/supplied-paths.ts";
import { startAppLog } from "../base/app-log.ts";
import type { PageMessage } from "../base/app-log.ts";
import { bootInfo } from "../shell/boot-info.ts";
import { boxColoursFor } from "../shell/box-colours.ts";
import { createFirstScreen } from "../shell/first-screen.ts";
import { createCloseGuard } from "../shell/close-guard.ts";
import { initCrashReporting } from "../shell/crash-reporting.ts";
import { PRODUCT_NAME, settleDataFolder } from "../base/data-folder.ts";
import {
  bringWindowForward,
  createDeepLinkDispatcher,
  deepLinkFromArgv,
  registerHalvekProtocol,
} from "../shell/links/deep-links.ts";
import { createInvitationLinks } from "../shell/links/deep-links-invitation.ts";
import { createOpenEntryLinks } from "../shell/links/deep-links-open-entry.ts";
import { testSwitch, testSwitchOn } from "../base/development-switches.ts";
import { fetchPublicDictionary } from "../shell/spelling/dictionary-server.ts";
import { createExternalLinks } from "../shell/links/external-links.ts";
import { createMainWindow } from "../shell/main-window.ts";
import { createPictureConverter } from "../shell/picture-conversion.ts";
import { installQuitSequence } from "../shell/quit.ts";
import { cleanupLegacyBrokerCredentials } from "../shell/retired-credential.ts";
import { createSettingsStore } from "../shell/settings.ts";
import { startSpellcheck } from "../shell/spelling/spellcheck.ts";
import type { Spellcheck } from "../shell/spelling/spellcheck.ts";
import { attachSpellcheckContextMenu } from "../shell/spelling/spellcheck-menu.ts";
import { createWordJudge } from "../shell/spelling/spellcheck-suggestions.ts";
import { configureIdentityMemory } from "../world/occupancy/identity-memory.ts";
import { logInitialScan, lookAheadAtWorld, readSettingsAtStart } from "./start-scan.ts";
import { createAppUpdates } from "../shell/updates/update-controller-start.ts";
import type { FeatureLife, FeatureServices, Provided } from "./feature.ts";
import { FEATURES } from "./features.ts";

export interface Core {
  /** What a page may know before it has asked anything. */
  readonly pageFacts: ReturnType<typeof bootInfo>;
  readonly boxColours: () => ReturnType<typeof boxColoursFor>;
  /** Asks about unsaved work first. Whoever calls it again while that question stands means it. */
  readonly endBySignal: () => void;
  /** Resolves once the window is asked for. A start that fails says so in a box and ends the application. */
  readonly start: () => Promise<void>;
}

/** What holds until the features have started. */
const BEFORE_FEATURES: Provided = {
  readLocalAccountId: async () => null,
  handleAuthLink: () => undefined,
  handleDiscordLink: () => false,
  serveCatalogueArt: () => ({ status: 404 }),
  decideOwner: noOwnerService,
  achievements: createAchievementTriggers(async () => undefined),
};

/** Once a process: which world is open, and the log, are the process's own. */
export function createCore(given: Desktop, { buildFolder }: { buildFolder?: string } = {}): Core {
  const desktop: Desktop = { ...given, dialogs: supplyingSavePlaces(given.dialogs) };
  const { application, windows, messages, dialogs, system, spelling } = desktop;
  const pageFacts = bootInfo(application);
  settleDataFolder(application);

  const { dataFolder, version, installed } = application;
  const crashReporting = initCrashReporting({ dataFolder, env: process.env, installed, version });
  const pageListeners: ((message: PageMessage) => void)[] = [crashReporting.hearWindow];
  const log = startAppLog({
    buildFolder,
    dataFolder,
    env: process.env,
    system: application,
    onPageMessage: (listener) => void pageListeners.push(listener),
  });

  onWorldChanged(() => void supplyPath(activeWorldRoot()));
  onWorldChanged(() => spelling.forgetNames());
  const settings = createSettingsStore({ dataFolder, activeWorldRoot });
  const recentFolders = createRecentFolders({ dataFolder });
  const worldLocations = createWorldLocations(dataFolder);
  const closeGuard = createCloseGuard({
    dialogs,
    disabled: testSwitchOn("DEVADIDOV_DISABLE_CLOSE_GUARD"),
  });
  const dryRunLinks = testSwitchOn("HALVEK_EXTERNAL_OPEN_DRY_RUN");
  const externalLinks = createExternalLinks({
    openAddress: (address) => system.openAddress(address),
    dryRun: dryRunLinks,
  });
  const openEntryLinks = createOpenEntryLinks();
  const invitationLinks = createInvitationLinks();

  const provided = { ...BEFORE_FEATURES };
  const bringForward = () => bringWindowForward(windows.all());
  const dispatchHalvekDeepLink = createDeepLinkDispatcher(
    {
      auth: (rawUrl) => provided.handleAuthLink(rawUrl),
      invite: invitationLinks.handleInviteDeepLink,
      open: openEntryLinks.handleOpenEntryDeepLink,
      discord: (rawUrl) => provided.handleDiscordLink(rawUrl),
    },
    bringForward,
  );

  const updates = createAppUpdates();
  const judge = createWordJudge();
  let spellcheck: Spellcheck | undefined;

  function openWindow(): AppWindow {
    const window = createMainWindow({
      desktop,
      settings: settings.current,
      closeGuard,
      onPageMessage: (message) => {
        for (const hear of pageListeners) hear(message);
      },
      dryRunLinks,
    });
    window.on("files-given", ({ paths }) => paths.forEach(supplyPath));
    const language = () => spellcheck?.suggestionLanguage();
    const chooseLanguage = (chosen: string) => pushTo(window, settingsCalls.onSpellLanguageChosen, chosen);
    attachSpellcheckContextMenu(window, {
      spelling,
      language,
      judge,
      chooseLanguage: application.platform === "darwin" ? undefined : chooseLanguage,
    });
    // The new page teaches them again.
    window.on("load-begun", () => spelling.forgetNames());
    window.on("load-begun", () => firstScreen.begins(activeWorldRoot()));
    // The close button works only while the page answers. When Tavro quits, no page is asked.
    window.on("close", () => void (application.isQuitting || firstScreen.cameToLife()));
    window.on("focus", () => updates.nudge("focus"));
    return window;
  }

  const firstScreen = createFirstScreen({ dataFolder, ask: (question) => dialogs.showMessage(question) });
  const quitSequence = installQuitSequence({ application, windows, closeGuard });
  quitSequence.holdFor(worldWritesUnderWay);
  // The first version of a large world takes longer. A new start waits ten seconds for this one to end.
  quitSequence.holdFor(commitsUnderWay, 8000);

  async function startSpelling(): Promise<void> {
    try {
      spellcheck = await startSpellcheck({
        spelling,
        platform: application.platform,
        locale: application.locale,
        dictionariesFolder: join(application.resourcesFolder, "dictionaries"),
        fetchMissing: fetchPublicDictionary,
        setting: "",
      });
    } catch (error) {
      console.warn("[devadidov] spelling did not start:", error);
    }
  }

  async function startUpdates(): Promise<void> {
    try {
      await updates.start({
        application,
        system,
        announceStatus: (status) => pushToAll(messages, applicationCalls.onAppUpdateStatus, status),
        announceReady: (ready) => pushToAll(messages, applicationCalls.onAppUpdateReady, { version: ready }),
        testReadyVersion: testSwitch("HALVEK_TEST_UPDATE_READY"),
      });
    } catch (error) {
      console.warn("[devadidov] self-update did not start:", error);
    }
  }

  /** From here on every channel has its handler. */
  function startFeatures(services: CoreServices): FeatureLife[] {
    const registry = createBridgeRegistry(messages, () => provided.decideOwner());
    const recordAchievementCandidate: FeatureServices["recordAchievementCandidate"] = (...action) =>
      provided.achievements.recordAchievementCandidate(...action);
    const convertPicture = createPictureConverter(windows);
    const features = FEATURES.map((startFeature) =>
      startFeature({ ...services, registry, bringForward, recordAchievementCandidate, convertPicture }),
    );
    for (const { provides } of features) Object.assign(provided, provides);
    registerIpcHandlers(registry, services, provided);
    // A listener each: a feature that fails to stop must not leave the others running.
    for (const feature of features.toReversed()) application.on("will-quit", () => feature.atQuit?.());
    return features;
  }

  async function start(): Promise<void> {
    if (!(await application.requestSingleInstanceLock())) return application.quit();
    await application.whenReady();
    await startSpelling();
    configureSystemTemplatesRoot(join(application.resourcesFolder, "system-templates"));
    const deviceBin = createDeviceBin(dataFolder);
    configurePersonalDefaults({ dataFolder, ...deviceBin });
    configureIdentityMemory(dataFolder);
    installAssetProtocol(desktop.assets, {
      activeWorldRoot,
      serveCatalogueArt: (request) => provided.serveCatalogueArt(request),
      tryVector: createVectorTrial(windows),
      smallPicture: createSmallPictures(windows),
    });
    reviveDeletedRootsOnOpen();
    const features = startFeatures({
      desktop,
      log,
      crashReporting,
      spellcheck: () => spellcheck,
      settings,
      recentFolders,
      worldLocations,
      deviceBin,
      updates,
      closeGuard,
      quitSequence,
      firstScreen,
      externalLinks,
      openEntryLinks,
      invitationLinks,
    });
    // Not before the features, which judge the links. Whoever started it again by then has waited.
    application.on("second-instance", ({ argv }) => {
      const link = deepLinkFromArgv(argv);
      if (link !== null) dispatchHalvekDeepLink(link);
      // Whoever starts the application again expects to see it.
      bringForward();
    });
    void cleanupLegacyBrokerCredentials(dataFolder);
    void startUpdates();

    const remembered = await readSettingsAtStart(settings);
    // A question about the world starts the browser, which then takes another language only through its settings.
    await spellcheck?.setLanguage(settings.current().accessibility.spellLanguage);
    await logInitialScan({
      remembered,
      recentFolders,
      firstScreen,
      argv: application.argv,
      restoreTools: RESTORE_TOOLS,
    });
    for (const feature of features) feature.beforeWindow?.();
    openWindow().on("browser-launched", () => {
      // It starts programs of the system, which the window need not wait for.
      void registerHalvekProtocol(application, system);
      void lookAheadAtWorld();
    });
    onWorldChanged(() => firstScreen.begins(activeWorldRoot()));
    for (const feature of features) feature.afterWindow?.();

    const link = deepLinkFromArgv(application.argv);
    if (link !== null) dispatchHalvekDeepLink(link);
  }

  /** Without a window nobody could end this process, and its lock would keep the application from ever starting again. */
  async function failToStart(error: unknown): Promise<void> {
    console.error("[halvek] Tavro could not start:", error);
    await dialogs
      .showMessage({
        kind: "error",
        title: PRODUCT_NAME,
        message: "Tavro could not start.",
        detail: `Nothing in your worlds has been changed. Start Tavro again; if this comes back, write to support with the line below.\n\n(${messageOf(error)})`,
        buttons: ["Close"],
      })
      .catch(() => undefined);
    await log.flushed();
    application.exit(1);
  }

  return {
    pageFacts,
    boxColours: () => boxColoursFor(settings.current()),
    endBySignal: () =>
      closeGuard.isAsking || application.isQuitting ? application.exit(1) : application.quit(),
    start: () => start().catch(failToStart),
  };
}
