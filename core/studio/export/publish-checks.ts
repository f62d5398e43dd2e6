/**
 * Before a pack goes to the store it is exported on trial, into the data folder, and that archive is read back. Only one
 * that passed every check takes the place from which a publish sends it.
 */
import { readFile, rm } from "node:fs/promises";

import { counted } from "../../../common/display-words.ts";
import type { FrontMatter } from "../../../common/entries.ts";
import { createKeyedQueue } from "../../../common/keyed-queue.ts";
import { parseMarkdownUncached } from "../../../common/markdown-text.ts";
import { pictureFieldOf, type Schema } from "../../../common/schemas.ts";
import {
  type ArtworkReport,
  entryIssuesFrom,
  type EntryReport,
  type ExportedPack,
  type InstalledArchivePreview,
  type PublishCheckResult,
  type ReadyRelease,
  type RefusedExport,
} from "../../../common/studio/publishing.ts";
import { entryFactsKey } from "../../../common/studio/registry.ts";
import { sourceLicenceBlockers } from "../../../common/studio/writing.ts";
import { isText, mappingOrEmpty, trimmedText } from "../../../common/unknown-values.ts";
import { packQuestionProblems } from "../../../common/world-builder/assemble-library.ts";
import { yamlCompat } from "../../../common/yaml.ts";
import { renamePatiently } from "../../base/patient-rename.ts";
import { sha256OfBytes } from "../../disk/file-content-hash.ts";
import { loadAllEntries } from "../../formats/entry-file-format.ts";
import { listSchemasFromDisk } from "../../formats/entry-types/schema-store.ts";
import { ARCHIVE_MANIFEST_NAME } from "../../packs/format/archive.ts";
import { openPackZip } from "../../packs/format/pack-zip.ts";
import {
  AUTHOR_PACK_QUESTIONS_RELPATH,
  WORLD_BUILDER_QUESTIONS_PATH,
} from "../../packs/format/question-file.ts";
import { readEntryFacts } from "../files/entry-facts.ts";
import { readWriting } from "../files/writing-file.ts";
import { buildSchemaFolderMaps } from "../../schemas/schema-folder-maps.ts";
import { preparedArchivePath } from "../prepared-archive.ts";
import { authorBase, type AuthorScope } from "../registry/author-base.ts";
import { membershipOf, runPackExport, titleOf } from "./pack-export.ts";
import { refOf } from "./pack-pictures.ts";

export const NOT_A_PACK = "This is not a pack Tavro can check.";

export interface PackToCheck {
  root: string;
  dataFolder: string;
  /** A slug. */
  packId: string;
}

/** Two checks of one pack would write the same files. */
const checks = createKeyedQueue();

/**
 * For pack `fleet` and role `checking` the name becomes `fleet.checking`, so a trial export is
 * written apart from the archive that waits under `fleet`. Each kind of run has its own role.
 */
const scratchPath = ({ dataFolder, packId }: PackToCheck, role: string) =>
  preparedArchivePath(dataFolder, `${packId}.${role}`);

/**
 * Every blocked answer returns before the rename at the end, so this function replaces the
 * prepared archive only when all checks have passed. The work waits in the queue under the pack's
 * id, and the two reports below wait in the same line.
 */
export function checkPackForPublish(pack: PackToCheck): Promise<PublishCheckResult> {
  return checks.run(pack.packId, async () => {
    const blocked = (blockers: string[]) => ({ kind: "blocked", blockers }) as const;
    const base = await authorBase(pack.root, pack.packId);
    const drafts = await unreviewedDraftBlockers(base);
    // Drafts alone already decide the outcome, yet the export still runs, so that its errors and
    // the drafts reach the owner in one answer.
    const destination = scratchPath(pack, drafts.length > 0 ? "blocked" : "checking");
    const exported = await runPackExport({ ...pack, destination, requireArtworkApprovals: true });
    if (!exported.ok) {
      // Validation errors are listed one by one. A refusal without a validation result has just
      // its own message.
      return blocked([
        ...(exported.validation?.errors.map(({ message }) => message) ?? [exported.message]),
        ...drafts,
      ]);
    }
    if (drafts.length > 0) return blocked(drafts);

    // The checks below look at the bytes on disk rather than at what the export reported, because
    // this very file is the one that is moved into place.
    const archive = await readBack(pack.root, await readFile(destination));
    // Just the entries that really are in the archive are handed over, so writing facts about an
    // entry that was not exported have no key here to match.
    const unlicensed = sourceLicenceBlockers(
      await readWriting(base),
      new Set(archive.entries.map(entryFactsKey)),
    );
    const blockers = [...unlicensed, ...questionBlockers(archive.questions)];
    if (blockers.length > 0) {
      await rm(destination, { force: true });
      return blocked(blockers);
    }
    // The move comes last. It leaves the bytes as they are, so the hash and size taken from them
    // above still describe the prepared archive.
    await renamePatiently(destination, preparedArchivePath(pack.dataFolder, pack.packId));
    return describeRelease(pack.packId, archive, exported);
  });
}

