/** The instruction for writing one entry: a file for each, named after the entry. */
import { readdir } from "node:fs/promises";

import { MAX_TRASH_LABEL_LENGTH } from "../../../common/cross-family.ts";
import { PACK_ID_RE } from "../../../common/packs/vocabulary.ts";
import type { BriefBatchResult, BriefInput, BriefRowResult } from "../../../common/studio/drafting.ts";
import { isFilledText, isMapping, mappingOrEmpty, messageOf } from "../../../common/unknown-values.ts";
import { yamlCompat } from "../../../common/yaml.ts";
import { isNothingThere, isSomethingAt } from "../../base/file-presence.ts";
import { persistBuiltCrossFamilyIntent } from "../../entries/cross-family/cross-family-landing.ts";
import { BRIEFS_FOLDER, fileTrashToken } from "../../world/bin/bin-file-scopes.ts";
import type { AuthorScope } from "../registry/author-base.ts";
import {
  type AuthorFile,
  type AuthorFolder,
  changeAuthorFile,
  filledTexts,
  fullPathOf,
  readAuthorFile,
  ShapeError,
  sortedBy,
} from "./author-files.ts";

const REQUIRED = ["entry_type", "name", "brief"] as const;
const SOURCES = ["source_a_id", "source_b_id"] as const;
const YAML_ENDING = /\.ya?ml$/;

/**
 * Builds the brief anew with its keys in a fixed order and leaves out whatever is not named here.
 * The cast checks nothing, so callers must have tested the REQUIRED fields first.
 */
function inOrder(entry_id: string, fields: object, now: string): BriefInput {
  const { entry_type, name, brief } = fields as BriefInput;
  // The times found in `fields` are spread last and so win over `now`, which only fills a gap.
  const times = { created_at: now, updated_at: now, ...filledTexts(fields, "created_at", "updated_at") };
  return { entry_id, entry_type, name, brief, ...times, ...filledTexts(fields, ...SOURCES) };
}

function briefFile(fileName: string): AuthorFile<BriefInput | null> {
  const path = `${BRIEFS_FOLDER}/${fileName}`;
  const stem = fileName.replace(YAML_ENDING, "");
  return {
    path,
    name: `briefs: ${path}`,
    lineWidth: 100,
    empty: () => null,
    salvage(document) {
      // Throws instead of filling in: without one of these fields there is no brief to keep,
      // whereas a faulty source below only costs that source.
      const missing = REQUIRED.find((key) => !isFilledText(document[key]));
      if (missing) throw new Error(`${missing} missing or empty`);
      const warn = (what: string) => console.warn(`[devadidov] briefs: ${path}: ${what}`);
      for (const key of SOURCES) {
        if (key in document && !isFilledText(document[key]))
          warn(`${key} present but empty; treating as absent`);
      }
      const { entry_id } = document;
      // The file name decides. A file `fens.yaml` that says `entry_id: marsh` is read as `fens`,
      // because saving and deleting find a brief by its file name.
      if (isFilledText(entry_id) && entry_id !== stem) {
        warn(`entry_id field "${entry_id}" disagrees with filename stem "${stem}"; using filename`);
      }
      return inOrder(stem, document, new Date().toISOString());
    },
  };
}

/** Never fails: a damaged file is left out. */
export async function listBriefs(base: AuthorFolder): Promise<BriefInput[]> {
  const briefs: BriefInput[] = [];
  try {
    for (const name of await readdir(fullPathOf(base, BRIEFS_FOLDER))) {
      const brief = YAML_ENDING.test(name) && (await readAuthorFile(base, briefFile(name)));
      if (brief) briefs.push(brief);
    }
  } catch (error) {
    if (!isNothingThere(error)) console.warn(`[devadidov] briefs: readdir failed (${base.folder}):`, error);
  }
  return sortedBy(briefs, ({ entry_id }) => entry_id);
}

