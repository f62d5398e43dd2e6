/**
 * Gives an entry a new file name. The preview reads everything that could name the entry, with the token of what it
 * read; applying it lands the renamed entry and every changed file as one save, or nothing. What changed meanwhile is
 * refused, and the person looks at a new preview.
 */
import { withReason } from "../../../common/display-words.ts";
import { type OneFileListing, SETTINGS_FILE_PLACES } from "../../../common/one-file.ts";
import { type PersistenceStatus, UNREAD } from "../../../common/persistence.ts";
import type { RelationshipEdge } from "../../../common/relationships.ts";
import type { EntryMove } from "../../../common/renames/entry-move.ts";
import type { RenameContext } from "../../../common/renames/references.ts";
import { planWorldFiles, readWorldFiles, type WorldFileChange } from "../../../common/renames/world-files.ts";
import type { Schema } from "../../../common/schemas.ts";
import { messageOf, textOrEmpty } from "../../../common/unknown-values.ts";
import { bridge } from "../../bridge/devadidov.ts";
import { useUnsavedEntriesStore } from "../../store/editing-stores.ts";
import { findEntryById } from "../../store/entry-index.ts";
import { type LoadedEntry, rowKey } from "../../store/loaded-entry.ts";
import { useNamePatternsStore } from "../../store/name-patterns-store.ts";
import { markOpenWorld } from "../../store/open-world.ts";
import { refreshPacksIfRead } from "../../store/pack-registry-store.ts";
import { useRelationshipEdgesStore } from "../../store/relationship-edges-store.ts";
import { useSchemasStore } from "../../store/schemas-store.ts";
import { useSimPresetsStore } from "../../store/sim-presets-store.ts";
import { fetchSingletonWithToken } from "../../store/singleton-reads.ts";
import { useVariablesStore } from "../../store/variables-store.ts";
import type { ForeignMember, SaveRefusal } from "../../store/world-state.ts";
import { useWorldStore } from "../../store/world-store.ts";
import {
  useLoreReviewFindingsStore,
  useLoreReviewIgnoresStore,
  useRuleContradictionFindingsStore,
  useRuleIntegrityIgnoresStore,
} from "../warnings/finding-stores.ts";
import { announceToCampaigns, type CampaignMoves, readCampaignMoves } from "./campaign-moves.ts";
import { carryKeptDrafts, followInTrail } from "./unsaved-traces.ts";
import { type EntryRenamePlan, planEntryRename } from "./rename-plan.ts";

export interface EntryRenamePreview extends CampaignMoves {
  /** As it is now. */
  entry: LoadedEntry;
  plan: EntryRenamePlan;
  /** The loaded entries and the entry types that it was planned on. */
  entries: readonly LoadedEntry[];
  schemas: readonly Schema[];
  worldFiles: WorldFileChange[];
  worldFilesLeftAlone: number;
  /** The core may note there that an entry of a pack was changed for the new name alone. */
  hasPacks: boolean;
  /** What changes beside entries. */
  generated: ForeignMember[];
}

export type EntryRenameOutcome =
  | { ok: false; message: string }
  | {
      ok: true;
      /** How many links were rewritten. */
      links: number;
      followUp: { changed: string[]; failed: string[] };
    };

