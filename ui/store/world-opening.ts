/**
 * How a world comes on screen. Openings may overlap, as when a person changes their mind, and only the newest one
 * counts: each takes a higher generation, and every other stops at its next step without touching the state.
 */
import type { ParsedEntry } from "../../common/entries.ts";
import { inWords } from "../../common/display-words.ts";
import { UNREAD } from "../../common/persistence.ts";
import { messageOf } from "../../common/unknown-values.ts";
import type { WorldLease, WorldRecoveryOutcome } from "../../common/world.ts";
import { bridge, bridgeIfPresent } from "../bridge/devadidov.ts";
import { useNotificationStore } from "../services/notifications.ts";
import { useCalendarsStore } from "./calendars-store.ts";
import { entryAddress } from "./entry-address.ts";
import { entryIndexOf } from "./entry-index.ts";
import { useEnumListsStore } from "./enum-lists-store.ts";
import { useEventTypesStore } from "./event-types-store.ts";
import { useGitStore } from "./git-store.ts";
import { useIdentityReportStore, type IdentityReport } from "./identity-report.ts";
import { doInSteps } from "./in-steps.ts";
import { rowKey, toLoadedEntry, type LoadedEntry } from "./loaded-entry.ts";
import { lookForMissingFiles } from "./missing-files.ts";
import { useRelationshipEdgesStore } from "./relationship-edges-store.ts";
import { useRelationshipTypesStore } from "./relationship-types-store.ts";
import { useSchemasStore } from "./schemas-store.ts";
import { useVariablesStore } from "./variables-store.ts";
import { useWorldManifestStore } from "./world-identity-store.ts";
import { untilWhole, withWholeTexts } from "./whole-versions.ts";
import { WORLD_README } from "./world-readme.ts";
import { refreshWorldData } from "./world-data.ts";
import { currentReferenceData, deriveWorldState, prepareRows, worldStateOf } from "./world-report.ts";
import { resetWorldStores } from "./world-reset.ts";
import type { StoreAccess } from "./world-saves.ts";
import type { WorldState } from "./world-state.ts";

/** By then the first screen is drawn, with its pictures. */
const DRAWN_AFTER_MS = 3000;

export async function openWorld(...world: Parameters<typeof readWorld>): Promise<void> {
  const [{ get }] = world;
  const reading = readWorld(...world);
  const { loadGeneration } = get();
  await reading;
  // A window that stands still over what the world holds never comes to this, and the next start asks about the world.
  const tell = async () => {
    // A newer opening tells for itself.
    if (get().loadGeneration === loadGeneration) await bridgeIfPresent()?.cameToLife();
  };
  setTimeout(() => void tell().catch(() => undefined), DRAWN_AFTER_MS);
}

async function readWorld(
  { get, set }: StoreAccess,
  path: string,
  { activate = false }: { activate?: boolean } = {},
): Promise<void> {
  const began = performance.now();
  const generation = get().loadGeneration + 1;
  const isSuperseded = (): boolean => get().loadGeneration !== generation;
  const isOtherWorld = get().path !== path;
  set({
    status: "loading",
    path,
    loadGeneration: generation,
    firstEntries: [],
    obstacle: null,
    unreadableTypes: [],
    ...(isOtherWorld && { damagedSettings: [] }),
  });
  if (isOtherWorld) resetWorldStores();

  try {
    if (activate) {
      await bridge().setDoverodizFolder(path);
      if (isSuperseded()) return;
      // Until now the core answered for the world before, also to screens that had begun to read again.
      if (isOtherWorld) resetWorldStores();
    }

    const recovery = await bridge()
      .recoverInterruptedSaves(path)
      .catch((error: unknown) => {
        // The disk refused a step that finishes a save, and at the next opening it may refuse it again.
        const isDiskRefusal = /^E[A-Z]+: |\(E[A-Z]+\)\.$/.test(messageOf(error));
        if (isDiskRefusal && !isSuperseded()) set({ obstacle: "save" });
        throw error;
      });
    if (isSuperseded()) return;
    if (recovery.state !== "nothing-to-do" && recovery.state !== "recovered") {
      const obstacle = OBSTACLES[recovery.state] ?? null;
      set({ status: "error", errorMessage: recoveryProblem(recovery), obstacle });
      return;
    }

    const { lease, isLarge } = recovery;
    if (isOtherWorld && lease) {
      const patience = isLarge ? 0 : PATIENCE_MS - (performance.now() - began);
      setTimeout(() => void showFirstEntries({ get, set }, generation, lease), patience);
    }
    void useWorldManifestStore.getState().showWorld({ generation, path });
    const isResolved = await resolveIdentities(path, isSuperseded, () => get().path === path);
    if (!isResolved || isSuperseded()) return;

    // Read beside the entries, so that they are named by their types from the first moment.
    const schemasRead = useSchemasStore.getState().refresh();
    // The stores of another world are empty by now, those of this one may be behind its files.
    if (!isOtherWorld) void refreshWorldData();
    const snapshot = lease && (await bridge().loadWorldSnapshot(lease));
    // The core looks at another world by now, and the opening that made it do so is under way.
    if (!snapshot?.ok || isSuperseded()) return;
    const shown = isOtherWorld ? [] : get().entries;
    const rows = await withWholeTexts(rowsOf(snapshot.entries, shown), shown, { isShorterWhole: true });
    if (isSuperseded()) return;
    const opened = worldStateOf(rows);
    await schemasRead;

    await bridge()
      .ensureReadme(WORLD_README)
      .catch((error: unknown) => console.warn("[devadidov] ensureReadme failed:", error));
    if (isSuperseded()) return;

    void useGitStore.getState().load();
    set({ ...opened, status: "ready", path, errorMessage: undefined, firstEntries: [] });
    tellOfUnreadable(rows);
    tellOfClosedFolders(snapshot.closedFolders);
    void untilWhole({ get, set }).catch(() => undefined);
    void prepareFindings({ get, set });
    void lookForDamagedSettings({ get, set });
  } catch (error) {
    const unreadableTypes = await bridge()
      .schemasUnreadable(path)
      .catch(() => []);
    if (isSuperseded()) return;
    const errorMessage =
      unreadableTypes.length > 0 ? unreadableTypesProblem(unreadableTypes, error) : messageOf(error);
    set({ status: "error", errorMessage, unreadableTypes });
  }
}

