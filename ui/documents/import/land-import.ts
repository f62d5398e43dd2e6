/** Carries a plan out: pictures first, so that no entry ever links to one that did not land. A failure stops nothing else. */
import type { FrontMatter } from "../../../common/entries.ts";
import { isMapping, mapStringsDeep, messageOf } from "../../../common/unknown-values.ts";
import { lastPathSegment, replaceMigrationTokens } from "../../store/rules/migration-text.ts";
import { asText } from "../../store/rules/stored-values.ts";
import { wikiLink } from "../../store/rules/wiki-links.ts";
import type { NewEntry } from "../../store/world-state.ts";
import type { ImportAsset, ImportParse } from "./import-parse.ts";
import { withLinksFitForTables } from "./review/found-tables.ts";
import type { ImportPlan } from "./review/plan-import.ts";
import { namesPicture } from "./sources/export-files.ts";

export interface LandedAsset {
  assetId: string;
  relativePath: string;
  assetUid?: string | undefined;
  /** The world held this very file before. */
  wasThere?: boolean;
}

export interface LandingOperations {
  importAsset(asset: ImportAsset, options: { isHidden: boolean }): Promise<LandedAsset>;
  /** Answers the ids of those that landed. */
  createMany(entries: NewEntry[]): Promise<string[]>;
  overwrite(type: string, entryId: string, patch: FrontMatter, body: string): Promise<void>;
  /** Asked before every save. */
  shouldStop(): boolean;
}

/**
 * The landed ids list created entries first, then overwritten ones. An entry never reached because
 * of a stop is in none of the lists or counts.
 */
export interface ImportResult {
  created: number;
  overwritten: number;
  skipped: number;
  assetsAdded: number;
  failed: { name: string; message: string }[];
  assetFailures: { name: string; message: string }[];
  landedIds: string[];
  wasStopped: boolean;
}

/**
 * A failed save costs the whole batch, and a request to stop waits for the batch under way.
 */
const BATCH = 200;