export async function buildRenamePreview(entry: LoadedEntry, toId: string): Promise<EntryRenamePreview> {
  const [schemas, edges, files, campaigns] = await Promise.all([
    bridge().oneFileListWithTokens("schema") as Promise<OneFileListing<Schema>>,
    bridge().oneFileListWithTokens("edge") as Promise<OneFileListing<RelationshipEdge>>,
    readWorldFiles(fetchSingletonWithToken),
    readCampaignMoves({
      objectUid: textOrEmpty(entry.entry["object_uid"]),
      fromPath: entry.relativePath,
      toPath: `${entry.relativePath.slice(0, entry.relativePath.lastIndexOf("/") + 1)}${toId}.md`,
    }),
  ]);
  const { entries } = useWorldStore.getState();
  const plan = planEntryRename(entry, toId, entries, schemas.items, edges.items);
  const { changes, leftAlone } = planWorldFiles(files, contextOf(plan), entry.entry["object_uid"]);
  const caused = { derivation: "generated", causedByIndex: 0 } as const;
  return {
    ...campaigns,
    entry,
    plan,
    entries,
    schemas: schemas.items,
    worldFiles: changes,
    worldFilesLeftAlone: leftAlone,
    hasPacks: files["installed-packs"].items.length > 0,
    generated: [
      ...plan.edgeEdits.map(({ after }): ForeignMember => ({
        family: "one-file",
        writer: "edge",
        address: { kind: "edge", id: after.id },
        data: after,
        expected: edges.tokens[after.id] ?? UNREAD,
        ...caused,
      })),
      ...plan.entryTypeEdits.map(({ after }): ForeignMember => ({
        family: "one-file",
        writer: "schema",
        address: { kind: "schema", id: after.id },
        data: after,
        expected: schemas.tokens[after.id] ?? UNREAD,
        ...caused,
      })),
      ...changes.map(({ action, expected }): ForeignMember => ({
        family: "singleton",
        action,
        expected: expected || UNREAD,
        ...caused,
      })),
    ],
  };
}

function contextOf({ fromId, toId, type, clashes }: EntryRenamePlan): RenameContext {
  return { fromId, toId, renamedType: type, clashTypes: clashes.map((clash) => clash.type) };
}

/** `typeName` as it stands in a sentence. */
export async function applyEntryRename(
  preview: EntryRenamePreview,
  typeName: string,
): Promise<EntryRenameOutcome> {
  const { entry, plan, generated } = preview;
  const followUp: { changed: string[]; failed: string[] } = { changed: [], failed: [] };
  const announced = await announceToCampaigns(preview);
  if (!announced.ok) return announced;
  try {
    await useWorldStore.getState().persistEntryRename({
      from: entry,
      renamed: plan.renamed,
      entryEdits: plan.edits.map(({ after }) => after),
      generated,
      async afterLanding(saved) {
        // The file has its new name, whatever fails from here on.
        const [worldPaths] = await Promise.all([
          followOutsideTheSave(plan, followUp),
          carryKeptDrafts(preview, contextOf(plan), saved).catch((error: unknown) => {
            console.warn("[devadidov] kept changes could not follow a new file name:", error);
            followUp.failed.push("unsaved changes that were kept");
          }),
          refreshChangedStores(preview),
        ]);
        followInTrail(plan);
        return preview.hasPacks ? [...worldPaths, SETTINGS_FILE_PLACES["installed-packs"]] : worldPaths;
      },
    });
  } catch (error) {
    const { status } = error as Partial<SaveRefusal>;
    // An interrupted rename is finished at the next opening, and the campaigns must still expect it then.
    if (status !== "interrupted-recoverable") await announced.undo();
    return { ok: false, message: failureSentence(error, typeName) };
  }
  const { selfLinks, edits, edgeEdits } = plan;
  const links = edits.reduce((sum, edit) => sum + edit.links, selfLinks + edgeEdits.length);
  return { ok: true, links, followUp };
}

/**
 * For an entry that got its name on another computer: what was linked to its old name here meanwhile follows. A name that
 * another entry has by now means that one.
 */
export async function followMovedEntry({ objectUid, fromPath, toPath }: EntryMove): Promise<void> {
  const { entries, persistCrossFamily } = useWorldStore.getState();
  const moved = entries.find((row) => row.relativePath === toPath && row.entry["object_uid"] === objectUid);
  const fromId = fromPath.slice(fromPath.lastIndexOf("/") + 1, -".md".length);
  if (!moved || findEntryById(entries, fromId)) return;
  const asItWas = { ...moved, relativePath: fromPath, entry: { ...moved.entry, id: fromId } };
  const isSameWorld = markOpenWorld();
  const preview = await buildRenamePreview(asItWas, moved.entry.id);
  // Else the links of another world would be led to an entry that it does not have.
  if (!isSameWorld()) return;
  const { plan, generated } = preview;
  // Under words that are being typed, the text must not change by itself.
  const { dirty } = useUnsavedEntriesStore.getState();
  const entryEdits = plan.edits.flatMap(({ after }) => (dirty.has(rowKey(after)) ? [] : after));
  const authored = generated.map(
    ({ causedByIndex: _rename, ...member }) => ({ ...member, derivation: "authored" }) as ForeignMember,
  );
  if (entryEdits.length + authored.length > 0) {
    const intent = `Lead links to ${plan.toId}`;
    const save = { intent, subsystem: "entry:rename", authored, entryEdits, entryEditsAuthored: true };
    await persistCrossFamily(save);
    if (!isSameWorld()) return;
  }
  const { getEntryById } = useWorldStore.getState();
  const saved = entryEdits.flatMap(({ type, entry }) => getEntryById(entry.id, type) ?? []);
  await Promise.all([
    followOutsideTheSave(plan, { changed: [], failed: [] }),
    carryKeptDrafts(preview, contextOf(plan), saved),
    refreshChangedStores(preview),
  ]);
}

