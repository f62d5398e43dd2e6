/** Which pictures the owner approved for which entries, and which pairs the next release leaves out. */
import {
  anyText,
  filledText,
  finiteNumber,
  matching,
  nullOr,
  oneOf,
  record,
  where,
} from "../../../common/readers.ts";
import { PACK_ID_RE } from "../../../common/packs/vocabulary.ts";
import {
  approvalKey,
  ARTWORK_ROLES,
  type ArtworkApproval,
  type ArtworkPairRef,
  MATCH_METHODS,
} from "../../../common/studio/artwork.ts";
import { textsOf } from "../../../common/unknown-values.ts";
import {
  type AuthorFile,
  type AuthorFolder,
  changeAuthorFile,
  listAt,
  noteOtherVersion,
  readAuthorFile,
  salvageRows,
  ShapeError,
  sortedBy,
} from "./author-files.ts";

/**
 * Lower-case digits only: the same hash in capitals is refused.
 */
export const sha256Text = matching(/^[0-9a-f]{64}$/);
/**
 * Spread into the readers of approvals, left-out pairs and imports, so that an entry is named
 * under the same limits in each.
 */
export const ENTRY_REFERENCE = {
  entry_type: matching(PACK_ID_RE),
  entry_id: where(filledText, (id) => id.length <= 200),
};
/**
 * `images/hera.png` passes. Two full stops in a row are refused wherever they stand, so even
 * `images/a..b.png` does not.
 */
export const picturePath = where(anyText, (path) => path.startsWith("images/") && !path.includes(".."));

const readPair = record({ image_path: picturePath, ...ENTRY_REFERENCE });
/**
 * The path needs just some text here, which is looser than `picturePath`. Stored rows are read by
 * this rule; approveArtwork puts the stricter one on new approvals.
 */
const readKnownKeys = record({
  image_path: filledText,
  image_sha256: sha256Text,
  entry_type: filledText,
  entry_id: filledText,
  entry_identity: sha256Text,
  role: oneOf(...ARTWORK_ROLES),
  match_method: oneOf(...MATCH_METHODS),
  match_score: nullOr(finiteNumber),
  approved_at: anyText,
});
/** With whatever further keys it has. */
const readApproval = (row: unknown) => readKnownKeys(row) && (row as ArtworkApproval);

/**
 * Both files differ in path, list key and row reader alone. A bad row is dropped and reported
 * through `lose`, while a document without the list throws, which makes the whole file count as
 * unusable.
 */
function pairsFile<Row extends ArtworkPairRef>(
  file: { path: string; name: string; key: string; lineWidth: number },
  read: (row: unknown) => Row | undefined,
): AuthorFile<Row[]> {
  return {
    ...file,
    empty: () => [],
    salvage(document, lose) {
      noteOtherVersion(document, lose);
      return salvageRows(listAt(document, file.key), read, lose);
    },
    document: (rows) => ({ version: 1, [file.key]: rows }),
  };
}

const APPROVALS = pairsFile(
  { path: "_author/image-approvals.yaml", name: "artwork approvals", key: "approvals", lineWidth: 120 },
  readApproval,
);
const LEFT_OUT = pairsFile(
  { path: "_author/artwork-left-out.yaml", name: "artwork left out", key: "left_out", lineWidth: -1 },
  readPair,
);

/**
 * Compares by key, not by object, so a pair matches a full approval of the same picture and entry.
 */
const without = <Row extends ArtworkPairRef>(rows: readonly Row[], pair: ArtworkPairRef) =>
  rows.filter((row) => approvalKey(row) !== approvalKey(pair));

export const readArtworkApprovals = (base: AuthorFolder): Promise<ArtworkApproval[]> =>
  readAuthorFile(base, APPROVALS);

/**
 * Both tests run before the file is opened, so a refused approval changes nothing. An earlier
 * approval with the same key is taken out first, which keeps one row for each key.
 */
export async function approveArtwork(base: AuthorFolder, given: unknown): Promise<ArtworkApproval[]> {
  const refuse = (field: string, detail: string) =>
    new ShapeError("ArtworkApprovalShapeError", field, detail);
  const approval = readApproval(given);
  if (!approval) throw refuse("approval", "is not a complete artwork approval");
  if (!picturePath(approval.image_path))
    throw refuse("image_path", "must be a world-relative path under images/");
  return changeAuthorFile(base, APPROVALS, (rows) =>
    sortedBy([...without(rows, approval), approval], approvalKey),
  );
}

/**
 * When no row matches, the given array itself goes back, and changeAuthorFile takes that as the
 * sign to write nothing. With three rows and one match, two are left and the file is written.
 */
export function revokeArtworkApproval(base: AuthorFolder, pair: unknown): Promise<ArtworkApproval[]> {
  return changeAuthorFile(base, APPROVALS, (rows) => {
    const left = without(rows, textsOf(pair, "image_path", "entry_type", "entry_id"));
    return left.length < rows.length ? left : rows;
  });
}

export const readArtworkLeftOut = (base: AuthorFolder): Promise<ArtworkPairRef[]> =>
  readAuthorFile(base, LEFT_OUT);

/**
 * The pair is removed in both cases and put back when `leftOut` is true, so setting it twice
 * leaves one row. The answer is a new array, so the file is written even when the pairs stay the
 * same.
 */
export async function setArtworkLeftOut(
  base: AuthorFolder,
  given: unknown,
  { leftOut }: { leftOut: boolean },
): Promise<ArtworkPairRef[]> {
  const pair = readPair(given);
  if (!pair) throw new Error("pair: is not an image and an entry of this pack");
  return changeAuthorFile(base, LEFT_OUT, (rows) =>
    sortedBy([...without(rows, pair), ...(leftOut ? [pair] : [])], approvalKey),
  );
}
