/** Duplicating, archiving and deleting a pack. Each answers the line that says what happened, and what did not. */
import { counted, withReason } from "../../../common/display-words.ts";
import type { FrontMatter } from "../../../common/entries.ts";
import { packWorldId } from "../../../common/packs/vocabulary.ts";
import { factFor } from "../../../common/studio/entry-facts.ts";
import { entryFactsKey, type PackEntryRef, type PackSummary } from "../../../common/studio/registry.ts";
import { runOwnerOperation } from "../../account/owner-operation.ts";
import { bridge } from "../../bridge/devadidov.ts";
import { copiedFields, type LoadedEntry, packRefOf } from "../../store/loaded-entry.ts";
import { usePackRegistryStore } from "../../store/pack-registry-store.ts";
import { retargetWikiLinks } from "../../store/rules/wiki-links.ts";
import { schemaOf, useSchemasStore } from "../../store/schemas-store.ts";
import type { NewEntry } from "../../store/world-state.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { listingDraftOf, setListingDraft } from "../shared/listing-drafts.ts";
import { addEntriesToPack, packTitleOf, worldEntries } from "../shared/pack-saves.ts";
import {
  freePackId,
  type IdMaker,
  keysInUse,
  membersIn,
  nameOfRow,
  plannedIdMaker,
} from "../shared/studio-entries.ts";
import { failure, failureOf, type WorkNote } from "../shared/use-work.tsx";

/**
 * Reads the store at the moment of the call, so these functions work outside React components and
 * do not hold on to an old state.
 */
const registry = () => usePackRegistryStore.getState();

/**
 * The source entry is remembered because the copy has a new id, while facts and citations of the
 * original are stored under its old key.
 */
export interface PackCopy extends NewEntry {
  from: PackEntryRef;
}

/** An id that two of the copied entries share is ambiguous, so links to it are left alone. */
export function duplicatePackEntries(rows: readonly LoadedEntry[], newId: IdMaker): PackCopy[] {
  // The new ids are all settled before any content is copied, since an entry may link to one that
  // comes later in the list.
  const ids = rows.map((row) => newId(row.entry.id));
  const renamed = new Map<string, string | null>();
  // Say a person and a place both have the id oak. The first stores its new id, the second finds
  // the key taken and replaces it with null, and a third would keep that null.
  rows.forEach(({ entry }, place) => renamed.set(entry.id, renamed.has(entry.id) ? null : ids[place]!));
  return rows.map((row, place) => {
    // With the first pack's stamp, the copy would ship in that pack too.
    const { world: _stamp, ...fields } = copiedFields(row.entry);
    // Links are rewritten in the fields and the body in one pass, so both follow the same renames.
    const content = retargetWikiLinks({ fields, body: row.body }, renamed).value;
    // The order of the spreads matters. The picture fields are laid over the rewritten ones with
    // their untouched values, and the new id and name come last so that nothing copied can replace
    // them.
    const base = {
      ...content.fields,
      ...pictureLinks(row.type, fields),
      id: ids[place]!,
      name: nameOfRow(row),
    };
    return { from: packRefOf(row), type: row.type, base, body: content.body };
  });
}

/** A picture stays where it is, and its asset may have the very id of the entry that it shows. */
function pictureLinks(type: string, fields: FrontMatter): FrontMatter {
  // For a type without a known schema, hero_image is the one picture field that is recognised.
  const schema = schemaOf(useSchemasStore.getState().schemas, type);
  const pictures = schema?.fields.filter((field) => field.type === "image_asset").map(({ id }) => id) ?? [];
  return Object.fromEntries(
    Object.entries(fields).filter(([key]) => key === "hero_image" || pictures.includes(key)),
  );
}

/**
 * Works in two stages that fail differently. Until createPack has succeeded, a failure is reported
 * as nothing saved. After that the new pack stays, and a failure while copying its contents tells
 * the owner to open it or bin it; nothing is rolled back here.
 */
export async function duplicatePack(pack: PackSummary): Promise<WorkNote | string> {
  const name = `${packTitleOf(pack)} copy`;
  let id: string;
  try {
    const manifest = await bridge().packManifestRead(pack.pack_id);
    if (!manifest) throw new Error("This pack has no manifest.");
    id = freePackId(name, await bridge().packRegistryList(), worldEntries());
    // Spread after the manifest of the source, so the copy keeps the other settings but gets its
    // own pack and world id. The archetype is read from the manifest and serves both the registry
    // record and the new manifest.
    const own = { pack_id: id, world_id: packWorldId(id), pack_archetype: manifest.pack_archetype };
    await registry().createPack(
      { ...own, pack_subject: pack.marker?.pack_subject ?? name },
      { ...manifest, ...own, pack_title: name },
    );
  } catch (error) {
    return failureOf(error, `${packTitleOf(pack)} was not duplicated. Nothing was saved. Try again.`);
  }
  // Of the listing draft the category alone is carried over.
  const category = listingDraftOf(pack.pack_id)?.category;
  if (category) setListingDraft(id, { category });
  try {
    await copyContents(pack, id);
    return `Duplicated as “${name}”. Artwork approvals and release history were not copied.`;
  } catch {
    return failure(
      `“${name}” was made, but its entries were not all copied. Open it to check, or move it to the Bin and try again.`,
    );
  }
}

/**
 * Entries go first, then draft marks, brief, sources and citations. Each step is saved by itself,
 * so a failure leaves the earlier ones in place. Steps with nothing to write are skipped, except
 * for the brief.
 */