/** The files that are no part of the save. Answers the world paths that were written. */
async function followOutsideTheSave(
  { type, fromId, toId, clashes }: EntryRenamePlan,
  followUp: { changed: string[]; failed: string[] },
): Promise<readonly string[]> {
  if (fromId === toId) return [];
  try {
    const ambiguous = clashes.length > 0;
    const report = await bridge().entryRenameFollowUp({ type, fromId, toId, ambiguous });
    followUp.changed.push(...report.changed);
    followUp.failed.push(...report.failed.map(({ what }) => what));
    await Promise.all(
      [useLoreReviewFindingsStore, useRuleContradictionFindingsStore]
        .map((store) => store.getState())
        .filter(({ status }) => status === "ready")
        .map((findings) => findings.refresh()),
    );
    return report.worldPaths;
  } catch (error) {
    console.warn(`[devadidov] the follow-up of a new file name failed: ${messageOf(error)}`);
    followUp.failed.push("the follow-up");
    return [];
  }
}

/** They read what the save has just written. A store that cannot be read says so itself. */
async function refreshChangedStores({ plan, worldFiles }: EntryRenamePreview): Promise<void> {
  const hasChanged = (family: string) => worldFiles.some((file) => file.family === family);
  const reads: Promise<void>[] = [];
  if (plan.edgeEdits.length > 0) reads.push(useRelationshipEdgesStore.getState().refresh());
  if (plan.entryTypeEdits.length > 0) reads.push(useSchemasStore.getState().refresh());
  if (hasChanged("pack-registry")) reads.push(refreshPacksIfRead());
  if (hasChanged("variables")) reads.push(useVariablesStore.getState().refresh());
  if (hasChanged("name-patterns")) reads.push(useNamePatternsStore.getState().refresh());
  if (hasChanged("sim-presets")) reads.push(useSimPresetsStore.getState().refresh());
  if (hasChanged("ignores:lore-review")) reads.push(useLoreReviewIgnoresStore.getState().refresh());
  if (hasChanged("ignores:rule-integrity")) reads.push(useRuleIntegrityIgnoresStore.getState().refresh());
  await Promise.all(reads);
}

const HISTORY_CANNOT_RECORD_IT =
  "This world keeps a full change history, and a file name change can't be recorded in it yet. Nothing was changed.";

const FAILURES: Partial<Record<PersistenceStatus, string>> = {
  "editor-stale": "Something changed while you were looking. Nothing was changed. Preview again.",
  "lineage-refused": HISTORY_CANNOT_RECORD_IT,
  "lineage-active-fenced": HISTORY_CANNOT_RECORD_IT,
  "recovery-pending":
    "An earlier save has not finished yet. Open the world again, then try. Nothing was changed.",
  // Some files may have changed already; the next opening changes the others.
  "interrupted-recoverable":
    "Tavro was interrupted while it changed the file name. Open the world again, and it will finish.",
};

function failureSentence(error: unknown, typeName: string): string {
  const { status } = error as Partial<SaveRefusal>;
  if (status === "target-exists")
    return `Another ${typeName} already has this file name. Nothing was changed.`;
  const known = status && FAILURES[status];
  return known ?? withReason("The file name could not be changed. Nothing was changed.", error);
}
