/**
 * How entries leave the world and come back. Everything that one press removed, and all that followed from it, is one
 * save: it lands whole, and comes back whole.
 */
import { counted } from "../../common/display-words.ts";
import type { TrashItem, TrashItemKind, TrashRestoreAnswer } from "../../common/bin.ts";
import {
  type CrossFamilyMemberResult,
  MAX_TOMBSTONE_EXTRA_BYTES,
  MAX_TRASH_KEY_LENGTH,
  MAX_TRASH_LABEL_LENGTH,
  type OneFileLifecycleMember,
  type TrashItemHint,
} from "../../common/cross-family.ts";
import type { FrontMatter } from "../../common/entries.ts";
import { groupBy } from "../../common/groups.ts";
import type { OneFileObjectAddress } from "../../common/one-file.ts";
import { ABSENT } from "../../common/persistence.ts";
import { HIDDEN_ENTRY, spoilerVisible } from "../../common/spoiler-levels.ts";
import { byCodeUnits } from "../../common/text-order.ts";
import { isFilledText, listOrNone, textOrEmpty } from "../../common/unknown-values.ts";
import { bridge } from "../bridge/devadidov.ts";
import { useNotificationStore } from "../services/notifications.ts";
import { readStored, store } from "../services/window-storage.ts";
import { takeCalendarBack } from "./calendars-store.ts";
import { notifyCampaignFilesChanged } from "./campaign-files-signal.ts";
import { entryIndexOf, findEntryById } from "./entry-index.ts";
import { duplicateObjectUids, useIdentityReportStore, withNewToken } from "./identity-report.ts";
import { useEnumListsStore } from "./enum-lists-store.ts";
import { useEventTypesStore } from "./event-types-store.ts";
import {
  entryKey,
  type EntryRecord,
  fileIdOf,
  isRowOf,
  isSameFile,
  type LoadedEntry,
  packRefOf,
  rowKey,
} from "./loaded-entry.ts";
import {
  type PackListings,
  packRegistryRemoval,
  type PackRegistryRemoval,
  packReturnMember,
} from "./pack-entries.ts";
import { refreshMarkerIfRead, refreshPacksIfRead } from "./pack-registry-store.ts";
import { readEntryRows } from "./read-entries.ts";
import { useRelationshipEdgesStore } from "./relationship-edges-store.ts";
import { classContextOf } from "./rules/classes/class-data.ts";
import { charactersHoldingClass, detachClass, reattachClass } from "./rules/classes/classes.ts";
import { useSchemaPresetsStore } from "./schema-presets-store.ts";
import { useSchemasStore } from "./schemas-store.ts";
import { useSettingsStore } from "./settings-store.ts";
import { refreshSourcesIfRead } from "./source-library-store.ts";
import { useVariablesStore } from "./variables-store.ts";
import { refreshVocabulary } from "./vocabulary-store.ts";
import { resetWithWorld } from "./world-reset.ts";
import {
  applySavedRows,
  beginSave,
  changedElsewhere,
  crossFamilyResult,
  entryMember,
  isInBinToo,
  landedPathsOf,
  sendCrossFamily,
  stampRow,
  updatedStamp,
  withSaveResult,
  type StoreAccess,
  type WorldMark,
} from "./world-saves.ts";
import type { ForeignMember, RestoreAnswer, SaveRefusal, WorldActions } from "./world-state.ts";

type BinActions = Pick<
  WorldActions,
  "trashEntries" | "removeEntryTypeWithEntries" | "restoreTrashItem" | "restoreTrashItems"
>;

interface Removal {
  intent: string;
  subsystem: string;
  /** Leaves together with the entries, and its label names them all in the Bin. */
  leading?: OneFileLifecycleMember & { address: OneFileObjectAddress; trashItem: TrashItemHint };
}

const OTHER_WORLD = "Another world was opened, so nothing was moved to the Bin.";

