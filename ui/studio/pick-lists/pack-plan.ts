/** What stands in the way of making a draft's packs in the studio world, and what is saved when nothing does. */
import type { EnumList } from "../../../common/one-file.ts";
import type { PackManifest } from "../../../common/packs/manifest.ts";
import {
  isValidPackVersion,
  PACK_FORMAT_WITH_PICK_LISTS,
  packWorldId,
} from "../../../common/packs/vocabulary.ts";
import type { PackAuthorMarkerInput } from "../../../common/studio/registry.ts";
import type { LoadedEntry } from "../../store/loaded-entry.ts";
import { ENUM_LIST_ID_PATTERN, isEnumValueId, mintEnumValueId } from "../../store/rules/pick-lists.ts";
import { haveStampOf } from "../shared/studio-entries.ts";
import { IDS_TAKEN_BY_ROUTES } from "../studio-routes.ts";
import { type DraftList, type DraftPack, kept, LONG_DASH, type PacksDraft } from "./pack-draft.ts";

/**
 * A snapshot of the studio; the checks look nowhere else, so it must be read afresh before saving.
 */
export interface StudioWorld {
  lists: readonly EnumList[];
  packs: readonly { pack_id: string }[];
  entries: readonly LoadedEntry[];
}

export interface DraftProblem {
  level: "block" | "note";
  text: string;
}

/**
 * Saved on lists and compared again by isSavedAlready, so both sides must build it here: the pack
 * id weather gives pack:weather.
 */
const sourceOf = ({ packId }: DraftPack) => `pack:${packId}`;
const filledValues = ({ values }: DraftList) => values.filter(({ value }) => value !== "");

/** An earlier try saved it and stopped before its pack was made. */
function isSavedAlready(list: DraftList, pack: DraftPack, world: StudioWorld): boolean {
  // JSON keeps the borders between texts, so the values ab, c do not match a, bc. Value ids are
  // not compared, since some may have been newly minted when the list was saved.
  const texts = (name: string, description: string | undefined, values: readonly { value: string }[]) =>
    JSON.stringify([name, description ?? "", values.map(({ value }) => value)]);
  const held = world.lists.find(({ id }) => id === list.id);
  return (
    held?.source === sourceOf(pack) &&
    texts(held.name, held.description, held.values) === texts(list.name, list.description, filledValues(list))
  );
}

/**
 * Walks only the kept packs and their kept lists, so unticking one takes its problems away too.
 * For an id repeated inside the draft, the later pack or list is the one named.
 */
export function problemsOf(draft: PacksDraft, world: StudioWorld): DraftProblem[] {
  const problems: DraftProblem[] = [];
  const block = (text: string) => problems.push({ level: "block", text });
  const note = (text: string) => problems.push({ level: "note", text });
  const packIds = new Set<string>();
  const listIds = new Set<string>();
  let hasLongDashes = false;

  for (const pack of kept(draft.packs)) {
    const title = `The pack “${pack.name || pack.key}”`;
    // The branches exclude each other, so a pack gets at most one id problem. The empty id comes
    // first, so two packs without an id are not called duplicates of each other.
    if (pack.packId === "") block(`${title} has no id in its pack.yaml.`);
    else if (world.packs.some(({ pack_id }) => pack_id === pack.packId))
      block(`${title} has the id “${pack.packId}”, which a pack of the studio has already.`);
    else if (IDS_TAKEN_BY_ROUTES.includes(pack.packId))
      block(`${title} needs another id: Tavro uses “${pack.packId}” itself.`);
    else if (haveStampOf(pack.packId, world.entries))
      block(`${title} has the id “${pack.packId}”, which entries of this world have from an earlier pack.`);
    else if (packIds.has(pack.packId))
      block(`${title} has the same id as another pack here, “${pack.packId}”.`);
    packIds.add(pack.packId);
    if (pack.name === "") block(`${title} has no name in its pack.yaml.`);
    if (!isValidPackVersion(pack.version))
      block(`${title} has the version “${String(pack.version)}”. It needs three numbers, such as 1.0.0.`);
    const lists = kept(pack.lists);
    if (lists.length === 0) note(`${title} has no pick lists, so there is nothing in it yet.`);

    for (const list of lists) {
      const name = `The list ${list.key}`;
      // An id already in the world is let through when isSavedAlready knows it as this pack's own
      // list from an earlier try. Without that, a second try would be blocked by what the first
      // one saved.
      if (!ENUM_LIST_ID_PATTERN.test(list.id))
        block(`${name} needs an id of small letters, digits, hyphens and underscores.`);
      else if (listIds.has(list.id)) block(`${name} has the same id as another list here, “${list.id}”.`);
      else if (world.lists.some(({ id }) => id === list.id) && !isSavedAlready(list, pack, world))
        block(`${name} has the id “${list.id}”, which a pick list of this world has already.`);
      listIds.add(list.id);
      if (list.name === "") block(`${name} has no name.`);
      // Three values with one of them empty give 2 against 3, hence a note; with none filled the
      // list is blocked.
      const { length } = filledValues(list);
      if (length === 0) block(`${name} has no values.`);
      else if (length < list.values.length) note(`${name} has empty values, which are left out.`);
    }
    const texts = [
      ...[pack, ...lists].flatMap(({ name, description }) => [name, description]),
      ...lists.flatMap(({ values }) => values.map(({ value }) => value)),
    ];
    hasLongDashes ||= texts.some((text) => LONG_DASH.test(text));
  }
  if (hasLongDashes) note(LONG_DASH_NOTE);
  return problems;
}

