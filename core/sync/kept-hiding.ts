/**
 * Of two versions of an entry the account's wins, but not over what this computer's hides: who hid something on one computer
 * and wrote a line on the other still means it to be hidden.
 */
import { isUtf8 } from "node:buffer";

import { dequal } from "dequal";

import type { FrontMatter } from "../../common/entries.ts";
import { joinFrontMatter } from "../../common/front-matter.ts";
import { placeOfFile } from "../../common/hidden-pictures.ts";
import { withPassagesOf } from "../../common/hidden-words.ts";
import { parseMarkdownUncached } from "../../common/markdown-text.ts";
import { rankOf } from "../../common/spoiler-levels.ts";
import { FIELD_SPOILERS_KEY, fieldSpoilerLevel } from "../../common/spoilers.ts";
import { isMapping, isText, mappingOrEmpty, ownValue, textOrEmpty } from "../../common/unknown-values.ts";
import { replaceLinkTargets } from "../../common/wiki-links.ts";
import { yamlCompat } from "../../common/yaml.ts";
import { sha256OfBytes } from "../disk/file-content-hash.ts";
import { keepComments } from "../formats/commented-front-matter.ts";
import { sendJoined } from "./joined-files.ts";
import { isBinPath } from "./sync-plan.ts";
import type { SyncRun } from "./sync-steps.ts";
import { readSyncable, resolveInside } from "./world-listing.ts";

/** What arrives hides also what is hidden here. The account gets it so, too, and both computers end alike. */
export async function keepHiding(run: SyncRun): Promise<void> {
  const contested = run.plan.actions.flatMap(({ kind, path }) => (kind === "conflict" ? path : []));
  for (const path of [...contested, ...run.unaware]) {
    if (!path.endsWith(".md") || isBinPath(path)) continue;
    const ours = await readSyncable(resolveInside(run.root, path));
    if (!ours || (await hideInArrival(run, path, ours))) continue;
    run.arrived.delete(path);
    run.leftAlone.set(path, "");
  }
}

/** False when another device was quicker. */
async function hideInArrival(run: SyncRun, path: string, ours: Buffer): Promise<boolean> {
  const found = run.arrived.get(path);
  const joined = found ? hiddenAsIn(found.content, ours) : null;
  if (!found || joined === null) return true;
  const content = await sendJoined(run, path, joined);
  if (!content) return false;
  run.arrived.set(path, { ...found, content });
  run.account.set(path, sha256OfBytes(content));
  return true;
}

/** Null where the file hides as much already, or is no text that could be sent again as it is. */
export function hiddenAsIn(file: Buffer, other: Buffer): string | null {
  const text = isUtf8(file) && !file.includes(0) ? file.toString() : "";
  const hidden = withHidingOf(text, other.toString());
  return text === "" || hidden === text ? null : hidden;
}

/** Their file, in which is also hidden what ours hides. */
export function withHidingOf(theirs: string, ours: string): string {
  const [their, our] = [parseMarkdownUncached(theirs), parseMarkdownUncached(ours)];
  if (their.parseErrors.length + our.parseErrors.length > 0) return theirs;
  const body = withPassagesOf(their.content, our.content);
  const fields = withFieldsHidden(their.data, our.data);
  if (fields === their.data) return theirs.slice(0, theirs.length - their.content.length) + body;
  return keepComments(theirs, joinFrontMatter(yamlCompat.dump(fields, { noRefs: true }), body), true);
}

/** The same fields where nothing more is hidden. */
function withFieldsHidden(theirs: FrontMatter, ours: FrontMatter): FrontMatter {
  const changed = Object.entries(ours).flatMap(([key, own]) => {
    const value = ownValue(theirs, key);
    let hidden = withValueHidden(value, own);
    if (key === FIELD_SPOILERS_KEY) hidden = levelsOfBoth(theirs, ours);
    else if (key === "spoiler_level" && rankOf(own ?? "public") > rankOf(value ?? "public")) hidden = own;
    return hidden === value ? [] : [[key, hidden] as const];
  });
  return changed.length > 0 ? { ...theirs, ...Object.fromEntries(changed) } : theirs;
}

/** Of the single fields. */
function levelsOfBoth(theirs: FrontMatter, ours: FrontMatter): unknown {
  const levels = theirs[FIELD_SPOILERS_KEY];
  const rankIn = (entry: FrontMatter, key: string) => rankOf(fieldSpoilerLevel(entry, key) ?? "public");
  const stricter = Object.entries(mappingOrEmpty(ours[FIELD_SPOILERS_KEY])).filter(
    ([key]) => rankIn(ours, key) > rankIn(theirs, key),
  );
  return stricter.length > 0 ? { ...mappingOrEmpty(levels), ...Object.fromEntries(stricter) } : levels;
}

function withValueHidden(theirs: unknown, ours: unknown): unknown {
  if (isText(theirs) && isText(ours)) return withPassagesOf(theirs, ours);
  if (isMapping(theirs) && isMapping(ours)) return withFieldsHidden(theirs, ours);
  if (!Array.isArray(theirs) || !Array.isArray(ours)) return theirs;
  const hiding = ours.filter((item) => /spoiler|\[audience:/i.test(JSON.stringify(item)));
  const items = hiding.reduce<readonly unknown[]>(withItemHidden, theirs);
  return items.every((item, index) => item === theirs[index]) ? theirs : items;
}

function withItemHidden(theirs: readonly unknown[], own: unknown): readonly unknown[] {
  const names = namesOf(own);
  const about = theirs.filter((item) => {
    const others = namesOf(item);
    return names.length + others.length === 0 || names.some((name) => others.includes(name));
  });
  // Somebody can be a friend for all to see, and more than that in secret.
  const same = about.filter((item) => dequal(withoutLevel(item), withoutLevel(own)));
  const meant = new Set(same.length > 0 ? same : about);
  return theirs.map((item) => (meant.has(item) ? withValueHidden(item, own) : item));
}

const withoutLevel = (item: unknown) => (isMapping(item) ? { ...item, spoiler_level: null } : item);

/** By which a picture or a tie is known. */
function namesOf(item: unknown): string[] {
  const { asset_uid: uid, path, person } = mappingOrEmpty(item);
  let linked = textOrEmpty(person).trim();
  replaceLinkTargets(linked, (id) => {
    linked = id;
    return null;
  });
  return [textOrEmpty(uid), placeOfFile(textOrEmpty(path)), linked].filter((name) => name !== "");
}