export function createBinActions(store: StoreAccess): BinActions {
  const { get } = store;

  /**
   * What one computer removed and another one wrote in is, after their sync, both here and in the Bin. With one identity for
   * both, neither could be removed or come back.
   */
  async function endClashesWithBin(paths: readonly string[]): Promise<boolean> {
    await get().takeInChanges();
    return useIdentityReportStore.getState().endBinClashes(paths);
  }

  async function moveToBin(rows: readonly LoadedEntry[], save: Removal): Promise<CrossFamilyMemberResult[]> {
    const world = beginSave(store);
    const paths = rows.map(({ relativePath }) => relativePath);
    // What was written elsewhere meanwhile does not leave unseen.
    const asTheyAreNow = () => rows.map((row) => get().entries.find((one) => isSameFile(one, row)) ?? row);
    const { report } = useIdentityReportStore.getState();
    const shared = duplicateObjectUids(report);
    // In the Bin, a copy would keep the identity by which a campaign knows the one that stays. In a world with history, the
    // person says first which one is the copy.
    const isCopied =
      !report?.historyOn && rows.some(({ entry }) => shared.has(textOrEmpty(entry["object_uid"])));
    if (isCopied) await endClashesWithBin(paths);
    if (!world.isStillOpen()) throw new Error(OTHER_WORLD);
    try {
      return await sendToBin(isCopied ? asTheyAreNow() : rows, save);
    } catch (error) {
      const { leading } = save;
      if (leading) paths.push(`_schemas/${leading.address.id}.yaml`);
      if (!isInBinToo(error) || !(await endClashesWithBin(paths)) || !world.isStillOpen()) throw error;
      return sendToBin(asTheyAreNow(), { ...save, ...(leading && { leading: await withNewToken(leading) }) });
    }
  }

  async function sendToBin(rows: readonly LoadedEntry[], save: Removal): Promise<CrossFamilyMemberResult[]> {
    const world = beginSave(store);
    const { intent, subsystem, leading } = save;
    if (rows.some(isClass)) await useEnumListsStore.getState().load();
    // A revision history has no way to record a file that leaves with its entry, so there the entry goes alone.
    const takesFiles =
      rows.some(({ type }) => type === "asset") && (await bridge().worldHistoryStatus()).state === "off";
    const leavingPacks = await packRegistryRemoval(rows.map(packRefOf), 0);
    if (!world.isStillOpen()) throw new Error(OTHER_WORLD);
    const edits = classDetachEdits(get().entries, rows);
    const first = leading ? 1 : 0;
    const stamp = updatedStamp();
    const detached = edits.map(({ row }) => stampRow(row, stamp));
    const answer = await sendCrossFamily(intent, subsystem, [
      ...(leading ? [{ ...leading, trashItem: withPacks(leading.trashItem, leavingPacks, rows) }] : []),
      ...rows.map((row): ForeignMember => ({
        family: "entry-lifecycle",
        action: "trash",
        type: row.type,
        id: fileIdOf(row),
        expected: row.byteHash,
        derivation: "authored",
        trashItem: leading
          ? trashItemHint(row, leading.trashItem.key, edits)
          : withPacks(trashItemHint(row, null, edits), leavingPacks, [row]),
        // Its file has no other use; the core lets it stay when another entry shows it.
        ...(row.type === "asset" && takesFiles && { companion: true }),
      })),
      ...edits.map(({ row, classes }, index) =>
        entryMember({
          row: detached[index]!,
          expected: row.byteHash,
          derivation: "generated",
          causedByIndex: first + rows.indexOf(classes[0]),
        }),
      ),
      ...(leavingPacks ? [leavingPacks.member] : []),
    ]);
    const saved = detached.map((row, index) =>
      withSaveResult(row, crossFamilyResult(answer, first + rows.length + index)),
    );
    applySavedRows(store, world, saved, intent, {
      removedKeys: new Set(rows.map(rowKey)),
      furtherPaths: answer.results.flatMap(landedPathsOf),
    });
    if (leavingPacks) await refreshPacksIfRead();
    return answer.results.slice(first, first + rows.length);
  }

  /** Takes over what the core has put back, as one change of the store. */
  async function takeBack(
    world: WorldMark,
    answers: readonly TrashRestoreAnswer[],
  ): Promise<RestoreAnswer[]> {
    const back = answers.flatMap((answer) => (answer.ok ? [answer] : []));
    const [first] = back;
    if (first) {
      let restored: LoadedEntry[] = [];
      try {
        for (const { item } of back) await KEEPERS[item.kind]?.(item);
        restored = await readEntryRows(pathsOfEntries(back.map(({ item }) => item)), get().entries);
      } catch (error) {
        // It is back by now, whatever could be read of it here.
        console.warn("[devadidov] what came back from the Bin could not be read:", error);
        if (world.isStillOpen()) await get().reload();
      }
      const what = back.length === 1 ? first.item.label : `${back.length} things`;
      const furtherPaths = back.flatMap(({ staged }) => staged);
      if (world.isStillOpen()) furtherPaths.push(...(await returnToPacks(back.map(({ item }) => item))));
      applySavedRows(store, world, restored, `Restore ${what} from the Bin`, { furtherPaths });
    }

    const holders = await reattachClassLinks(
      store,
      world,
      back.map(({ item }) => item),
    );
    return answers.map((answer) => {
      if (!answer.ok) {
        const { reason, detail } = answer;
        return { outcome: reason, reattached: [], reattachSkipped: [], ...(detail && { detail }) };
      }
      const ofItem = holders.filter(({ link }) => link.itemId === answer.item.id);
      const names = (isBack: boolean) => ofItem.flatMap((one) => (one.isBack === isBack ? one.name : []));
      return { outcome: "ok", reattached: names(true), reattachSkipped: names(false) };
    });
  }

  return {
    async trashEntries(rows, intent = `Move ${entryCount(rows.length)} to the Bin`) {
      if (rows.length === 0) return [];
      const results = await moveToBin(rows, { intent, subsystem: "trashEntries" }).catch(
        async (error: unknown) => {
          const { status } = error as Partial<SaveRefusal>;
          if (status !== "editor-stale") throw error;
          // Whoever still wants it after a look at the newer version has it on the next press.
          await get().takeInChanges();
          const { byKey } = entryIndexOf(get().entries);
          const changed = rows.find((row) => byKey.get(rowKey(row))?.byteHash !== row.byteHash);
          if (!changed) throw error;
          throw Object.assign(new Error(changedElsewhere(`“${labelOf(changed)}”`)), { status });
        },
      );
      return rows.map((row, index) => ({
        itemId: trashItemIdOf(results[index]!),
        type: row.type,
        id: row.entry.id,
        name: labelOf(row),
      }));
    },

    async removeEntryTypeWithEntries(typeId, schemaToken = ABSENT, label = typeId) {
      const rows = entryIndexOf(get().entries).byType.get(typeId) ?? [];
      await moveToBin(rows, {
        intent: `Move entry type ${label} and ${entryCount(rows.length)} to the Bin`,
        subsystem: "schemas:delete-custom",
        leading: {
          family: "one-file-lifecycle",
          action: "trash",
          address: { kind: "schema", id: typeId },
          expected: schemaToken,
          derivation: "authored",
          trashItem: { key: ENTRY_TYPE_GROUP, kind: "entry-type", label },
        },
      });
      await useSchemasStore.getState().refresh();
      return rows.length;
    },

    async restoreTrashItem(id, scope, token) {
      const [restored] = await get().restoreTrashItems([
        { id, scope, ...(token !== undefined && { token }) },
      ]);
      return restored!;
    },

    async restoreTrashItems(rows) {
      const world = beginSave(store);
      const asked = rows.map(({ id, scope, token }) => ({
        id,
        scope,
        ...(token !== undefined && { token }),
      }));
      const answers = await bridge().restoreTrashItems(asked);
      const isFree = (path: string) => !get().entries.some(({ relativePath }) => relativePath === path);
      // Nothing has their place, so it must be their identity.
      const clashes = answers.flatMap((answer) => (answer.ok ? [] : (answer.conflicts ?? []))).filter(isFree);
      if (clashes.length > 0 && (await endClashesWithBin(clashes)) && world.isStillOpen())
        for (const [index, answer] of answers.entries())
          if (!answer.ok)
            [answers[index]] = (await bridge().restoreTrashItems([asked[index]!])) as [TrashRestoreAnswer];
      return takeBack(world, answers);
    },
  };
}

