/** Settles what an import will write, without writing: every entry's id, its fields, and where its links lead. */
import type { FrontMatter } from "../../../../common/entries.ts";
import { DEVICE_NAME, slugify } from "../../../../common/new-ids.ts";
import type { Schema } from "../../../../common/schemas.ts";
import { mapStringsDeep } from "../../../../common/unknown-values.ts";
import { eventTypeNamed } from "../../../store/event-types-store.ts";
import { fileIdOf, type LoadedEntry } from "../../../store/loaded-entry.ts";
import {
  migrationAssetToken,
  migrationNameToken,
  parseMigrationTokens,
  replaceMigrationTokens,
  type MigrationToken,
} from "../../../store/rules/migration-text.ts";
import { stripSpoilerBlocks } from "../../../store/rules/spoilers.ts";
import { textsIn } from "../../../store/rules/stored-values.ts";
import { wikiLink } from "../../../store/rules/wiki-links.ts";
import type { ImportParse } from "../import-parse.ts";
import { assetsIn } from "../sources/convert-export.ts";
import { fitFields, type FittingWorld } from "./fit-fields.ts";
import { nameKey } from "./earlier-import.ts";
import { actionOf, type ImportSettings, type ReviewRow } from "./review-rows.ts";

/**
 * What creating and overwriting have in common. The id is a new one for the first and that of the
 * existing entry for the second.
 */
interface PlannedEntry {
  /** The place of its note in the export. */
  index: number;
  type: string;
  id: string;
  /** Those that it shows openly, which join its pictures. */
  assets: number[];
  /**
   * Links to entries are already settled here, while pictures are still tokens that carry an
   * index.
   */
  body: string;
}

/**
 * Index numbers of notes point into the parse's items, those of assets into its assets. Skipped
 * rows add nothing to the counts of kept properties and table rows.
 */
export interface ImportPlan {
  assets: number[];
  /** Used by private notes and hidden passages only. */
  hiddenAssets: Set<number>;
  creates: (PlannedEntry & { base: FrontMatter & { id: string; name: string } })[];
  /**
   * The patch holds just the fields that the import fills, and entryName carries the name beside
   * it.
   */
  overwrites: (PlannedEntry & { entryName: string; patch: FrontMatter })[];
  skips: number[];
  counts: { keepProperties: number; tableRows: number; unresolvedLinks: number };
}

export interface ImportWorld {
  entries: readonly LoadedEntry[];
  schemas: readonly Schema[];
  dateIn: FittingWorld["dateIn"];
  eventTypes: readonly { id: string; name: string }[];
}

/** Gives ids that no entry of any type has, for a link names an id alone. */
export function idGiver(usedIds: Iterable<string>): (name: string, otherwise: string) => string {
  // Compared in lower case, so ids that differ only by case count as the same.
  const taken = new Set([...usedIds].map((id) => id.toLowerCase()));
  // Lets many notes of one name go on from the last number instead of trying all from 2 again.
  const lastNumber = new Map<string, number>();
  return (name, otherwise) => {
    // Cutting at 80 characters can leave a hyphen at the end, which is taken off. A name that
    // gives no slug at all falls back on the second argument.
    const wanted = slugify(name).slice(0, 80).replace(/-$/, "") || otherwise;
    let [id, number] = [wanted, lastNumber.get(wanted) ?? 1];
    // With "ash" taken, the first call gives "ash-2" and the next "ash-3". A name that DEVICE_NAME
    // matches gets a number even if it is free.
    while (taken.has(id) || DEVICE_NAME.test(id)) id = `${wanted}-${(number += 1)}`;
    lastNumber.set(wanted, number);
    taken.add(id);
    return id;
  };
}

/**
 * An entry's own id and that of its file may differ, and both must count as used.
 */
export const idsOf = (entries: readonly LoadedEntry[]): string[] =>
  entries.flatMap((row) => [row.entry.id, fileIdOf(row)]);

/**
 * Every row gets its target before any text is touched, so a note can link to one that comes
 * later. Rows must stand in the order of their index, because targets and rows are looked up by
 * it.
 */
