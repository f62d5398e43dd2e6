/** The status that a pack had when it was archived. */
import { anyText, oneOf, record } from "../../../common/readers.ts";
import { RESTORABLE_STATUSES, type StudioArchiveRecord } from "../../../common/studio/registry.ts";
import { shown } from "../../../common/unknown-values.ts";
import { type AuthorFile, type AuthorFolder, changeAuthorFile, readAuthorFile } from "./author-files.ts";

/**
 * Serves reading and writing alike, so a status outside RESTORABLE_STATUSES is neither stored nor
 * answered.
 */
const readRecord = record({ prior_status: oneOf(...RESTORABLE_STATUSES), archived_at: anyText });

const FILE: AuthorFile<StudioArchiveRecord | null> = {
  path: "_author/studio-archive.yaml",
  name: "studio-archive",
  lineWidth: 120,
  empty: () => null,
  // An unsound record reads as null, the same as no archive.
  salvage: (document) => readRecord(document) ?? null,
  // Spreading null adds nothing, so without a record only the version is left.
  document: (archived) => ({ version: 1, ...archived }),
};

export const readStudioArchive = (base: AuthorFolder): Promise<StudioArchiveRecord | null> =>
  readAuthorFile(base, FILE);

export async function recordStudioArchive(
  base: AuthorFolder,
  prior: unknown,
  at: string,
): Promise<StudioArchiveRecord> {
  // Checked before the file is touched; a refused status leaves the earlier record in place.
  const archived = readRecord({ prior_status: prior, archived_at: at });
  if (!archived) throw new Error(`"${shown(prior)}" is not a status a pack can be restored to`);
  await changeAuthorFile(base, FILE, () => archived);
  return archived;
}