// ---- Leaving -------------------------------------------------------------------------------------------------

const ENTRY_TYPE_GROUP = "entry-type";

const entryCount = (count: number): string => counted(count, "entry", "entries");

const isClass = (row: LoadedEntry): boolean => row.type === "class";

const labelOf = ({ entry }: LoadedEntry): string =>
  typeof entry.name === "string" && entry.name !== "" ? entry.name : entry.id;

function trashItemIdOf({ lifecycle }: CrossFamilyMemberResult): string {
  if (lifecycle?.trashItemId !== undefined) return lifecycle.trashItemId;
  return lifecycle?.tombstoneUid ? `t:${lifecycle.tombstoneUid}` : "";
}

/** A character as it was before it lost a class that went to the Bin. */
export interface ReattachRecord {
  type: string;
  id: string;
  name: string;
  /** The text is left out where there is too much of it: it is the same before and after. */
  before: { entry: FrontMatter; body?: string };
  /** The core notes here what it then wrote. Without that, the character still has the class. */
  afterByteHash: string | null;
}

export interface ClassDetachEdit {
  /** The character without the class; still with the token of the version that has it. */
  row: LoadedEntry;
  /** As the store holds it. */
  character: LoadedEntry;
  /** The removed classes that it had. */
  classes: readonly [LoadedEntry, ...LoadedEntry[]];
}

