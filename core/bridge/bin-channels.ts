/** The Bin as the page sees it: that of the open world and that of this computer together. */
import { join } from "node:path";

import type { TrashItem, TrashPurgeAnswer, TrashRestoreAnswer } from "../../common/bin.ts";
import { worldCalls } from "../../common/bridge/world.ts";
import { filledText, listOf, oneOf, nullIfAbsent, record } from "../../common/readers.ts";
import { isFilledText, messageOf } from "../../common/unknown-values.ts";
import type { Messages, SystemServices } from "../../runtime/index.ts";
import { persistCrossFamilyIntent } from "../entries/cross-family/cross-family-landing.ts";
import { readEntryFileBytes } from "../disk/world-file-access.ts";
import type { FolderMap } from "../formats/entry-file-format.ts";
import { buildSchemaFolderMaps } from "../schemas/schema-folder-maps.ts";
import type { SettingsStore } from "../shell/settings.ts";
import { coerceCustomThemes } from "../shell/themes.ts";
import { requireWorldRoot } from "./world-helpers.ts";
import type { DeviceBin } from "../world/bin/device-bin.ts";
import { restoreSourceRow } from "../studio/research/source-library.ts";
import { restoreDeviceItem, type ThemeStore } from "../world/bin/device-bin-return.ts";
import { keepCopies } from "../world/bin/kept-copies.ts";
import { listRemovedSecrets } from "../world/bin/removed-secrets.ts";
import { notifyTrashChanged, setTrashChangedListener } from "../world/bin/trash-announcements.ts";
import { newestFirst } from "../world/bin/world-bin-listing.ts";
import { shownCopies } from "../world/bin/shown-bin.ts";
import {
  emptyWorldTrash,
  listWorldTrash,
  type PersistIntent,
  purgeWorldTrashItem,
  purgeWorldTrashItems,
  restoreEntriesTogether,
  restoreWorldTrashItem,
} from "../world/bin/world-bin.ts";
import { activeWorldRoot, onWorldChanged } from "../world/world-lease.ts";
import { loadManifest } from "../world/world-manifest.ts";
import { textOrUndefined } from "./argument-checks.ts";
import { type BridgeRegistry } from "./registry.ts";
import { pushToAll } from "../shell/push.ts";

export interface BinChannelServices {
  deviceBin: DeviceBin;
  settings: Pick<SettingsStore, "current" | "persistCustomThemes">;
  desktop: {
    messages: Pick<Messages, "sendToAll">;
    application: { dataFolder: string };
    system: Pick<SystemServices, "showInFolder">;
  };
}

