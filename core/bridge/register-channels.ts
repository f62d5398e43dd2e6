/** Attaches the handlers of the shell and of worlds, once, before there is a window. Features register their own. */
import { entryCalls } from "../../common/bridge/entries.ts";
import type { Desktop } from "../../runtime/index.ts";
import { applyPreset, planPresetApply } from "../schemas/preset-apply.ts";
import { createPresetLibrary } from "../schemas/preset-library.ts";
import type { AppLog } from "../base/app-log.ts";
import { setSaveNoticeListener } from "../base/save-notices.ts";
import type { AchievementTriggers } from "../community/achievement-triggers.ts";
import type { CrashReporting } from "../shell/crash-reporting.ts";
import { testSwitchOn } from "../base/development-switches.ts";
import { pushToAll } from "../shell/push.ts";
import type { SettingsStore } from "../shell/settings.ts";
import type { AppUpdates } from "../shell/updates/update-controller-start.ts";
import type { Spellcheck } from "../shell/spelling/spellcheck.ts";
import { worldDeleteProtectedPaths } from "./world-helpers.ts";
import type { DeviceBin } from "../world/bin/device-bin.ts";
import type { RecentFolders } from "../world/recent-folders.ts";
import { createTreeLayouts } from "../world/tree-layouts.ts";
import type { WorldLocations } from "../world/world-locations.ts";
import { eulaTextPath, registerAgreementChannels } from "./agreement.ts";
import { registerAssetChannels } from "./asset-channels.ts";
import { registerBinChannels } from "./bin-channels.ts";
import { registerCalendarChannels } from "./calendar-channels.ts";
import { registerCrashReportingChannels } from "./crash-channels.ts";
import { registerCrossFamilyChannels } from "./cross-family-channels.ts";
import { registerEntryChannels } from "./entry-channels.ts";
import { registerGameSystemSwitchChannels } from "./game-system-channels.ts";
import { registerGitChannels } from "./git-channels.ts";
import { registerIdentityChannels } from "./identity-channels.ts";
import { registerOneFileChannels } from "./one-file-channels.ts";
import { registerPresetChannels } from "./preset-channels.ts";
import type { BridgeRegistry } from "./registry.ts";
import { registerRelationshipChannels } from "./relationship-channels.ts";
import { registerReviewChannels } from "./review-channels.ts";
import { registerSchemaChannels } from "./schema-channels.ts";
import {
  registerAppLogChannels,
  registerDevFlagsChannel,
  registerSettingsChannels,
} from "./settings-channels.ts";
import { registerSettingsFilesChannels } from "./settings-files-channels.ts";
import { registerLinkChannels, registerShellChannels } from "./shell-channels.ts";
import type { LinkChannelServices, ShellChannelServices } from "./shell-channels.ts";
import { registerSpellcheckIpc } from "./spelling-channels.ts";
import { registerTreeLayoutChannels } from "./tree-layout-channels.ts";
import { registerAppUpdateChannels } from "./update-channels.ts";
import { registerWorldChannels, type WorldChannelServices } from "./world-channels.ts";
import { registerWorldRemovalChannels } from "./world-removal-channels.ts";

/** What the core keeps for as long as it runs. */
export interface CoreServices extends ShellChannelServices, LinkChannelServices {
  /**
   * Taken apart in `registerIpcHandlers` into the application, the dialogs, the messages and the
   * system, so that a group of handlers can be given just the part it needs.
   */
  desktop: Desktop;
  updates: AppUpdates;
  log: AppLog;
  crashReporting: CrashReporting;
  /** Absent until the checker has started, and for good when it could not. */
  spellcheck: () => Spellcheck | undefined;
  /**
   * The settings channels and the removal of worlds get this same store, so both act on one state.
   */
  settings: SettingsStore;
  /**
   * Shared by the settings, world and world removal channels. A second instance for one of them
   * could disagree with the others about the list.
   */
  recentFolders: RecentFolders;
  worldLocations: WorldLocations;
  deviceBin: DeviceBin;
}

/** What these handlers are told by features. */
export interface FromFeatures extends Pick<WorldChannelServices, "trackedRecovery" | "activationResume"> {
  /**
   * A function and not a value, so that the account can be asked for when a removal needs it, and
   * is not fixed when the handlers are attached.
   */
  readLocalAccountId: () => Promise<string | null>;
  achievements: AchievementTriggers;
}

/**
 * Hands every group of handlers its services and awaits nothing. What is passed as a value is
 * fixed from here on; what may change later, such as the spellchecker, the time or the protected
 * paths, is passed as a function that is asked at the moment of use.
 */