/** A removed class leaves its holders what it gave them, but is no longer their class. */
export function classDetachEdits(
  entries: readonly LoadedEntry[],
  removed: readonly LoadedEntry[],
): ClassDetachEdit[] {
  const classes = removed.filter(isClass);
  if (classes.length === 0) return [];
  const context = classContextOf(entries, useEnumListsStore.getState().lists);
  const leaving = new Set(removed.map(rowKey));
  const edits = new Map<string, ClassDetachEdit>();
  for (const removedClass of classes) {
    for (const { character } of charactersHoldingClass(entries, removedClass.entry.id)) {
      const key = rowKey(character);
      if (leaving.has(key)) continue;
      const earlier = edits.get(key);
      const row = earlier?.row ?? character;
      const entry = detachClass(row.entry, context, removedClass.entry.id) as EntryRecord;
      const held = earlier ? ([...earlier.classes, removedClass] as const) : ([removedClass] as const);
      edits.set(key, { row: { ...row, entry }, character, classes: held });
    }
  }
  return [...edits.values()];
}

/** Entries with the same group come back together; without one, each by itself. */
export function trashItemHint(
  row: LoadedEntry,
  group: string | null,
  edits: readonly ClassDetachEdit[],
): TrashItemHint {
  const label = labelOf(row).slice(0, MAX_TRASH_LABEL_LENGTH);
  if (group !== null) return { key: group, kind: "entry-type", label };
  const reattach = edits
    .filter(({ classes }) => classes.includes(row))
    .map(({ character }): ReattachRecord => ({
      type: character.type,
      id: character.entry.id,
      name: labelOf(character),
      before: { entry: character.entry, body: character.body },
      afterByteHash: null,
    }));
  // Of two long ids that are alike, the ends tell them apart.
  const key = `entry:${rowKey(row)}`.slice(-MAX_TRASH_KEY_LENGTH);
  const hint = { key, kind: "entry", label } as const;
  return reattach.length > 0 ? { ...hint, extra: { reattach: withinLimit(reattach) } } : hint;
}

/** A class with many holders could not go to the Bin at all if every one of their texts came along. */
function withinLimit(records: readonly ReattachRecord[]): readonly ReattachRecord[] {
  if (extraSize({ reattach: records }) <= MAX_TOMBSTONE_EXTRA_BYTES) return records;
  return records.map((record) => ({ ...record, before: { entry: record.before.entry } }));
}