/**
 * Answers one sentence with the count, or an empty list. An entry counts when its facts say
 * `draft` and it also belongs to this pack; one without a facts row does not count.
 */
async function unreviewedDraftBlockers(base: AuthorScope): Promise<string[]> {
  const { entries } = await readEntryFacts(base);
  const isOwn = await membershipOf(base);
  const { folderToType } = await buildSchemaFolderMaps(base.root);
  const { length } = (await loadAllEntries(base.root, folderToType)).filter(
    (entry) => entries[entryFactsKey(refOf(entry))]?.writing === "draft" && isOwn(entry),
  );
  return unlessNone(
    length,
    "entry is an unreviewed AI draft. Edit it to Written or mark it Reviewed.",
    "entries are unreviewed AI drafts. Edit them to Written or mark them Reviewed.",
  );
}

/**
 * Null means that the archive holds no question file, which blocks nothing. The text checked is
 * the archive's, but the sentence names the author's own file in the world, since that is the one
 * to edit.
 */
function questionBlockers(text: string | null): string[] {
  if (text === null) return [];
  return packQuestionProblems(text, AUTHOR_PACK_QUESTIONS_RELPATH).map(
    ({ question, message }) =>
      `World Builder questions${question ? `, ${question}` : ""}: ${message}. Fix ${AUTHOR_PACK_QUESTIONS_RELPATH} in this world.`,
  );
}

/**
 * Nothing to report is an empty list, so callers can spread the result or test its length without
 * a special case for zero.
 */
const unlessNone = (count: number, one: string, more: string): string[] =>
  count === 0 ? [] : [counted(count, one, more)];

/**
 * Texts come from the archive's manifest, entry, picture and relationship totals from the export,
 * and the types and samples from the entries read back. A blank pack id or title falls back to the
 * given id, which is why `||` is used there and not `??`.
 */
function describeRelease(
  packId: string,
  { sha256, byteSize, manifest, entries }: ReadArchive,
  exported: ExportedPack,
): ReadyRelease {
  // Keyed by the schema object itself. That works because readBack gives all entries of one folder
  // the same object; separate copies would each be counted as a type of their own.
  const counts = new Map<Schema, number>();
  for (const { schema } of entries) counts.set(schema, (counts.get(schema) ?? 0) + 1);
  const sources = Array.isArray(manifest["sources_summary"])
    ? manifest["sources_summary"].map(mappingOrEmpty)
    : [];
  // Assets are counted in `byType` but left out of `samples`, which shows at most six titles in
  // archive order. A source titled `Atlas` with licence `CC0` becomes the credit `Atlas, CC0`;
  // with just one of the two, that one stands alone, and with neither the source is dropped.
  return {
    kind: "ready",
    sha256,
    byteSize,
    packId: trimmedText(manifest["pack_id"]) || packId,
    version: trimmedText(manifest["pack_version"]),
    title: trimmedText(manifest["pack_title"]) || packId,
    description: trimmedText(manifest["pack_description"]),
    entryCount: exported.entryCount,
    imageCount: exported.imageCount,
    relationshipCount: exported.relationshipCount,
    byType: [...counts].map(([{ id, name, plural_name }, count]) => ({
      type: id,
      label: count === 1 ? name : plural_name || `${name}s`,
      count,
    })),
    samples: entries
      .filter(isNoAsset)
      .slice(0, 6)
      .map(({ frontmatter, id }) => titleOf(frontmatter, id)),
    credits: sources
      .map(({ title, license }) => [title, license].map(trimmedText).filter(Boolean).join(", "))
      .filter(Boolean),
    warnings: [
      ...unlessNone(
        exported.droppedRelationshipCount,
        "relationship links to an entry outside this pack, so it is left out.",
        "relationships link to an entry outside this pack, so they are left out.",
      ),
      ...unlessNone(
        exported.droppedHeroImageCount,
        "hero artwork link names a picture this pack cannot carry, so it is left out.",
        "hero artwork links name a picture this pack cannot carry, so they are left out.",
      ),
      ...unlessNone(
        exported.droppedInlineImageCount,
        "picture in the text names a file this pack cannot carry, so it is left out.",
        "pictures in the text name a file this pack cannot carry, so they are left out.",
      ),
      ...unlessNone(
        entries.filter(lacksIdentity).length,
        "entry has no stable identity, so customers will not get updates for it.",
        "entries have no stable identity, so customers will not get updates for them.",
      ),
    ],
  };
}

/**
 * A pack without entries is no error in a report, so the caller's own sentence replaces the
 * export's message. Other refusals keep theirs.
 */
function blockedReport({ reason, message }: RefusedExport, whenEmpty: string) {
  return { kind: "blocked", message: reason === "no-shipped-entries" ? whenEmpty : message } as const;
}

/**
 * The pairs come straight from the export result, so the archive is not read back. Unlike the
 * publish check, this export does not ask for artwork approvals.
 */
