/**
 * Applies an update or a rollback that the person has looked at.
 *
 * The steps, and what the world holds if the power fails there:
 *   1. The plan is made again and must be the same.    The installed version.
 *   2. A safety copy of what may be replaced.           The installed version, and a part of that folder.
 *   3. One save, with the pack's new record in it.      The next opening has the one version or the other.
 *
 * The plan comes back from the page. It only says what the person was shown; nothing is written from it.
 */
import { isDeepStrictEqual } from "node:util";

import { parseSupportChoices } from "../../../common/packs/support.ts";
import {
  DISPOSITIONS_ALLOWED,
  type EntryDisposition,
  type PackUpdateDispositions,
  type PackUpdateEntryItem,
  type PackUpdateImageItem,
  type PackUpdateOutcome,
  type PackUpdatePlan,
} from "../../../common/packs/update.ts";
import { isValidPackUid, isValidPackVersion } from "../../../common/packs/vocabulary.ts";
import { isMapping, isOneOf, messageOf, ownValue } from "../../../common/unknown-values.ts";
import { worldWritePreview } from "../../disk/lineage-fence.ts";
import { persistBuiltCrossFamilyIntent } from "../../entries/cross-family/cross-family-landing.ts";
import { assetManifestRelativePath } from "../../formats/asset-manifest.ts";
import type { FolderMap } from "../../formats/entry-file-format.ts";
import { singletonPath } from "../../formats/singleton-keys.ts";
import { namespacedPackImagePath } from "../format/picture-paths.ts";
import { migratedSchemas } from "../import/import-landing.ts";
import { plannedSchemas } from "../import/import-preview.ts";
import { withFoldersFor } from "../install/tracked-entries.ts";
import { supportSurface } from "../landing/incoming-support.ts";
import { versionedPaths } from "../landing/pack-members.ts";
import { followedBy, isLeftUnfinished } from "../landing/refused-landing.ts";
import { createUpdateBackup } from "../landing/safety-copies.ts";
import { landAfterItsTypes } from "../landing/types-ahead.ts";
import { compareEntries, comparePictures } from "./three-way.ts";
import {
  type AnsweredUpdate,
  decidePackUpdateLocked,
  type PackUpdateDecision,
  PackUpdateRefusal,
} from "./update-decision.ts";
import { gather, type LocalFacts, type UpdateTarget } from "./update-facts.ts";

type Unchecked<Shape> = { readonly [Key in keyof Shape]?: unknown };
type Answers = Readonly<Record<string, unknown>>;

interface UpdateOptions {
  dataFolder: string;
  now?: Date;
}

export async function applyPackUpdate(
  root: string,
  plan: Unchecked<PackUpdatePlan>,
  answers: { entries: Answers; images: Answers; support?: unknown },
  { dataFolder, now: moment = new Date() }: UpdateOptions,
): Promise<PackUpdateOutcome> {
  const { pack_uid: packUid, to_version: version } = plan;
  const support = parseSupportChoices(answers.support);
  if (!isValidPackUid(packUid) || !isValidPackVersion(version) || support === null) {
    return { kind: "invalid-request" };
  }
  const world = await worldWritePreview(root);
  if (!world.writable) return { kind: "update-failed", message: world.message, restored: true };

  const direction = plan.direction === "rollback" ? "rollback" : undefined;
  const gathered = await gather(root, { packUid, version, dataFolder, direction }, migratedSchemas);
  if (gathered.kind !== "gathered") return gathered;
  const { target, local } = gathered;
  const entries = compareEntries(target, local).map(({ item }) => item);
  // The classes can change by themselves too: the entries of the archive are arranged for the world's game system.
  const isAsShown =
    plan.artifact_sha256 === target.sha256 &&
    plan.fingerprint === local.fingerprint &&
    isDeepStrictEqual(classesOf(plan.entries), classesOf(entries));
  if (!isAsShown) return { kind: "world-changed-since-preview" };
  const keys = unresolved(entries, comparePictures(target, local), answers);
  if (keys.length > 0) return { kind: "unresolved-conflicts", keys };
  // Every answer that the decision will look at was found to be one of its words.
  const dispositions = {
    entries: answers.entries,
    images: answers.images,
    support,
  } as PackUpdateDispositions;

  const backup = await createUpdateBackup(root, mutationSurface(target, local), moment);
  if (!backup.ok) return { kind: "backup-failed", message: backup.message };
  const answered = { target, fingerprint: local.fingerprint, dispositions, moment };
  return land(root, answered, foldersOf(target, local), backup.backupDir);
}

/**
 * The same decision for a caller that holds the locks of the world and of the asset manifest, and saves the update
 * together with changes of its own. No flow does that yet. Such a caller makes the safety copy, asks the person about
 * whatever needs an answer, and brings a world with a history the pack's new entry types first.
 */