/** Notes which packs listed the entries, unless it is too much: the Bin's record of each of them holds it all. */
function withPacks(
  hint: TrashItemHint,
  leaving: PackRegistryRemoval | null,
  rows: readonly LoadedEntry[],
): TrashItemHint {
  const packs = leaving?.listingsOf(rows.map(packRefOf)) ?? {};
  const extra = { ...hint.extra, packs };
  const fits = extraSize(extra) * rows.length <= MAX_TOMBSTONE_EXTRA_BYTES;
  return fits && Object.keys(packs).length > 0 ? { ...hint, extra } : hint;
}

/** In bytes, with the token that the core adds for each character. */
function extraSize(extra: Record<string, unknown>): number {
  const tokens = 64 * listOrNone(extra["reattach"]).length;
  return new TextEncoder().encode(JSON.stringify(extra)).length + tokens;
}

// ---- Coming back ---------------------------------------------------------------------------------------------

/** Who has to read again when something of a kind is back. */
const KEEPERS: Readonly<Partial<Record<TrashItemKind, (item: TrashItem) => Promise<unknown>>>> = {
  "entry-type": () => useSchemasStore.getState().refresh(),
  "enum-list": () => useEnumListsStore.getState().refresh(),
  calendar: takeCalendarBack,
  relationship: () => useRelationshipEdgesStore.getState().refresh(),
  // An installed pack brings its relationships back, and one that is authored here its row and its marker.
  pack: () =>
    Promise.all([
      useRelationshipEdgesStore.getState().refresh(),
      refreshPacksIfRead(),
      refreshMarkerIfRead(),
    ]),
  source: refreshSourcesIfRead,
  campaign: async () => notifyCampaignFilesChanged(),
  "event-type": () => useEventTypesStore.getState().refresh(),
  variable: () => useVariablesStore.getState().refresh(),
  "vocabulary-word": async () => refreshVocabulary(),
  theme: () => useSettingsStore.getState().refreshCustomThemes(),
  "schema-preset": () => useSchemaPresetsStore.getState().refresh(),
};

function pathsOfEntries(items: readonly TrashItem[]): string[] {
  const files = items.flatMap((item) => (item.scope === "world" ? item.files : []));
  return files.flatMap(({ role, path }) => (role === "entry" ? path : []));
}

/** A class that is back, and a character that lost it. */
interface ClassLink {
  itemId: string;
  trashedAt: string;
  classId: string;
  record: ReattachRecord;
}

/** The character as it is now, under whatever name. What has the name of one that is gone never had its class. */
function holderOf(
  { type, id, before }: ReattachRecord,
  entries: readonly LoadedEntry[],
): LoadedEntry | undefined {
  const { byKey, byType } = entryIndexOf(entries);
  const named = byKey.get(entryKey(type, id));
  if (named && isRowOf(before.entry, named)) return named;
  const { object_uid: uid } = before.entry;
  return isFilledText(uid) ? byType.get(type)?.find(({ entry }) => entry["object_uid"] === uid) : undefined;
}

function classLinksOf(
  { id: itemId, trashedAt, files, extra }: TrashItem,
  entries: readonly LoadedEntry[],
): ClassLink[] {
  const records = listOrNone(extra?.["reattach"]) as ReattachRecord[];
  if (records.length === 0) return [];
  // A file can have another name than the id that characters know the class by.
  const back = entries.find(({ relativePath }) => relativePath === files[0]?.path);
  return records.map((record) => ({ itemId, trashedAt, classId: back?.entry.id ?? "", record }));
}

/**
 * Lists entries again in the packs that they were taken out of, and answers the files this changed. The entries are back,
 * whether it succeeds or not.
 */
async function returnToPacks(items: readonly TrashItem[]): Promise<string[]> {
  const listings: PackListings = {};
  for (const { extra } of items) {
    for (const [packId, refs] of Object.entries((extra?.["packs"] ?? {}) as PackListings)) {
      (listings[packId] ??= []).push(...refs);
    }
  }
  const paths: string[] = [];
  for (const [packId, refs] of Object.entries(listings)) {
    try {
      const member = await packReturnMember(packId, refs);
      if (!member) continue;
      const answer = await sendCrossFamily(`List what came back in pack ${packId}`, "trash:restore", [
        member,
      ]);
      paths.push(...answer.results.flatMap(landedPathsOf));
    } catch (error) {
      console.warn(`[devadidov] pack ${packId} does not list what came back from the Bin:`, error);
      useNotificationStore.getState().push({
        kind: "problem",
        message: `What came back from the Bin is in your world again, but not in the pack ${packId}. Add it there once more.`,
      });
    }
  }
  if (paths.length > 0) await refreshPacksIfRead();
  return paths;
}