export function reportPackArtwork(pack: PackToCheck): Promise<ArtworkReport> {
  return checks.run(pack.packId, async () => {
    const exported = await runPackExport({ ...pack, destination: scratchPath(pack, "artwork") });
    if (!exported.ok) return blockedReport(exported, "This pack has no entries yet, so it has no artwork.");
    return { kind: "ok", pairs: exported.artwork };
  });
}

/**
 * The archive is read back because a missing identity shows in the archived front matter. Assets
 * are not listed as issues here, although the release warning above counts them too. No drafts are
 * looked up, hence the empty list.
 */
export function reportPackEntries(pack: PackToCheck): Promise<EntryReport> {
  return checks.run(pack.packId, async () => {
    const exported = await runPackExport({ ...pack, destination: scratchPath(pack, "entries") });
    if (!exported.ok) return blockedReport(exported, "This pack has no entries yet.");
    const { entries } = await readBack(pack.root, await readFile(exported.destination));
    const withoutIdentity = entries.filter(isNoAsset).filter(lacksIdentity);
    const { artwork: pairs, entryIssues: exportIssues } = exported;
    return {
      kind: "ok",
      pairs,
      issues: entryIssuesFrom({ pairs, exportIssues, withoutIdentity, drafts: [] }),
    };
  });
}

/** What a customer would get. Null until a check has passed. */
export async function readInstalledArchive({
  root,
  dataFolder,
  packId,
}: PackToCheck): Promise<InstalledArchivePreview | null> {
  // Any failed read answers null, not just a missing file.
  const bytes = await readFile(preparedArchivePath(dataFolder, packId)).catch(() => null);
  if (!bytes) return null;
  const { sha256, entries } = await readBack(root, bytes);
  // From asset id to picture path. An asset whose `file_path` is not text gets no row, so an entry
  // that links to it is shown with a null image.
  const pictures = new Map(
    entries.flatMap(({ type, id, frontmatter: { file_path } }) =>
      type === "asset" && isText(file_path) ? [[id, file_path] as const] : [],
    ),
  );
  return {
    sha256,
    entries: entries.filter(isNoAsset).map(({ type, id, schema, frontmatter }) => {
      const link = trimmedText(frontmatter[pictureFieldOf(schema) ?? ""]);
      // Takes the target out of a wiki link: `[[hera]]`, `[[hera|Queen]]` and `[[hera#top]]` all
      // give `hera`. The link must be the whole value; with other text around it there is no match
      // and the image is null.
      const hero = /^\[\[([^\]|#]+)(?:[#|][^\]]*)?\]\]$/.exec(link)?.[1];
      return { type, id, name: titleOf(frontmatter, id), image: pictures.get(trimmedText(hero)) ?? null };
    }),
  };
}

/**
 * `id` is the file name without `.md`. `schema` is the world's own as it is on disk now, not
 * something stored in the archive.
 */
interface ArchivedEntry {
  type: string;
  id: string;
  schema: Schema;
  frontmatter: FrontMatter;
}

interface ReadArchive {
  sha256: string;
  byteSize: number;
  manifest: Record<string, unknown>;
  entries: ArchivedEntry[];
  questions: string | null;
}

const isNoAsset = ({ type }: ArchivedEntry) => type !== "asset";
const lacksIdentity = ({ frontmatter }: ArchivedEntry) => !isText(frontmatter["object_uid"]);

/**
 * Joins two sources: the files come from the archive's bytes, the schemas from the world at
 * `root`. A Markdown file whose folder belongs to no schema is left out without a word.
 */
async function readBack(root: string, bytes: Buffer): Promise<ReadArchive> {
  const zip = await openPackZip(bytes);
  const schemas = new Map((await listSchemasFromDisk(root)).map((schema) => [schema.folder, schema]));
  const entries: ArchivedEntry[] = [];
  // Sorted, so that the samples and the order of types do not depend on how the zip lists its
  // files.
  for (const name of zip.names.toSorted()) {
    // `ships/argo.md` gives folder `ships` and id `argo`. Files at the top level, files more than
    // one folder deep, and those under `images/` or `relationships/` do not match.
    const [, folder = "", id = ""] = /^(?!images\/|relationships\/)([^/]+)\/([^/]+)\.md$/.exec(name) ?? [];
    const schema = schemas.get(folder);
    if (schema)
      entries.push({
        type: schema.id,
        id,
        schema,
        frontmatter: parseMarkdownUncached(await zip.text(name)).data,
      });
  }
  const manifest = mappingOrEmpty(yamlCompat.load(await zip.text(ARCHIVE_MANIFEST_NAME)));
  // The list of names is asked first, so that an absent file becomes null and questionBlockers
  // passes over it.
  const questions = zip.names.includes(WORLD_BUILDER_QUESTIONS_PATH)
    ? await zip.text(WORLD_BUILDER_QUESTIONS_PATH)
    : null;
  return { sha256: sha256OfBytes(bytes), byteSize: bytes.length, manifest, entries, questions };
}
