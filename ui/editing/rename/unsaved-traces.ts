/** What this window remembers of entries by their file names, and no save contains. */
import type { RenameContext } from "../../../common/renames/references.ts";
import { entryAddress } from "../../store/entry-address.ts";
import {
  type DraftPlace,
  keptDraftsOf,
  loadKeptDraft,
  recoveryDraftKey,
  replaceKeptDraft,
} from "../../store/kept-drafts.ts";
import { entryKey, type EntryRecord, type LoadedEntry, rowKey } from "../../store/loaded-entry.ts";
import { useRouteTrailStore } from "../../store/route-trail.ts";
import { useWorldStore } from "../../store/world-store.ts";
import type { EntryRenamePreview } from "./entry-rename.ts";
import { type EntryRenamePlan, entryRewriter } from "./rename-plan.ts";

/** A rename takes along the unsaved changes that were kept, with the links in them. */
export async function carryKeptDrafts(
  { entry: renamedEntry, entries, plan, schemas }: EntryRenamePreview,
  rename: RenameContext,
  saved: readonly LoadedEntry[],
): Promise<void> {
  const world = useWorldStore.getState().path;
  if (world === null) return;
  const rewrite = entryRewriter(schemas, rename);
  // Earlier rows are looked up by the old id and saved rows by the new one, so the renamed entry
  // has a different key in each map.
  const rowsBefore = new Map(entries.map((row) => [rowKey(row), row]));
  const rowsSaved = new Map(saved.map((row) => [rowKey(row), row]));

  const carry = async ({ key, type, id }: DraftPlace): Promise<void> => {
    const isRenamed = type === plan.type && id === renamedEntry.entry.id;
    const nextId = isRenamed ? plan.toId : id;
    const before = rowsBefore.get(entryKey(type, id));
    const draft = await loadKeptDraft(key);
    if (!draft || !before) return;
    // A draft is rewritten only when it was typed into exactly the version that was loaded before
    // the rename. Otherwise its base is unknown here, and its text and hash must stay as they are.
    if (draft.loadedAs !== before.byteHash) {
      // Typed into an earlier version. Only its place changes.
      if (isRenamed) await replaceKeptDraft(key, draft, recoveryDraftKey(world, type, nextId));
      return;
    }
    const edited: LoadedEntry = { ...before, entry: draft.entry as EntryRecord, body: draft.body };
    const { row } = rewrite(edited);
    const after = rowsSaved.get(entryKey(type, nextId));
    // Without links to rewrite and without a newly saved row, the draft still fits its file. If
    // the file was saved, the draft goes on even when its own text is unchanged, because its hash
    // and base must become those of the saved version; with the old hash, the comparison above
    // would fail next time.
    if (row === edited && !after) return;
    const loaded = after ?? before;
    await replaceKeptDraft(
      key,
      {
        ...draft,
        loadedAs: loaded.byteHash,
        base: { entry: loaded.entry, body: loaded.body },
        entry: { ...row.entry, id: nextId, updated: loaded.entry["updated"] },
        body: row.body,
      },
      recoveryDraftKey(world, type, nextId),
    );
  };
  await Promise.all((await keptDraftsOf(world)).map(carry));
}

/** "Back" still leads to the entry. An address without a type may mean another entry of that name. */
export function followInTrail({ type, fromId, toId, clashes }: EntryRenamePlan): void {
  const old = entryAddress(fromId);
  const typed = `?type=${encodeURIComponent(type)}`;
  const follow = (route: string): string => {
    // With "odo" renamed, the address that names its type always follows. The bare address follows
    // only when no other type has an "odo". Whatever stands behind the old address, such as the
    // type, is carried over by the slice below.
    const isRenamed = route === `${old}${typed}` || (clashes.length === 0 && route === old);
    return isRenamed ? `${entryAddress(toId)}${route.slice(old.length)}` : route;
  };
  useRouteTrailStore.setState(({ stack, recent }) => ({
    stack: stack.map(follow),
    recent: recent.map(follow),
  }));
}