/** The classes that came back to a character, by its key. In another version than this one, somebody has edited it since. */
const cameBack = new Map<string, { version: string; links: readonly ClassLink[] }>();
resetWithWorld(() => cameBack.clear());

/**
 * Gives restored classes back to everyone who lost them, with all that was entered for them, and leaves what was changed
 * since. One of those that came back before may have waited for the class that brought it, or that it brought.
 */
async function reattachClassLinks(
  { get }: StoreAccess,
  world: WorldMark,
  items: readonly TrashItem[],
): Promise<{ link: ClassLink; name: string; isBack: boolean }[]> {
  const hasClass = items.some(({ files }) =>
    files.some((file) => file.role === "entry" && file.type === "class"),
  );
  // Classes that came back while their character was away, as in the Bin, or could not be saved. The Bin has no record of them
  // any more.
  const waitingKey = `halvek.waiting-classes:${get().path}`;
  const waiting = world.isStillOpen() ? (listOrNone(readStored(waitingKey)) as ClassLink[]) : [];
  if (!hasClass && waiting.length === 0) return [];
  const links = [...waiting, ...items.flatMap((item) => classLinksOf(item, get().entries))];
  const stillWaiting: ClassLink[] = [];
  const holders = groupBy(links, ({ record: { type, id } }) => entryKey(type, id));
  if (holders.size + cameBack.size === 0) return [];
  await useEnumListsStore.getState().load();
  const context = classContextOf(get().entries, useEnumListsStore.getState().lists);
  const { spoilerThreshold } = useSettingsStore.getState().view;
  const answers: { link: ClassLink; name: string; isBack: boolean }[] = [];
  for (const key of new Set([...holders.keys(), ...cameBack.keys()])) {
    const [own, known] = [holders.get(key) ?? [], cameBack.get(key)];
    const [{ record }] = [...own, ...(known?.links ?? [])] as [ClassLink];
    const holderNow = () => holderOf(record, get().entries);
    const row = holderNow();
    const earlier = known && known.version === row?.byteHash ? known.links : [];
    let entry = row?.entry;
    const back = new Set<ClassLink>();
    let isRefused = false;
    // What was lost last comes back first, and so each class finds its place among the others. Of those lost at once, one
    // may wait for another.
    const inTurn = [...own, ...earlier].toSorted((one, other) => byCodeUnits(other.trashedAt, one.trashedAt));
    for (const link of [...inTurn, ...inTurn]) {
      const { before, afterByteHash } = link.record;
      if (!entry || afterByteHash === null) continue;
      const next = reattachClass(before.entry, entry, context, link.classId);
      if (!next) continue;
      entry = next as EntryRecord;
      back.add(link);
    }
    try {
      if (!world.isStillOpen()) back.clear();
      else if (row && entry && entry !== row.entry) await get().updateEntry({ ...row, entry });
      if (back.size > 0) cameBack.set(key, { version: holderNow()?.byteHash ?? "", links: [...back] });
    } catch (error) {
      console.warn(`[devadidov] class re-attach failed for ${key}:`, error);
      back.clear();
      isRefused = true;
    }
    const isAway = ({ classId }: ClassLink) => !findEntryById(get().entries, classId, "class");
    stillWaiting.push(...own.filter((link) => !back.has(link) && (!row || isRefused || isAway(link))));
    for (const link of own) {
      const { before, name } = link.record;
      const isShown = spoilerVisible(before.entry["spoiler_level"], spoilerThreshold);
      answers.push({ link, name: isShown ? name : HIDDEN_ENTRY, isBack: back.has(link) });
    }
  }
  if (world.isStillOpen()) store(waitingKey, stillWaiting.length > 0 ? stillWaiting : null);
  return answers;
}
