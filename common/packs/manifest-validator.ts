/**
 * Judges a pack's manifest together with what the pack carries: before an archive is written, before one enters a world,
 * and while its author types. It reads only what it is handed and takes a manifest of any shape.
 */
import type { FrontMatter } from "../entries.ts";
import { isFilledText, isMapping, isOneOf, isText, listOrNone, shown } from "../unknown-values.ts";
import type { PackManifest, UncheckedManifest } from "./manifest.ts";
import {
  CURRENT_HALVEK_SCHEMA_VERSION,
  isWholeNumberFrom,
  PACK_ARCHETYPES,
  PACK_ID_RE,
  PACK_LICENSES,
  packWorldId,
} from "./vocabulary.ts";

/**
 * The names are what callers can tell findings apart by, and one of them also decides severity:
 * `manifest-entry-count-stale` is filed as a warning, the rest as errors.
 * `manifest-required-field-missing` covers a value of the wrong kind as well as an absent one.
 */
export type PackValidationRule =
  | "manifest-required-field-missing"
  | "manifest-pack-id-invalid-slug"
  | "manifest-pack-version-not-semver"
  | "manifest-pack-archetype-unknown"
  | "manifest-pack-license-invalid"
  | "manifest-pack-license-unknown"
  | "manifest-pack-id-mismatch-marker"
  | "manifest-pack-archetype-mismatch-marker"
  | "manifest-world-id-mismatch-marker"
  | "manifest-world-id-mismatch-pattern"
  | "manifest-halvek-schema-version-incompatible"
  | "manifest-entry-type-allowlist-empty"
  | "manifest-entry-type-allowlist-unknown-type"
  | "manifest-cover-image-missing-on-disk"
  | "manifest-entry-count-stale"
  | "content-entry-type-not-in-allowlist"
  | "content-wiki-link-broken-in-pack"
  | "content-source-not-in-library";

export interface PackValidationFinding {
  rule: PackValidationRule;
  severity: "error" | "warning";
  /** A key of the manifest, or a place such as `entry:<id>:link:<target>`. */
  path: string;
  message: string;
}

/**
 * Findings keep the order in which the checks ran and yielded them, within each list.
 */
export interface PackValidationResult {
  errors: PackValidationFinding[];
  warnings: PackValidationFinding[];
}

export interface PackValidationContext {
  /** What the author's world says that this pack is; null outside of that world. */
  marker: { pack_id: string; pack_archetype: string; world_id: string } | null;
  entries: readonly { type: string; entry: FrontMatter; body: string }[];
  schemas: readonly { id: string }[];
  sourceLibrary: readonly { id: string }[];
  /** Whether anything stands at a world-relative path. Without it the cover picture is not looked for. */
  existsInWorld?: (relativePath: string) => boolean;
}

/**
 * A fault carries no severity, since that follows from the rule and is added in
 * `validatePackManifest`.
 */
type Fault = [rule: PackValidationRule, path: string, message: string];
type Check = (manifest: UncheckedManifest, context: PackValidationContext) => Iterable<Fault>;

/**
 * The order here is the order of the findings, and the tests compare against it. The checks do not
 * stop one another, so a check must bear values that an earlier one has already faulted; most pass
 * over such a value to avoid a second finding about it.
 */
const CHECKS: readonly Check[] = [
  checkManifestRequiredFields,
  checkNameShapes,
  checkVocabularies,
  checkMarkerDrift,
  checkWorldIdPattern,
  checkHalvekSchemaVersion,
  checkEntryTypeAllowlist,
  checkCoverImage,
  checkEntryCountStale,
  checkContentEntryRules,
];

export function validatePackManifest(
  manifest: UncheckedManifest | Partial<PackManifest>,
  context: PackValidationContext,
): PackValidationResult {
  const result: PackValidationResult = { errors: [], warnings: [] };
  for (const check of CHECKS) {
    // The checks are generators, so each runs as this loop pulls from it, and a check that yields
    // nothing leaves no trace.
    for (const [rule, path, message] of check(manifest, context)) {
      const severity = rule === "manifest-entry-count-stale" ? "warning" : "error";
      // The plural of the severity is the name of the list: "error" goes to `errors`, "warning" to
      // `warnings`. Renaming either side breaks this lookup.
      result[`${severity}s`].push({ rule, severity, path, message });
    }
  }
  return result;
}

const MISSING = "manifest-required-field-missing";

/**
 * The archetype, the license and the sources are not asked for here, so their absence gives no
 * finding, although `manifestToWrite` refuses a record without them. The format version is asked
 * for in `checkHalvekSchemaVersion`, which is why it comes last among the missing keys of an empty
 * manifest.
 */
function* checkManifestRequiredFields(manifest: UncheckedManifest): Iterable<Fault> {
  for (const key of ["pack_id", "world_id", "pack_version", "pack_title", "pack_description"]) {
    if (!isFilledText(manifest[key])) yield [MISSING, key, `${key} is required`];
  }
  const { pack_author: author, entry_type_allowlist: allowed } = manifest;
  if (!isMapping(author) || !isFilledText(author["name"])) {
    yield [MISSING, "pack_author.name", "pack_author.name is required"];
  }
  // An empty list passes here; whether it may be empty is decided in `checkEntryTypeAllowlist`.
  if (!Array.isArray(allowed)) {
    yield [MISSING, "entry_type_allowlist", "entry_type_allowlist is required (a list of entry types)"];
  }
}