/**
 * The import screen compares a note's text with this constant to put the replace button beside it.
 */
export const LONG_DASH_NOTE = "Some names or values hold long dashes.";

export function canCreate(draft: PacksDraft, world: StudioWorld): boolean {
  // The length test is needed because every is true for an empty array: with no pack kept there
  // are no problems either.
  return kept(draft.packs).length > 0 && problemsOf(draft, world).every(({ level }) => level !== "block");
}

/**
 * Leaves out lists stored by an earlier try. Nothing is checked here, so canCreate must have
 * passed first.
 */
export function listsToSave(draft: PacksDraft, world: StudioWorld, stamp: string): EnumList[] {
  const taken = new Set<string>();
  return kept(draft.packs).flatMap((pack) =>
    kept(pack.lists)
      .filter((list) => !isSavedAlready(list, pack, world))
      .map((list) => {
        // Reserves all the list's given ids before any is minted, those of empty values included,
        // so that minting can keep clear of one further down.
        for (const { id } of list.values) taken.add(id);
        const inThisList = new Set<string>();
        const values = filledValues(list).map(({ id: given, value }) => {
          // A given id is kept if it is well formed and new in this list. With a valid id twice
          // and then a malformed one, the first stays and the other two are minted. The same id in
          // two lists is allowed.
          const id = isEnumValueId(given) && !inThisList.has(given) ? given : mintEnumValueId(taken);
          inThisList.add(id);
          taken.add(id);
          return { id, value };
        });
        const { id, name, description } = list;
        return {
          id,
          name,
          ...(description && { description }),
          source: sourceOf(pack),
          values,
          created_at: stamp,
          updated_at: stamp,
        };
      }),
  );
}

export function packToCreate({
  packId,
  name,
  description,
  version,
  genres,
  lists,
}: DraftPack): [PackAuthorMarkerInput, PackManifest] {
  // Shared by both halves, so that marker and manifest cannot name different packs.
  const identity = { pack_id: packId, pack_archetype: "starter", world_id: packWorldId(packId) } as const;
  // The caller spreads this pair into createPack, so its order counts. An empty description falls
  // back to the name. enum_lists also names the kept lists that listsToSave skipped as saved
  // before.
  return [
    { ...identity, pack_subject: description || name },
    {
      ...identity,
      pack_version: version,
      pack_title: name,
      pack_description: description || name,
      pack_license: "proprietary",
      pack_author: { name: "Fernhollow Games" },
      sources_summary: [],
      halvek_schema_version: PACK_FORMAT_WITH_PICK_LISTS,
      entry_type_allowlist: [],
      enum_lists: kept(lists).map(({ id }) => id),
      ...(genres.length > 0 && { genres }),
    },
  ];
}