export function registerIpcHandlers(
  registry: BridgeRegistry,
  services: CoreServices,
  fromFeatures: FromFeatures,
): void {
  const { desktop, log, spellcheck, settings, recentFolders, worldLocations, deviceBin } = services;
  const { application, dialogs, messages, system } = desktop;
  const { achievements } = fromFeatures;

  registerAppUpdateChannels(registry, services);
  // The path of the text, the data folder and the test switch are read once, here, so turning the
  // switch later has no effect on these handlers. The clock and the quitting are functions, and
  // act when they are called.
  registerAgreementChannels(registry, {
    textPath: eulaTextPath(application),
    dataFolder: application.dataFolder,
    gateDisabled: testSwitchOn("HALVEK_DISABLE_EULA_GATE"),
    now: () => new Date(),
    // Wrapped, here and in the similar places below, so that the method is called on its own
    // object and keeps its `this`.
    quit: () => application.quit(),
  });
  // The function itself is passed, not its result: the checker may start after this line has run,
  // and a result taken now would stay undefined.
  registerSpellcheckIpc(registry, spellcheck);
  registerShellChannels(registry, services);
  registerCrashReportingChannels(registry, services.crashReporting);
  registerAppLogChannels(registry, {
    log,
    system: application,
    showInFolder: (path) => system.showInFolder(path),
  });
  registerSettingsChannels(registry, {
    settings,
    dialogs,
    addRecentFolder: (folder) => recentFolders.addRecentFolder(folder),
    // Without a checker the optional call gives undefined, and the answer becomes true, so a
    // missing checker does not count as a refused language. An answer of false from the checker
    // passes through, because `??` replaces nothing but null and undefined.
    setSpellLanguage: async (language) => spellcheck()?.setLanguage(language) ?? true,
    // `void` discards the result, so the settings handlers neither wait for the achievement nor
    // get an answer from it.
    recordAchievementCandidate: (event, theme) => void achievements.recordAchievementCandidate(event, theme),
  });
  registerGitChannels(registry);
  registerEntryChannels(registry, achievements);
  // This goes the other way from the handlers around it: a notice that arises in the core is
  // pushed out through `messages`, without a page having asked.
  setSaveNoticeListener((message) => pushToAll(messages, entryCalls.onSaveNotice, message));
  registerCrossFamilyChannels(registry, application);
  registerLinkChannels(registry, services);
  registerDevFlagsChannel(registry);
  // One library for both the schema channels and the preset channels below. The spread copies own
  // properties alone, so the functions of `deviceBin` must not sit on a class prototype, and a
  // `dataFolder` among them would replace the one before it.
  const presets = createPresetLibrary({ dataFolder: application.dataFolder, ...deviceBin });
  registerSchemaChannels(registry, {
    // Worked out anew at each call, so that the answer is not the one from startup.
    protectedPaths: () => worldDeleteProtectedPaths(application),
    recordAchievementCandidate: achievements.recordAchievementCandidate,
    presets: {
      getPreset: presets.getPreset,
      // Binds the shared library as the first argument. The schema channels give the root and the
      // id, and need not know where presets are kept.
      planPresetApply: (root, id) => planPresetApply(presets, root, id),
      // The choices and the token are passed on untouched; whatever is checked about them is
      // checked in `applyPreset`.
      applyPreset: (root, id, choices, token) => applyPreset(presets, root, id, choices, token),
    },
  });
  registerPresetChannels(registry, { library: presets, dialogs });
  registerGameSystemSwitchChannels(registry);
  registerCalendarChannels(registry);
  registerRelationshipChannels(registry, achievements);
  registerOneFileChannels(registry);
  registerSettingsFilesChannels(registry);
  registerReviewChannels(registry);
  // The achievement functions are spread beside `system` and `dialogs`, and being last they would
  // win over an equal name.
  registerAssetChannels(registry, { system, dialogs, ...achievements });
  // The locations and recent folders come after the spread, so the core's own instances win if
  // features should ever bring fields of these names.
  registerWorldChannels(registry, { ...fromFeatures, locations: worldLocations, recentFolders });
  registerIdentityChannels(registry, { locations: worldLocations });
  // Of `system` it receives just these two functions, while the settings and recent folders are
  // the same objects that the other channels use.
  registerWorldRemovalChannels(registry, {
    computer: application,
    settings,
    recentFolders,
    moveToTrash: (path) => system.moveToTrash(path),
    showInFolder: (path) => system.showInFolder(path),
    readLocalAccountId: fromFeatures.readLocalAccountId,
  });

  registerBinChannels(registry, services);
  // Made from the application's data folder and no world root, so one object serves whichever
  // world is open.
  registerTreeLayoutChannels(registry, createTreeLayouts(application.dataFolder));
}