export function registerBinChannels(registry: BridgeRegistry, services: BinChannelServices): void {
  const { deviceBin, settings, desktop } = services;
  // Reads and writes go through the settings at the time of each call, so that a returning theme
  // joins the list as it is then and not as it was at registration.
  const themes: ThemeStore = {
    customThemes: () => settings.current().customThemes,
    persistCustomThemes: (next) => settings.persistCustomThemes(next),
  };
  setTrashChangedListener((scope) => pushToAll(desktop.messages, worldCalls.onTrashChanged, scope));
  // The list depends on which world is open, so a switch is announced to the windows as a change
  // of the Bin too.
  onWorldChanged(() => notifyTrashChanged("world-switch"));

  registry.handle(worldCalls.listTrash, async () => {
    const world = await openWorld();
    const threshold = settings.current().view.spoilerThreshold;
    const rows = world ? await listWorldTrash(world.root, world.folderToType, threshold) : [];
    const root = world?.root ?? null;
    // The open world and its identity go to shownCopies, which decides under the threshold how
    // kept copies are shown. Without a world both are empty, and the device's rows are still
    // listed.
    const from = { root, worldUid: root === null ? undefined : await worldUidOf(root) };
    const { dataFolder } = desktop.application;
    // Only rows of kind "entry" can give away what the reader may not see yet, so the others, such
    // as themes, pass unchanged.
    const ofDevice = await Promise.all(
      (await deviceBin.listDeviceTrash()).map(async (item) =>
        item.kind === "entry" ? shownCopies(dataFolder, from, item, threshold) : item,
      ),
    );
    return [...rows, ...ofDevice].sort(newestFirst);
  });

  registry.handle(worldCalls.listRemovedSecrets, async () => {
    const root = activeWorldRoot();
    return root === null ? [] : listRemovedSecrets(root);
  });

  // Serves both the single call and each row of the joint one. A scope other than "device" is
  // taken as the world's, which throws when no world is open.
  async function restore(itemId: unknown, scope: unknown, token: unknown): Promise<TrashRestoreAnswer> {
    if (!isFilledText(itemId)) return { ok: false, reason: "missing" };
    if (scope === "device") {
      const { dataFolder } = desktop.application;
      const answer = await restoreDeviceItem(deviceBin, itemId, themes, (row, restoreFiles) =>
        restoreSourceRow(dataFolder, row, restoreFiles),
      );
      // No screen leads to the copies that a sync kept.
      if (answer.ok && answer.item.kind === "entry")
        desktop.system.showInFolder(join(dataFolder, placeOfCopies(answer.item)));
      return answer;
    }
    const { root, folderToType, persist } = await binWorldAt(requireWorldRoot());
    return restoreWorldTrashItem(root, itemId, textOrUndefined(token), folderToType, persist);
  }
  registry.handle(worldCalls.restoreTrashItem, restore);

  registry.handle(worldCalls.restoreTrashItems, async (sent) => {
    const rows = readRows(sent);
    if (!rows) throw new Error("Nothing was restored: what to restore was not described.");
    const ofWorld = rows.filter(({ scope }) => scope === "world");
    // One row gains nothing from a joint return, so only two or more are tried together. With no
    // world open this stays null, and each world row is then refused by itself in the loop below.
    const world = ofWorld.length > 1 ? await openWorld() : null;
    const together = world
      ? await restoreEntriesTogether(world.root, ofWorld, world.folderToType, world.persist)
      : null;
    const answers: TrashRestoreAnswer[] = [];
    for (const { id, scope, token } of rows) {
      // A row that the joint return has no answer for is restored alone. The rows are taken one
      // after another, so a later one finds the disk as the earlier ones left it.
      const answer = together?.get(id) ?? restore(id, scope, token);
      // What came back before it is told all the same.
      answers.push(await Promise.resolve(answer).catch(refusedBy));
    }
    return answers;
  });

  registry.handle(worldCalls.purgeTrashItem, async (itemId, scope, token) => {
    if (!isFilledText(itemId)) return NOT_PURGED;
    if (scope === "device") return purgeOfDevice(itemId);
    const { root, folderToType, persist } = await binWorldAt(requireWorldRoot());
    return purgeWorldTrashItem(root, itemId, textOrUndefined(token), folderToType, persist);
  });
  // The device's Bin stages nothing, so an empty list is added to give both scopes the same shape
  // of answer.
  const purgeOfDevice = async (itemId: string): Promise<TrashPurgeAnswer> => ({
    ...(await deviceBin.purgeDeviceTrashItem(itemId)),
    staged: [],
  });

  registry.handle(worldCalls.purgeTrashItems, async (sent) => {
    const rows = readRows(sent);
    if (!rows) throw new Error("Nothing was deleted: what to delete was not described.");
    const ofWorld = rows.filter(({ scope }) => scope === "world");
    // Unlike the joint return, this takes even a single world row, and it throws when no world is
    // open. That happens before the loop, so in such a case no device row is deleted either.
    const world = ofWorld.length > 0 ? await binWorldAt(requireWorldRoot()) : null;
    const purged = world
      ? await purgeWorldTrashItems(world.root, ofWorld, world.folderToType, world.persist)
      : null;
    const answers: TrashPurgeAnswer[] = [];
    for (const { id, scope } of rows) {
      // A world row that the joint deletion says nothing about counts as not removed.
      const answer = scope === "device" ? purgeOfDevice(id) : (purged?.get(id) ?? NOT_PURGED);
      // What is gone before it is told all the same.
      answers.push(
        await Promise.resolve(answer).catch((error) => ({ ...NOT_PURGED, detail: messageOf(error) })),
      );
    }
    return answers;
  });

  registry.handle(worldCalls.emptyTrash, async () => {
    const world = await openWorld();
    // The world's Bin is emptied first, and if that throws, the device's stays as it is. Without a
    // world the zeros stand in for its counts.
    const emptied = world
      ? await emptyWorldTrash(world.root, world.folderToType, world.persist)
      : { removed: 0, staged: [], kept: 0 };
    const device = await deviceBin.emptyDeviceTrash();
    // Only the removed rows are added up: 3 from the world and 2 from the device give 5. What was
    // staged or kept concerns the world alone.
    return { ...emptied, removed: emptied.removed + device.removed };
  });

  registry.handle(worldCalls.trashCopies, async (sent, label) => {
    const root = requireWorldRoot();
    const paths = listOf(filledText)(sent);
    if (!paths || !isFilledText(label)) throw new Error("What to keep was not described.");
    const keeper = {
      dataFolder: desktop.application.dataFolder,
      deviceBin,
      worldUid: await worldUidOf(root),
    };
    // The files are read by way of this callback, bound to the root taken at the start, so a
    // switch of worlds meanwhile does not mix two worlds in one set of copies.
    await keepCopies(keeper, label, paths, (path) => readEntryFileBytes(root, path));
  });

  registry.handle(worldCalls.trashTheme, async (described) => {
    // The reader takes a list and leaves out what it cannot use, so an unusable theme shows up as
    // a missing first element.
    const [theme] = coerceCustomThemes([described]);
    if (!theme) return { ok: false };
    // A theme without a name is listed under its id. This puts the record into the Bin and leaves
    // the list of themes in the settings as it was.
    const { item } = await deviceBin.trashDeviceRecord("theme", theme.name || theme.id, { theme });
    return { ok: true, itemId: item.id };
  });
}

