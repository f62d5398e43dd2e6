/** `_config/pack-author.yaml` says which pack is authored in a folder. */
import { PACK_ARCHETYPES, packWorldId } from "../../../common/packs/vocabulary.ts";
import type { PackAuthorMarker } from "../../../common/studio/registry.ts";
import { isFilledText, isMapping, isOneOf, mappingOrEmpty, shown } from "../../../common/unknown-values.ts";
import { isPackId } from "../../singletons/pack-registry.ts";
import { AUTHOR_MARKER_FILES } from "../../world/bin/authoring-removal.ts";
import {
  type AuthorFile,
  type AuthorFolder,
  changeAuthorFile,
  filledTexts,
  readAuthorFile,
  ShapeError,
} from "../files/author-files.ts";

const ARCHETYPES = PACK_ARCHETYPES.join(" / ");

/** The three keys that a marker must have were found sound. */
function inOrder(fields: object, schema_version: number): PackAuthorMarker {
  // The cast checks nothing; it relies on `salvage` or `markerToWrite` having tested these three
  // keys first.
  const { pack_id, pack_archetype, world_id } = fields as PackAuthorMarker;
  // Today's date in UTC, as in `2024-05-01`. It is only a default: the spread below comes last, so
  // a `created` returned by `filledTexts` replaces it yet keeps its place in the key order.
  const created = new Date().toISOString().slice(0, 10);
  return {
    pack_id,
    pack_archetype,
    world_id,
    schema_version,
    created,
    ...filledTexts(fields, "created", "pack_subject"),
  };
}

/**
 * Reading and writing share this description, so `salvage` must accept what `document` produces:
 * both use the single top-level key `pack_author`.
 */
const FILE: AuthorFile<PackAuthorMarker | null> = {
  path: AUTHOR_MARKER_FILES[0],
  name: "pack-author",
  lineWidth: 100,
  empty: () => null,
  salvage({ pack_author: block }) {
    if (!isMapping(block)) throw new Error("missing pack_author block");
    const { pack_id, pack_archetype, world_id, schema_version: version } = block;
    if (!isFilledText(pack_id)) throw new Error("pack_id missing or not a string");
    if (!isPackId(pack_id)) throw new Error(`pack_id "${shown(pack_id)}" is not a valid slug`);
    if (!isOneOf(PACK_ARCHETYPES, pack_archetype))
      throw new Error(`pack_archetype "${shown(pack_archetype)}" is not one of ${ARCHETYPES}`);
    if (!isFilledText(world_id)) throw new Error("world_id missing or not a string");
    // Reading only warns about this mismatch, but `markerToWrite` refuses it. A marker with a
    // foreign `world_id` can thus be read, but not written back unchanged.
    if (world_id !== packWorldId(pack_id)) {
      console.warn(
        `[devadidov] pack-author: world_id "${world_id}" does not match expected "${packWorldId(pack_id)}" (continuing with author's value)`,
      );
    }
    // A version that is missing, zero, negative, not finite or a text such as "2" becomes 1; any
    // other number is kept.
    return inOrder(
      block,
      typeof version === "number" && Number.isFinite(version) && version > 0 ? version : 1,
    );
  },
  document: (pack_author) => ({ pack_author }),
};

export const readPackAuthorMarker = (base: AuthorFolder): Promise<PackAuthorMarker | null> =>
  readAuthorFile(base, FILE);

/** The record that a save writes; throws for the first rule that is broken. */
export function markerToWrite(input: unknown): PackAuthorMarker {
  // Builds the error without throwing it, so each check below needs its own `throw`. The field
  // name goes into the error separately as well as into its message.
  const refuse = (field: string, detail: string) =>
    new ShapeError(
      "PackAuthorMarkerError",
      field,
      `The pack's author file has a problem (${field}): ${detail}`,
    );
  const given = mappingOrEmpty(input);
  const { pack_id, pack_archetype, world_id } = given;
  if (!isFilledText(pack_id)) throw refuse("pack_id", "must be a non-empty string");
  if (!isPackId(pack_id)) {
    throw refuse(
      "pack_id",
      `"${shown(pack_id)}" can't be used as a pack's file name (use lowercase letters, digits and hyphens)`,
    );
  }
  if (!isOneOf(PACK_ARCHETYPES, pack_archetype))
    throw refuse("pack_archetype", `must be one of ${ARCHETYPES}`);
  if (!isFilledText(world_id)) throw refuse("world_id", "must be a non-empty string");
  if (world_id !== packWorldId(pack_id))
    throw refuse("world_id", `must match "${packWorldId(pack_id)}" (got "${world_id}")`);
  // A written marker gets schema version 1, whatever version the input carries.
  return inOrder(given, 1);
}

export async function writePackAuthorMarker(base: AuthorFolder, input: unknown): Promise<PackAuthorMarker> {
  // Checked before the file is touched, so a refused input changes nothing on disk.
  const marker = markerToWrite(input);
  // The callback ignores what the file held, so the marker is replaced as a whole and keys absent
  // from the input are not carried over from the old one.
  await changeAuthorFile(base, FILE, () => marker);
  return marker;
}