/** A save that lands while the world is read may be newer than what was read, so it is read once more. */
const MOST_READINGS = 5;

/**
 * What other programs have changed in the open world. Unlike an opening it keeps nobody from writing and saving, and
 * where it fails, all stays as it is shown: a save over such a change is refused.
 */
export async function takeInChanges(store: StoreAccess): Promise<void> {
  try {
    await readChanges(store);
  } catch (error) {
    console.warn("[devadidov] what other programs changed was not read:", error);
  }
}

async function readChanges({ get, set }: StoreAccess): Promise<void> {
  const { path, status, loadGeneration } = get();
  const isSuperseded = (): boolean => get().loadGeneration !== loadGeneration;
  if (path === null || status !== "ready") return;
  const recovery = await bridge().recoverInterruptedSaves(path);
  const lease = "lease" in recovery && recovery.lease;
  if (!lease || isSuperseded()) return;
  if (!(await resolveIdentities(path, isSuperseded, () => get().path === path))) return;
  const referencesRead = refreshWorldData();
  void lookForDamagedSettings({ get, set });
  for (let readings = 0; readings < MOST_READINGS; readings++) {
    const { entries } = get();
    const snapshot = await bridge().loadWorldSnapshot(lease);
    if (!snapshot.ok) return;
    const read = await withWholeTexts(rowsOf(snapshot.entries, entries), entries);
    if (isSuperseded()) return;
    if (get().entries !== entries) continue;
    const { closedFolders } = snapshot;
    const rows = [...read, ...rowsIn(closedFolders, entries)];
    if (rows.length !== entries.length || rows.some((row, index) => row !== entries[index]))
      set(deriveWorldState(rows));
    tellOfUnreadable(rows);
    tellOfClosedFolders(closedFolders);
    break;
  }
  await referencesRead;
  void lookForMissingFiles(get().entries);
  await untilWhole({ get, set });
}

/** Most worlds are there sooner. */
const PATIENCE_MS = 700;

async function showFirstEntries(
  { get, set }: StoreAccess,
  generation: number,
  lease: WorldLease,
): Promise<void> {
  const isLoading = () => get().loadGeneration === generation && get().status === "loading";
  if (!isLoading()) return;
  try {
    const [read] = await Promise.all([
      bridge().loadFirstEntries(lease),
      useSchemasStore.getState().refresh(),
    ]);
    if (read.ok && isLoading()) set({ firstEntries: read.entries.map(toLoadedEntry) });
  } catch (error) {
    console.warn("[devadidov] the first entries could not be read:", error);
  }
}

/** Answers false when a newer opening took over. A check that fails does not keep the world closed. */
async function resolveIdentities(
  path: string,
  isSuperseded: () => boolean,
  isSameWorld: () => boolean,
): Promise<boolean> {
  try {
    const report = (await bridge().identityResolveOnLoad(path)) as IdentityReport;
    const { setReport, tellFixes } = useIdentityReportStore.getState();
    if (isSuperseded()) {
      // The newer opening finds those files mended, so it has nothing to tell about them.
      if (isSameWorld()) tellFixes(report);
      return false;
    }
    setReport(report);
  } catch (error) {
    console.warn("[devadidov] duplicate identity check failed:", error);
  }
  return true;
}

/**
 * Files that are as they were keep their rows, and with them all that was worked out from them. So does a file that another
 * program holds at the moment: an open editor would take over an empty text.
 */
function rowsOf(parsed: readonly ParsedEntry[], shown: readonly LoadedEntry[]): LoadedEntry[] {
  if (shown.length === 0) return parsed.map(toLoadedEntry);
  const { byKey } = entryIndexOf(shown);
  return parsed.map((entry) => {
    const read = toLoadedEntry(entry);
    const row = byKey.get(rowKey(read));
    if (row?.relativePath !== read.relativePath) return read;
    const isUnchanged = row.byteHash === read.byteHash && !row.identity;
    return isUnchanged || read.byteHash === UNREAD ? row : read;
  });
}