export async function saveBrief(base: AuthorFolder, input: unknown): Promise<BriefInput[]> {
  const refuse = (field: string, detail: string) =>
    new ShapeError("BriefShapeError", field, `brief invalid (${field}): ${detail}`);
  const given = mappingOrEmpty(input);
  const { entry_id } = given;
  if (!isFilledText(entry_id)) throw refuse("entry_id", "must be a non-empty string");
  // The id becomes a file name below, so it must match the pattern before any path is made from
  // it.
  if (!PACK_ID_RE.test(entry_id))
    throw refuse("entry_id", `"${entry_id}" is not a valid slug (lowercase, digits, hyphens)`);
  const missing = REQUIRED.find((key) => !isFilledText(given[key]));
  if (missing) throw refuse(missing, "must be a non-empty string");
  // Only `undefined` counts as left out. An empty string or null is refused here, though the same
  // in a stored file merely brings a warning.
  const empty = SOURCES.find((key) => given[key] !== undefined && !isFilledText(given[key]));
  if (empty) throw refuse(empty, "must be a non-empty string when supplied (omit the field to leave unset)");

  await changeAuthorFile(base, briefFile(`${entry_id}.yaml`), (earlier) => {
    // A creation time in the input wins, then the one on file; a new brief has neither and gets
    // the present time from inOrder. The undefined `updated_at` makes each save stamp a fresh one:
    // created on Monday and saved again on Friday, a brief keeps Monday and is updated Friday.
    const created_at = isFilledText(given["created_at"]) ? given["created_at"] : earlier?.created_at;
    return inOrder(entry_id, { ...given, created_at, updated_at: undefined }, new Date().toISOString());
  });
  return listBriefs(base);
}

/** Never fails: a brief that could not go to the Bin is still in the list that is answered. */
export async function deleteBrief(base: AuthorScope, entryId: string): Promise<BriefInput[]> {
  // Spreading `false` adds nothing, so `packId` is in the scope only when the base has both a
  // folder and a pack.
  const scope = {
    kind: "brief",
    entryId,
    ...(base.folder !== "" && base.packId !== null && { packId: base.packId }),
  } as const;
  const outcome = await persistBuiltCrossFamilyIntent(
    base.root,
    async (root) => {
      // A missing file is handed on as ok with no intent, not as an error, since there is nothing
      // to move.
      if (!(await isSomethingAt(fullPathOf(base, `${BRIEFS_FOLDER}/${entryId}.yaml`))))
        return { ok: true, intent: null };
      // The token travels in the member as `expected`. Without one the deletion is given up here,
      // before an intent is made.
      const expected = await fileTrashToken(root, scope, {});
      if (expected === null) {
        const error = `the brief for ${entryId} could not be read; it was not moved to the Bin`;
        return { ok: false, status: "unreadable-target", error };
      }
      const name = (await readAuthorFile(base, briefFile(`${entryId}.yaml`)))?.name ?? entryId;
      const label = `Brief for ${name}`.slice(0, MAX_TRASH_LABEL_LENGTH);
      const trashItem = { key: "brief", kind: "brief", label } as const;
      const member = {
        family: "file-lifecycle",
        action: "trash",
        scope,
        expected,
        derivation: "authored",
        trashItem,
      } as const;
      return {
        ok: true,
        intent: {
          intent: `Move brief for ${entryId} to the Bin`,
          subsystem: "briefs:delete",
          members: [member],
        },
      };
    },
    {},
  ).catch((error: unknown) => ({ ok: false, error: messageOf(error) }) as const);
  if (!outcome.ok) console.warn(`[devadidov] briefs: delete failed ("${entryId}"): ${outcome.error}`);
  return listBriefs(base);
}

/** Saves nothing. A pasted row must name both of its sources. */
export function parseBriefBatch(text: string): BriefBatchResult {
  let document: unknown;
  try {
    // Text that loads as null or undefined becomes an empty list, which ends in `no rows parsed`
    // and not in one faulty row.
    document = yamlCompat.load(text) ?? [];
  } catch (error) {
    return { rows: [], parseError: `YAML parse failed: ${messageOf(error)}` };
  }
  // A single mapping is treated as a list of one. Rows are judged one by one, so a faulty row is
  // reported beside the good ones.
  const rows = (Array.isArray(document) ? document : [document]).map(coerceBriefRow);
  return rows.length > 0 ? { rows } : { rows, parseError: "no rows parsed" };
}

function coerceBriefRow(row: unknown): BriefRowResult {
  if (!isMapping(row)) return { status: "error", entry_id: "<unnamed>", reason: "row is not an object" };
  const keys = ["entry_id", ...REQUIRED, ...SOURCES] as const;
  const fields = filledTexts(row, ...keys);
  // `entry_id` is looked for first: a row without it is answered as `<unnamed>` with `entry_id
  // missing or empty`, even if its name is missing too.
  const missing = keys.find((key) => fields[key] === undefined);
  const { entry_id = "<unnamed>" } = fields;
  return missing
    ? { status: "error", entry_id, reason: `${missing} missing or empty` }
    : { status: "ok", entry_id, brief: fields as BriefInput };
}