async function copyContents({ pack_id: from, entry_ids: members }: PackSummary, to: string): Promise<void> {
  const copies = duplicatePackEntries(
    membersIn(worldEntries(), members),
    plannedIdMaker(keysInUse(worldEntries())),
  );
  const keyOf = (copy: PackCopy) => entryFactsKey({ type: copy.type, id: copy.base.id });
  if (copies.length > 0) await addEntriesToPack(to, copies, `Duplicate pack ${from} as ${to}`);
  // Copying must not be a way round the review of AI drafts.
  const facts = await bridge().entryFactsRead(from);
  // Looks up the fact under the key of the original but marks the key of the copy. Other writing
  // states are not carried over.
  const drafts = copies
    .filter((copy) => factFor(facts, entryFactsKey(copy.from)).writing === "draft")
    .map(keyOf);
  if (drafts.length > 0) await bridge().entryFactsUpdate({ kind: "set", keys: drafts, writing: "draft" }, to);
  const { brief, sources, citations } = await bridge().writingRead(from);
  await bridge().writingSaveBrief(brief, to);
  if (sources.length > 0) await bridge().writingSaveSources(sources, to);
  // Citations move from the old key to the new one. Copies without any are dropped, so the map
  // holds no empty lists.
  const cited = copies
    .map((copy) => [keyOf(copy), citations[entryFactsKey(copy.from)] ?? []] as const)
    .filter(([, ids]) => ids.length > 0);
  if (cited.length > 0) await bridge().writingAddCitations(Object.fromEntries(cited), to);
}

/**
 * Unlisting comes first, because it can be refused: in that case the function returns before the
 * status or the archive record has been touched. Without a liveUid the Marketplace is not asked.
 */
export async function archivePack(
  pack: PackSummary,
  liveUid: string | undefined,
  undo: () => void,
): Promise<WorkNote> {
  const name = packTitleOf(pack);
  if (liveUid) {
    const answer = await runOwnerOperation({ op: "offers-set-pack-listed", packUid: liveUid, listed: false });
    if (!answer.ok) {
      return failure(
        `${name} was not archived, for it could not be unlisted from the Marketplace. ${answer.message}`,
      );
    }
  }
  try {
    // The old status is recorded before it is overwritten, since restorePack reads it back. A pack
    // that is archived already is skipped, or “archived” would be stored as the status to return
    // to.
    if (pack.status !== "archived") await bridge().studioArchiveRecord(pack.status, pack.pack_id);
    await registry().setStatus(pack.pack_id, "archived");
  } catch (error) {
    if (!liveUid) return failureOf(error, `${name} was not archived. Nothing changed.`);
    // By now the unlisting has gone through and is not taken back, so the message has to name it.
    const { text } = failureOf(error, `${name} was not archived.`);
    return failure(`${text} It was unlisted from the Marketplace; list it again from its Publishing tab.`);
  }
  return {
    severity: "ok",
    text: `${name} archived.${liveUid ? " It is unlisted; its owners keep it." : ""}`,
    undo,
  };
}

export async function restorePack(pack: PackSummary): Promise<string> {
  const record = await bridge().studioArchiveRead(pack.pack_id);
  // A pack without an archive record comes back as in-progress.
  await registry().setStatus(pack.pack_id, record?.prior_status ?? "in-progress");
  return `${packTitleOf(pack)} is back from the archive.`;
}

/**
 * The pack is deleted before its entries are moved, so a refused deletion leaves the entries
 * alone. If the entries fail afterwards, the pack stays in the Bin and the message says which half
 * was done.
 */
export async function movePackToBin(
  pack: PackSummary,
  { withEntries }: { withEntries: boolean },
): Promise<WorkNote | string> {
  const name = packTitleOf(pack);
  const rows = withEntries ? membersIn(worldEntries(), pack.entry_ids) : [];
  const count = counted(rows.length, "entry", "entries");
  try {
    await registry().deletePack(pack.pack_id);
  } catch (error) {
    return failure(withReason(`${name} was not deleted:`, error));
  }
  if (rows.length === 0) return `${name} moved to the Bin. Restore it from the Bin.`;
  try {
    await useWorldStore
      .getState()
      .trashEntries(rows, `Roviviz Arezor: move the ${count} of deleted pack ${pack.pack_id} to the Bin`);
  } catch (error) {
    const { text } = failureOf(error, "Its entries could not be moved there, and are still in your world.");
    return failure(`${name} is in the Bin, and can be restored from there. ${text}`);
  }
  return `${name} moved to the Bin. Its ${count} ${rows.length === 1 ? "is" : "are"} in the Bin too. Restore it from the Bin.`;
}

export function packDeletionWords(
  title: string,
  count: number,
  { withEntries, shared }: { withEntries: boolean; shared: number },
): string[] {
  // The second value is the verb ending: one entry “moves” or “stays”, three entries “move” or
  // “stay”.
  const [its, s] = [`Its ${counted(count, "entry", "entries")}`, count === 1 ? "s" : ""];
  const others =
    shared > 0
      ? ` ${shared} of them ${shared === 1 ? "is" : "are"} also in another pack and will leave it.`
      : "";
  const entries = withEntries
    ? `${its} move${s} to the Bin too, and can be restored.${others}`
    : `${its} stay${s} in your world.`;
  // A pack without entries gets two sentences, as the one about entries would have nothing to
  // tell.
  return [
    `${title} moves to the Bin, with its writing, sources and artwork decisions. Restore it from the Bin.`,
    ...(count > 0 ? [entries] : []),
    "Nothing on the Marketplace changes.",
  ];
}