export async function buildPackUpdateIntent(
  root: string,
  plan: PackUpdatePlan,
  dispositions: PackUpdateDispositions,
  { dataFolder, now: moment = new Date() }: UpdateOptions,
): Promise<
  ({ ok: true; typeToFolder: FolderMap } & PackUpdateDecision) | { ok: false; outcome: PackUpdateOutcome }
> {
  const request = { packUid: plan.pack_uid, version: plan.to_version, dataFolder };
  // To migrate the entry types here would wait for the lock that the caller holds.
  const gathered = await gather(root, request, plannedSchemas);
  if (gathered.kind !== "gathered") return { ok: false, outcome: gathered };
  const { target, local } = gathered;
  try {
    const answered = { target, fingerprint: plan.fingerprint, dispositions, moment };
    const decision = await decidePackUpdateLocked(root, answered);
    return { ok: true, typeToFolder: foldersOf(target, local), ...decision };
  } catch (error) {
    if (error instanceof PackUpdateRefusal) return { ok: false, outcome: error.outcome };
    throw error;
  }
}

/** A history refuses a map that names more types than its world has. */
function foldersOf({ archive }: UpdateTarget, { entries }: LocalFacts): FolderMap {
  const present = entries.flatMap(({ local, row }) => (local.state === "present" ? row : []));
  return withFoldersFor(present, archive.folders.typeToFolder);
}

function classesOf(items: unknown): unknown[][] {
  return (Array.isArray(items) ? items : [])
    .filter(isMapping)
    .map(({ key, classification }) => [key, classification]);
}

/** What needs an answer and has none, and what has one that it cannot take. */
function unresolved(
  entries: readonly PackUpdateEntryItem[],
  images: readonly PackUpdateImageItem[],
  answers: { entries: Answers; images: Answers },
): string[] {
  const openEntries = entries.filter(({ key, classification, blocking }) => {
    const answer = ownValue(answers.entries, key);
    const allowed: readonly EntryDisposition[] = DISPOSITIONS_ALLOWED[classification];
    return answer === undefined ? blocking : !isOneOf(allowed, answer);
  });
  const openImages = images.filter(({ file, blocking }) => blocking && !ownValue(answers.images, file));
  return [...openEntries.map(({ key }) => key), ...openImages.map(({ file }) => `image:${file}`)];
}

/** Every file that the update may replace or move to the Bin. */
function mutationSurface({ archive, packId, pictures }: UpdateTarget, local: LocalFacts): string[] {
  return [
    singletonPath("installed-packs"),
    assetManifestRelativePath,
    ...local.entries.map((entry) => entry.local.relativePath),
    ...[...pictures.keys()].flatMap((name) => local.pictures.get(name)?.path ?? []),
    // A picture may lie in the pack's own folder although the asset manifest has lost its row.
    ...archive.image_paths.map((path) => namespacedPackImagePath(packId, path)),
    ...supportSurface(archive.support),
  ];
}

async function land(
  root: string,
  update: AnsweredUpdate,
  typeToFolder: FolderMap,
  backupDir: string,
): Promise<PackUpdateOutcome> {
  const underLock: { decision?: PackUpdateDecision; refusal?: PackUpdateOutcome } = {};
  const outcome = await landAfterItsTypes(root, update.target.archive, () =>
    persistBuiltCrossFamilyIntent(
      root,
      async () => {
        try {
          underLock.decision = await decidePackUpdateLocked(root, update);
          return { ok: true, intent: underLock.decision.intent };
        } catch (error) {
          if (error instanceof PackUpdateRefusal) underLock.refusal = error.outcome;
          return { ok: false, status: "unpreparable", error: messageOf(error) };
        }
      },
      typeToFolder,
    ),
  );
  if (outcome.ok) {
    const record = underLock.decision?.record();
    if (!record) throw new Error("the new installed-pack record was not produced");
    return { kind: "updated", record, backupDir, staged: versionedPaths(outcome.results) };
  }
  if (underLock.refusal) return underLock.refusal;
  if (!(await isLeftUnfinished(root, outcome))) {
    const unchanged = "Nothing from this update was written; the installed version is unchanged.";
    return { kind: "update-failed", message: followedBy(outcome.error, unchanged), restored: true };
  }
  const unfinished =
    outcome.status === "interrupted-recoverable"
      ? "The update did not finish; Tavro kept its recovery record and will finish or refuse the WHOLE update when this world is next opened."
      : "This update did not finish cleanly; Tavro kept its recovery record and will resolve it when this world is next opened.";
  return { kind: "update-interrupted", message: followedBy(outcome.error, unfinished), backupDir };
}