/** As the copies of its files are kept under. */
async function worldUidOf(root: string): Promise<string> {
  const manifest = await loadManifest(root);
  // Worlds without a valid manifest share the one name "no-identity", so that copies can be kept
  // for them as well.
  return manifest.state === "valid" ? manifest.manifest.world_uid : "no-identity";
}

/**
 * Shared by several answers. Where a detail is added, it is spread into a new object so that this
 * one stays as it is.
 */
const NOT_PURGED: TrashPurgeAnswer = { removed: false, staged: [] };

/**
 * Reads the rows that the page sends back from its list. The token may be absent, but a row needs
 * an id and one of the two scopes.
 */
const readRows = listOf(
  record({ id: filledText, scope: oneOf("world", "device"), token: nullIfAbsent(filledText) }),
);

function refusedBy(error: unknown): TrashRestoreAnswer {
  return { ok: false, reason: "refused", detail: messageOf(error) };
}

/** The one file, or the folder of that sync, `personal-sync-kept/<world uid>/<time>`. */
function placeOfCopies({ files }: TrashItem): string {
  // Two files, personal-sync-kept/u1/t1/characters/ash.md and
  // personal-sync-kept/u1/t1/places/ash.md, give the first three parts, personal-sync-kept/u1/t1.
  // A single file gives its own whole path, and none gives an empty text.
  const [first, ...others] = files.flatMap((file) => (file.role === "file" ? [file.path] : []));
  return others.length === 0 ? (first ?? "") : (first ?? "").split("/").slice(0, 3).join("/");
}

interface BinWorld {
  root: string;
  folderToType: FolderMap;
  persist: PersistIntent;
}

/**
 * For calls that make sense without a world. Those that need one pass requireWorldRoot to
 * binWorldAt, which throws instead of answering null.
 */
async function openWorld(): Promise<BinWorld | null> {
  const root = activeWorldRoot();
  return root === null ? null : binWorldAt(root);
}

/**
 * folderToType is read once for the whole call, while persist reads the types again each time it
 * runs.
 */
async function binWorldAt(root: string): Promise<BinWorld> {
  const { folderToType } = await buildSchemaFolderMaps(root);
  return {
    root,
    folderToType,
    // The types as they are at that moment: an earlier row may have brought one back.
    persist: async (intent) =>
      persistCrossFamilyIntent(root, intent, (await buildSchemaFolderMaps(root)).typeToFolder),
  };
}