export async function landImport(
  plan: ImportPlan,
  parse: ImportParse,
  operations: LandingOperations,
  progress: (done: number, total: number) => void,
): Promise<ImportResult> {
  const result: ImportResult = {
    created: 0,
    overwritten: 0,
    skipped: plan.skips.length,
    assetsAdded: 0,
    failed: [],
    assetFailures: [],
    landedIds: [],
    wasStopped: false,
  };
  const total = plan.assets.length + plan.creates.length + plan.overwrites.length;
  let done = 0;
  // Runs one unit of work and turns an error into a report through "fail", so the loops below go
  // on. Failures count as done too: with 250 entries to create, progress goes to 200 and then 250
  // even when the first batch failed.
  async function step(
    size: number,
    work: () => Promise<void>,
    fail: (message: string) => void,
  ): Promise<void> {
    // Once true it stays true and shouldStop is no longer asked: the rest of the steps pass
    // without work or progress.
    if ((result.wasStopped ||= operations.shouldStop())) return;
    await work().catch((error: unknown) => fail(messageOf(error)));
    progress((done += size), total);
  }
  progress(0, total);

  const landed = new Map<number, LandedAsset>();
  for (const index of plan.assets) {
    const asset = parse.assets[index];
    if (!asset) continue;
    const land = async () => {
      const isHidden = plan.hiddenAssets.has(index);
      const one = await operations.importAsset(asset, { isHidden });
      landed.set(index, one);
      if (!one.wasThere) result.assetsAdded += 1;
    };
    await step(1, land, (message) => result.assetFailures.push({ name: asset.exportPath, message }));
  }

  // Must run after the pictures: a token for one becomes a link only if the picture has landed,
  // and otherwise its display text or else its file name.
  const resolved = (text: string) =>
    parse.restore(
      replaceMigrationTokens(text, (token) => {
        // Other tokens still standing here become plain words, not links.
        if (token.kind !== "asset") return token.display ?? (token.kind === "name" ? token.name : "");
        const asset = landed.get(token.index);
        if (asset) return wikiLink(asset.assetId, token.display);
        return token.display ?? lastPathSegment(parse.assets[token.index]?.exportPath ?? "");
      }),
    );
  function finished<Fields extends FrontMatter>(fields: Fields, assets: readonly number[]): Fields {
    // A file that is no picture by its name, or that did not land, is left out.
    const pictures = assets.flatMap(
      (index) => (namesPicture(parse.assets[index]?.exportPath ?? "") && landed.get(index)) || [],
    );
    // Keyed by path, so two pictures that landed in the same place are listed once.
    const images = [...new Map(pictures.map((one) => [one.relativePath, one.assetUid]))].map(
      ([path, uid]) => ({ path, ...(uid !== undefined && { asset_uid: uid }) }),
    );
    // With no landed picture the key is not set here, so that an empty list never takes the place
    // of pictures.
    return { ...(mapStringsDeep(fields, resolved) as Fields), ...(images.length > 0 && { images }) };
  }

  for (let from = 0; from < plan.creates.length; from += BATCH) {
    const batch = plan.creates.slice(from, from + BATCH);
    const create = async () => {
      const entries = batch.map(({ type, base, assets, body }) => ({
        type,
        base: finished(base, assets),
        body: withLinksFitForTables(resolved(body)),
      }));
      // Even without an error, entries may be missing from the answer; those count as failed.
      const saved = new Set(await operations.createMany(entries));
      for (const { base } of batch) {
        if (saved.has(base.id)) result.landedIds.push(base.id);
        else result.failed.push({ name: base.name, message: "could not be saved" });
      }
      // Right only while the overwrites come later, since they add to the same list.
      result.created = result.landedIds.length;
    };
    await step(batch.length, create, (message) =>
      result.failed.push(...batch.map(({ base }) => ({ name: base.name, message }))),
    );
  }

  // One save each, so a failure costs only its own entry.
  for (const { type, id, entryName, patch, assets, body } of plan.overwrites) {
    const overwrite = async () => {
      await operations.overwrite(type, id, finished(patch, assets), withLinksFitForTables(resolved(body)));
      result.overwritten += 1;
      result.landedIds.push(id);
    };
    await step(1, overwrite, (message) => result.failed.push({ name: entryName, message }));
  }
  return result;
}

/**
 * A single value counts as a list of one, and a missing one as an empty list.
 */
const listOf = (value: unknown): unknown[] =>
  Array.isArray(value) ? value : value === undefined || value === null ? [] : [value];
const lowerCase = (value: unknown) => asText(value).toLowerCase();
const pathOf = (image: unknown) => (isMapping(image) ? image["path"] : image);

/**
 * Keeps the id, uid and name of the existing entry, adds to its aliases, tags and pictures what
 * they lack, and lets the patch replace every other field it names. Fields that the patch does not
 * name stay, and neither argument is changed.
 */
export function mergeImportedFields<Fields extends FrontMatter>(
  existing: Fields,
  patch: FrontMatter,
): Fields {
  // What was there keeps its place and spelling: a stored tag "port" stays as it is when "Port" is
  // given.
  const joined = (had: unknown[], given: unknown, keyOf: (one: unknown) => unknown) => [
    ...had,
    ...listOf(given).filter((one) => !had.some((own) => keyOf(own) === keyOf(one))),
  ];
  const changes = Object.entries(patch).flatMap(([key, value]): [string, unknown][] => {
    if (key === "id" || key === "object_uid" || key === "name") return [];
    if (key === "aliases" || key === "tags")
      return [[key, joined(listOf(existing[key]).map(asText), value, lowerCase)]];
    return [[key, key === "images" ? joined(listOf(existing[key]), value, pathOf) : value]];
  });
  return { ...existing, ...Object.fromEntries(changes) };
}