/**
 * Three numbers, then an optional part after a hyphen, then an optional part after a plus.
 * "1.2.3-beta.1+build.5" matches with both parts, while "v1.2.3" fails at its first letter because
 * the pattern is anchored at both ends.
 */
const VERSION = /^\d+\.\d+\.\d+(?:-[0-9A-Za-z.-]+)?(?:\+[0-9A-Za-z.-]+)?$/;

function* checkNameShapes({ pack_id: id, pack_version: version }: UncheckedManifest): Iterable<Fault> {
  // An id that is missing was reported as such already, so the shape is judged only when there is
  // something to judge.
  if (isFilledText(id) && !PACK_ID_RE.test(id)) {
    const message = `pack_id "${id}" can't be used as a file name (use lowercase letters, digits and hyphens)`;
    yield ["manifest-pack-id-invalid-slug", "pack_id", message];
  }
  if (isFilledText(version) && !VERSION.test(version)) {
    const message = `pack_version "${version}" is not valid semver (expected MAJOR.MINOR.PATCH)`;
    yield ["manifest-pack-version-not-semver", "pack_version", message];
  }
}

function* checkVocabularies(manifest: UncheckedManifest): Iterable<Fault> {
  const { pack_archetype: archetype, pack_license: licence } = manifest;
  // This asks for text, not for filled text, so an archetype of "" is reported as unknown, whereas
  // an absent one is passed over.
  if (isText(archetype) && !isOneOf(PACK_ARCHETYPES, archetype)) {
    const message = `pack_archetype "${archetype}" is not one of the pack kinds Tavro knows`;
    yield ["manifest-pack-archetype-unknown", "pack_archetype", message];
  }
  if (isText(licence) && !isOneOf(PACK_LICENSES, licence)) {
    const message = `pack_license "${licence}" is not in the license vocabulary`;
    yield ["manifest-pack-license-invalid", "pack_license", message];
  }
  // "unknown" belongs to the license vocabulary, so the test above lets it through and an author
  // can save it. This separate error is what holds it back at validation.
  if (licence === "unknown") {
    const message = 'pack_license is "unknown"; must be set to a defined license before export';
    yield ["manifest-pack-license-unknown", "pack_license", message];
  }
}

/**
 * Compares the manifest with the author's world, value for value and without trimming. An absent
 * key is no drift; the required-field check speaks for those it covers.
 */
function* checkMarkerDrift(manifest: UncheckedManifest, { marker }: PackValidationContext): Iterable<Fault> {
  if (!marker) return;
  for (const [key, rule, isGiven] of [
    ["pack_id", "manifest-pack-id-mismatch-marker", isFilledText],
    ["pack_archetype", "manifest-pack-archetype-mismatch-marker", isText],
    ["world_id", "manifest-world-id-mismatch-marker", isFilledText],
  ] as const) {
    const value = manifest[key];
    if (isGiven(value) && value !== marker[key]) {
      yield [rule, key, `${key} "${value}" doesn't match marker ${key} "${marker[key]}"`];
    }
  }
}

function* checkWorldIdPattern({ pack_id: id, world_id: world }: UncheckedManifest): Iterable<Fault> {
  // Both ids must be there for the comparison to mean anything. For "river-folk" the expected
  // world id is "pack/river-folk".
  if (!isFilledText(id) || !isFilledText(world) || world === packWorldId(id)) return;
  const message = `world_id "${world}" must equal "${packWorldId(id)}"`;
  yield ["manifest-world-id-mismatch-pattern", "world_id", message];
}

function* checkHalvekSchemaVersion(manifest: UncheckedManifest): Iterable<Fault> {
  const key = "halvek_schema_version";
  const format = manifest[key];
  // A version that is absent, written as text or below 1 gets the same finding. Past this branch
  // `format` is known to be a number, which the comparison below relies on. Older formats and the
  // current one are accepted.
  if (!isWholeNumberFrom(1, format)) {
    yield [MISSING, key, `${key} must be a whole number, 1 or more`];
  } else if (format > CURRENT_HALVEK_SCHEMA_VERSION) {
    const message = `${key} ${format} exceeds this Tavro build's supported version (${CURRENT_HALVEK_SCHEMA_VERSION})`;
    yield ["manifest-halvek-schema-version-incompatible", key, message];
  }
}