/** What was shown of a folder stays when the disk no longer gives it out: an open editor would lose its entry. */
function rowsIn(folders: readonly string[] = [], shown: readonly LoadedEntry[]): LoadedEntry[] {
  return shown.filter(({ relativePath }) => folders.includes(relativePath.split("/")[0]!));
}

/**
 * The cards do not wait for what the rules check entries against: the calendar, the pick lists and so on. Once that is
 * read, the findings are made with it, in idle moments, so that an entry's page tells the same before and after a save.
 */
async function prepareFindings({ get, set }: StoreAccess): Promise<void> {
  const { loadGeneration } = get();
  const stores = [
    useEnumListsStore,
    useEventTypesStore,
    useCalendarsStore,
    useRelationshipTypesStore,
    useRelationshipEdgesStore,
    useVariablesStore,
  ];
  await Promise.all([...stores.map((store) => store.getState().load()), lookForMissingFiles(get().entries)]);
  const isOpen = (): boolean => get().loadGeneration === loadGeneration;
  while (isOpen()) {
    const { entries } = get();
    const isWanted = (): boolean => isOpen() && get().entries === entries;
    await idleMoment();
    const references = currentReferenceData();
    await doInSteps(prepareRows(entries, references), isWanted);
    await idleMoment();
    // After a save it goes on with the rows that are left.
    if (!isWanted()) continue;
    const { report } = worldStateOf(entries, references);
    // Any look into it has what entries say only together worked out.
    report.warningsByEntryId.get("");
    return set({ report });
  }
}

/** Nobody would find them among a thousand cards. Their names stay out of it, for the reader may not want to see them. */
function tellOfUnreadable(rows: readonly LoadedEntry[]): void {
  const [first, ...others] = rows.filter(({ parseErrors }) => parseErrors.length > 0);
  if (!first) return;
  const [what, where] =
    others.length === 0
      ? ["One entry", "Its page says"]
      : [`${others.length + 1} entries`, "The page of the first one says"];
  useNotificationStore.getState().push({
    kind: "problem",
    message: `${what} of this world cannot be read. Nothing in the files is lost. ${where} what to do.`,
    to: entryAddress(first.entry.id, first.type),
    dedupeKey: `unreadable ${first.relativePath} ${others.length}`,
  });
}

function tellOfClosedFolders(folders: readonly string[] = []): void {
  if (folders.length === 0) return;
  const [theFolder, them, their] =
    folders.length === 1 ? ["the folder", "it", "its"] : ["the folders", "them", "their"];
  useNotificationStore.getState().push({
    kind: "problem",
    message: `Tavro cannot read ${theFolder} ${inWords(folders)} of this world, so ${their} entries are missing here. Nothing in ${them} is lost. Allow Tavro to read ${them}, then open the world again.`,
    dedupeKey: `closed ${folders.join("/")}`,
  });
}

export async function lookForDamagedSettings({ get, set }: StoreAccess): Promise<void> {
  const { loadGeneration } = get();
  try {
    const damagedSettings = await bridge().settingsFilesDamaged();
    if (get().loadGeneration === loadGeneration) set({ damagedSettings });
  } catch (error) {
    console.warn("[devadidov] the settings files could not be checked:", error);
  }
}

function idleMoment(): Promise<unknown> {
  return new Promise((resolve) =>
    typeof requestIdleCallback === "function"
      ? requestIdleCallback(resolve, { timeout: 2000 })
      : setTimeout(resolve),
  );
}

function unreadableTypesProblem(files: readonly string[], error: unknown): string {
  const [theyAre, wroteThem] = files.length === 1 ? ["It is", "it"] : ["They are", "them"];
  return `Tavro cannot read how this world describes its entries, in ${files.join(", ")}. ${theyAre} damaged, or a newer version of Tavro wrote ${wroteThem}. Your entries are safe, and nothing was changed. (${messageOf(error)})`;
}

/** What a person can go on without. */
const OBSTACLES: Partial<Record<WorldRecoveryOutcome["state"], WorldState["obstacle"]>> = {
  blocked: "save",
  "recovery-required": "history",
};

type RecoveryProblem = Exclude<WorldRecoveryOutcome, { state: "nothing-to-do" | "recovered" }>;

function recoveryProblem({ state, detail }: RecoveryProblem): string {
  switch (state) {
    case "cleanup-pending":
      return `Your entries are safe and hold exactly what the last save intended. Tavro could not remove its own note about that save, so it will not accept new changes to this world yet. Reloading will try again. (${detail})`;
    case "wrong-world":
      return "Tavro is now looking at a different world than this load was for.";
    case "incompatible-world":
    case "recovery-required":
      return detail;
    case "blocked":
    case "unknown":
      return `Tavro found a save that was interrupted before it finished, and cannot safely complete it: ${detail} Nothing has been changed. This world will not accept new edits until that is resolved.`;
  }
}