export function planImport(
  parse: ImportParse,
  rows: readonly ReviewRow[],
  settings: ImportSettings,
  world: ImportWorld,
): ImportPlan {
  const freeId = idGiver(idsOf(world.entries));
  const targets = rows.map((row) => {
    if (actionOf(row, settings) === "create") return { id: freeId(row.name, row.typeId!), type: row.typeId! };
    // A skipped row still points at the entry that exists, so links to it work. Without one there
    // is no target, and links to it become plain names.
    return row.existing && { id: row.existing.entry.id, type: row.existing.type };
  });
  const inWorld = new Map<string, { id: string; type: string }>();
  const named = world.entries.filter(({ type }) => type !== "asset");
  // Aliases go in first so that a real name replaces an equal alias of another entry.
  for (const { type, entry } of named)
    for (const alias of textsIn(entry["aliases"])) inWorld.set(nameKey(alias), { id: entry.id, type });
  for (const { type, entry } of named) inWorld.set(nameKey(entry.name), { id: entry.id, type });
  const inImport = new Map(rows.map(({ name, index }) => [nameKey(name), targets[index]]));

  // A name token is looked up in the world alone; an item token leads to the row of its index.
  const targetOf = (token: MigrationToken) =>
    token.kind === "name"
      ? inWorld.get(nameKey(token.name))
      : token.kind === "item"
        ? targets[token.index]
        : undefined;
  // For a bare name, the notes of this import go before the world. A value with a link must be
  // that one link and nothing else.
  function entryOf(value: string) {
    if (!value.includes("[[")) return inImport.get(nameKey(value)) ?? inWorld.get(nameKey(value));
    const [token] = /^\[\[[^\]]*\]\]$/.test(value) ? parseMigrationTokens(value) : [];
    return token && targetOf(token);
  }

  const eventTypeIn = (text: string) => eventTypeNamed(world.eventTypes, text);
  const counts = { keepProperties: 0, tableRows: 0, unresolvedLinks: 0 };
  // Counts each link without a target as it replaces it, so a text must pass through here once
  // only.
  const linked = (text: string) =>
    replaceMigrationTokens(text, (token) => {
      if (token.kind === "asset") return migrationAssetToken(token.index, token.display);
      const target = targetOf(token);
      if (target)
        return wikiLink(target.id, token.display ?? (token.kind === "name" ? token.name : undefined));
      counts.unresolvedLinks += 1;
      return migrationNameToken(
        token.kind === "name" ? token.name : (rows[token.index]?.name ?? ""),
        token.display,
      );
    });

  const plan: ImportPlan = {
    assets: [],
    hiddenAssets: new Set(),
    creates: [],
    overwrites: [],
    skips: [],
    counts,
  };
  const [used, shownOpenly] = [new Set<number>(), new Set<number>()];
  for (const row of rows) {
    const action = actionOf(row, settings);
    const schema = world.schemas.find(({ id }) => id === row.typeId);
    // A type that the world does not have, or none, also leads to a skip.
    if (action === "skip" || !schema) {
      plan.skips.push(row.index);
      continue;
    }
    const item = parse.items[row.index]!;
    // Fitting needs the tokens still in place, since entryOf reads them. Links in the remaining
    // text are replaced afterwards.
    const fitted = fitFields(item, schema, { entryOf, eventTypeIn, dateIn: world.dateIn });
    counts.keepProperties += Number(fitted.keepsProperties);
    counts.tableRows += fitted.tableRows;
    // Spoiler passages are cut out before looking for pictures, so these are the ones shown
    // openly. The full list of references still goes into used.
    const assets =
      item.assetRefs.length > 0 ? assetsIn(item, (text) => stripSpoilerBlocks(text, "public")) : [];
    for (const index of item.assetRefs) used.add(index);
    // One open use in a note that is not private is enough for a picture not to be hidden,
    // whatever other notes do with it.
    if (!item.isPrivate) for (const index of assets) shownOpenly.add(index);
    // The hidden level comes last, so no imported field can make a private note visible.
    const fields = {
      ...(mapStringsDeep(fitted.fields, linked) as FrontMatter),
      ...(item.isPrivate && { spoiler_level: "hidden" }),
    };
    const { id } = targets[row.index]!;
    const entry = { index: row.index, type: schema.id, id, assets, body: linked(fitted.body) };
    // First in the file, and not to be replaced by a field.
    const naming = { id, name: row.name };
    if (action === "create") plan.creates.push({ ...entry, base: { ...naming, ...fields, ...naming } });
    else plan.overwrites.push({ ...entry, entryName: row.name, patch: fields });
  }
  return {
    ...plan,
    assets: [...used],
    hiddenAssets: new Set([...used].filter((index) => !shownOpenly.has(index))),
  };
}