function* checkEntryTypeAllowlist(
  { entry_type_allowlist: allowed, enum_lists: pickLists }: UncheckedManifest,
  { schemas }: PackValidationContext,
): Iterable<Fault> {
  if (!Array.isArray(allowed)) return;
  // A pack of nothing but pick lists has no entry types to name.
  if (allowed.length === 0 && listOrNone(pickLists).length === 0) {
    const message = "entry_type_allowlist must list at least one entry type";
    yield ["manifest-entry-type-allowlist-empty", "entry_type_allowlist", message];
  }
  // The set takes unknown values because a stranger's list may hold anything. Whatever is not a
  // known id is turned into text by `shown` before it goes into the message and the path.
  const known = new Set<unknown>(schemas.map(({ id }) => id));
  for (const type of allowed.filter((id) => !known.has(id)).map(shown)) {
    const message = `entry_type_allowlist contains "${type}" which isn't an entry type in this world`;
    yield ["manifest-entry-type-allowlist-unknown-type", `entry_type_allowlist:${type}`, message];
  }
}

function* checkCoverImage(
  { cover_image: cover }: UncheckedManifest,
  { existsInWorld }: PackValidationContext,
): Iterable<Fault> {
  // With no `existsInWorld` the question cannot be answered, so nothing is reported, just as for a
  // manifest without a cover.
  if (!isFilledText(cover) || !existsInWorld || existsInWorld(cover)) return;
  const message = `cover_image "${cover}" isn't a file in this world`;
  yield ["manifest-cover-image-missing-on-disk", "cover_image", message];
}

function* checkEntryCountStale(
  { entry_count: stated, entry_type_allowlist }: UncheckedManifest,
  { entries }: PackValidationContext,
): Iterable<Fault> {
  const allowed = listOrNone(entry_type_allowlist);
  // Only entries of allowed types count. With "character" allowed and the pack holding a place and
  // an asset, the count is 0, so a stated 9 is stale.
  const count = entries.filter(({ type }) => allowed.includes(type)).length;
  if (typeof stated !== "number" || stated === count) return;
  const message = `entry_count ${stated} doesn't match actual ${count}; field is stamped at export time and shouldn't be hand-edited`;
  yield ["manifest-entry-count-stale", "entry_count", message];
}

function* checkContentEntryRules(
  manifest: UncheckedManifest,
  { entries, sourceLibrary }: PackValidationContext,
): Iterable<Fault> {
  const allowed = listOrNone(manifest["entry_type_allowlist"]);
  // All entries are link targets here, even those whose type is not allowed, so a link to a
  // carried asset is not broken.
  const ids = new Set(entries.map(({ entry }) => entry["id"]));
  const sources = new Set(sourceLibrary.map(({ id }) => id));
  for (const { type, entry, body } of entries) {
    // For messages and paths only; the id may be missing or not text.
    const id = shown(entry["id"]);
    // An asset ships only as the picture of another entry.
    if (allowed.length > 0 && !allowed.includes(type) && type !== "asset") {
      const message = `entry "${id}" has type "${type}" which isn't in entry_type_allowlist`;
      yield ["content-entry-type-not-in-allowlist", `entry:${id}`, message];
    }
    // Links of the body come first, then those found anywhere in the front matter. The collector
    // drops repeats, so a target that both mention is reported once per entry.
    for (const target of collectWikiLinkIdsDeep(entry, extractWikiLinkIds(body))) {
      if (ids.has(target)) continue;
      const message = `entry "${id}" links to "${target}" which isn't in the pack`;
      yield ["content-wiki-link-broken-in-pack", `entry:${id}:link:${target}`, message];
    }
    for (const cited of listOrNone(entry["sources"])) {
      // A citation is either a bare id or a mapping with an `id`. Anything that yields no text,
      // such as the number 7, is skipped without a finding.
      const source = isMapping(cited) ? cited["id"] : cited;
      if (!isText(source) || sources.has(source)) continue;
      const message = `entry "${id}" cites source "${source}" which isn't in the source library`;
      yield ["content-source-not-in-library", `entry:${id}:source:${source}`, message];
    }
  }
}

/** The targets of a text's links, in order and with repeats. In a table a link's bar is written `\|`. */
export function extractWikiLinkIds(text: unknown): string[] {
  if (!isText(text)) return [];
  // The target is matched lazily so that the backslash of `\|` falls to the optional part and not
  // to the target: `[[c\|C]]` gives "c". A bar must have text after it, so `[[a|]]` is no link at
  // all. `[[ ]]` does match, and is dropped once trimming has emptied it.
  return [...text.matchAll(/\[\[([^[\]|]+?)(?:\\?\|[^[\]]+)?\]\]/g)]
    .map(([, target = ""]) => target.trim())
    .filter(isFilledText);
}

/**
 * Bounds the recursion, as front matter from a stranger may be nested to any depth. The outermost
 * value is depth 0, so links at depth 64 are still found and deeper ones are ignored.
 */
const DEEPEST_LINK = 64;

/** The targets of the links anywhere in a value, each once, after those of `seed`. */
export function collectWikiLinkIdsDeep(value: unknown, seed: readonly string[] = []): string[] {
  const targets = new Set(seed);
  const visit = (part: unknown, depth: number): void => {
    if (depth > DEEPEST_LINK) return;
    for (const target of extractWikiLinkIds(part)) targets.add(target);
    // Values of a mapping are searched, its keys are not. Text has no inner parts, so the walk
    // ends there.
    for (const inner of isMapping(part) ? Object.values(part) : listOrNone(part)) visit(inner, depth + 1);
  };
  visit(value, 0);
  return [...targets];
}
