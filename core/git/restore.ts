/**
 * Brings one entry back to an earlier version. It lands as an ordinary save, so every rule of a save holds for it: it
 * replaces only the very bytes the person was looking at, it never gives the entry another identity, and it is decided
 * inside the world's lock. No file is removed here and no commit is made.
 */
import type { GitRestoreRefusal, GitRestoreResult } from "../../common/git.ts";
import type { ByteToken, PersistenceStatus } from "../../common/persistence.ts";
import { messageOf, ownValue } from "../../common/unknown-values.ts";
import { entryByteHash, isContentToken } from "../disk/byte-token.ts";
import { persistBuiltCrossFamilyIntent } from "../entries/cross-family/cross-family-landing.ts";
import type { CrossFamilyIntent } from "../saving/cross-family-types.ts";
import { type FolderMap } from "../formats/entry-file-format.ts";
import { parseMarkdownUncached } from "../../common/markdown-text.ts";
import { decodeUtf8Strictly } from "../base/utf8-text.ts";
import { resolveInsideRoot } from "../disk/world-file-access.ts";
import { listSchemasFromDisk } from "../formats/entry-types/schema-store.ts";
import { readPriorBytes } from "../disk/prior-bytes.ts";
import { COMMIT_ID_RE, resolveCommitOid } from "./commit-questions.ts";
import { historicalBlob } from "./historical-blob.ts";
import { toRepoPath } from "./repository.ts";
import { restorePathProblem } from "./restore-path.ts";

/**
 * Both directions are needed: one finds the type for a folder, the other confirms that this type
 * is written to that same folder.
 */
export interface FolderMaps {
  folderToType: FolderMap;
  typeToFolder: FolderMap;
}

/**
 * A path that passed `classifyGitRestoreTarget`. For "places/Old Harbour.md" the type is "place"
 * and the id "Old Harbour".
 */
export interface GitRestoreTarget {
  ok: true;
  type: string;
  /** The file's name without `.md`. */
  id: string;
  /** With `/` between the parts. */
  relativePath: string;
}

/**
 * What was decided before anything is written. `commit` is the full id even if a short one was
 * asked for. "unchanged" carries the token of the present file, because no landing will supply
 * one.
 */
export type GitRestorePlan =
  | { ok: true; kind: "unchanged"; relativePath: string; commit: string; token: ByteToken }
  | { ok: true; kind: "restore"; relativePath: string; commit: string; intent: CrossFamilyIntent }
  | GitRestoreRefusal;

/** What a refusal calls a file, by the folder it lies in. */
const NON_ENTRY_TOPS: Readonly<Record<string, string>> = {
  _schemas: "an entry type",
  calendars: "a calendar",
  _enums: "a pick list",
  relationships: "a relationship file",
  languages: "a language or vocabulary file",
  _config: "a world configuration file",
  _world: "world metadata (the world manifest or asset manifest)",
  images: "an image",
  attachments: "an attachment",
  _packs: "a pack-authoring file",
  _author: "a pack-authoring draft",
  ".trash": "an item in the Bin",
};

/** What a refused save means for a restore. */
const KINDS: Partial<Record<PersistenceStatus, GitRestoreRefusal["kind"]>> = {
  "editor-stale": "changed-since-opened",
  "target-conflict": "identity-mismatch",
  "recovery-pending": "recovery-pending",
  "lineage-active-fenced": "lineage-active",
  "interrupted-recoverable": "restore-interrupted",
};

/**
 * The landing function calls back with the locked root, and only then does `buildGitRestoreIntent`
 * read the file and the history. The callback also leaves its plan in `plan`, since the outcome of
 * a save does not carry the refusal's kind or the commit id that the answer needs.
 */
export async function restoreFileToCommit(
  root: string,
  relativePath: string,
  hash: string,
  expected: ByteToken,
  maps?: FolderMaps,
): Promise<GitRestoreResult> {
  // Before any history is read, and before anybody has to wait for a lock.
  const pathProblem = await restorePathProblem(root, relativePath);
  if (pathProblem !== null) return refused("unsafe-path", pathProblem);
  // The landing takes `typeToFolder` as an argument, so the maps must be known before the callback
  // runs.
  const { folderToType, typeToFolder } = maps ?? (await liveFolderMaps(root));

  let plan: GitRestorePlan | undefined;
  const outcome = await persistBuiltCrossFamilyIntent(
    root,
    async (lockedRoot) => {
      plan = await buildGitRestoreIntent(lockedRoot, relativePath, hash, expected, {
        folderToType,
        typeToFolder,
      });
      if (!plan.ok) return { ok: false, status: "unpreparable", error: plan.reason };
      // A null intent stands for "unchanged": the file already holds the wanted text.
      return { ok: true, intent: plan.kind === "restore" ? plan.intent : null };
    },
    typeToFolder,
  );

  // This has to come before the look at `outcome`. The callback reports its own refusals as
  // "unpreparable", which `KINDS` does not list, so "not-live", for example, would turn into
  // "restore-failed".
  if (plan?.ok === false) return plan;
  if (!outcome.ok) return refused(KINDS[outcome.status] ?? "restore-failed", outcome.error);
  if (!plan) throw new Error("the restore landed without a plan");
  if (plan.kind === "unchanged") return plan;
  const { relativePath: restoredPath, commit, intent } = plan;
  // The intent holds exactly one member, so the first result belongs to the restored entry.
  const token = outcome.results[0]?.token;
  const [member] = intent.members;
  if (token === undefined || member?.family !== "entry" || member.restoreBytes === undefined) {
    throw new Error("the restore landed without its entry");
  }
  // The landed bytes are compared with the historical ones by hash. A version without `object_uid`
  // lands with the entry's own added, so the hashes differ and this is true; a version landed byte
  // for byte gives false.
  const identityCarriedForward = token !== entryByteHash(member.restoreBytes);
  return { ok: true, kind: "restored", relativePath: restoredPath, commit, token, identityCarriedForward };
}

/** Decides the restore from what the disk and the history hold now. It writes nothing. */
export async function buildGitRestoreIntent(
  root: string,
  relativePath: string,
  commit: string,
  expected: ByteToken,
  { folderToType, typeToFolder }: FolderMaps,
): Promise<GitRestorePlan> {
  const target = await classifyGitRestoreTarget(root, relativePath, folderToType, typeToFolder);
  if (!target.ok) return target;
  const file = target.relativePath;

  let current: string | null;
  try {
    current = await readPriorBytes(resolveInsideRoot(root, file));
  } catch (error) {
    return refused("restore-failed", `${file} could not be read (${messageOf(error)})`);
  }
  // A missing file is refused, not created, so a restore cannot bring back a removed entry by a
  // second route.
  if (current === null) {
    return refused(
      "not-live",
      `${file} is not in the world now. A removed Entry comes back from the Bin; then its history can be restored.`,
    );
  }
  const token = entryByteHash(current);
  // A missing or malformed token gets its own answer, because here nothing is known about whether
  // the file changed.
  if (!isContentToken(expected)) {
    return refused(
      "changed-since-opened",
      "the restore did not say which version of the Entry it was opened on, so it is not applied",
    );
  }
  if (expected !== token) {
    return refused(
      "changed-since-opened",
      `${file} changed after the history was opened. Nothing was restored. Reopen the history and try again.`,
    );
  }

  // Tested before Git is asked, so a name such as "HEAD" is not resolved. The type is checked as
  // well, because `test` would first turn another value into text.
  if (typeof commit !== "string" || !COMMIT_ID_RE.test(commit)) {
    return refused("invalid-commit", "that is not a commit id (hexadecimal only)");
  }
  // From here on the full id is used, so a short id that was given does not reach the plan or the
  // intent.
  const oid = await resolveCommitOid(root, commit);
  if (oid === null) return refused("invalid-commit", `commit ${commit} is not in this world's history`);

  const version = await readVersion(root, oid, file);
  if (!version.ok) return version;
  const { text } = version;
  // Compared before parsing: a version with broken YAML that equals the present file counts as
  // unchanged, not as unreadable.
  if (text === current) return { ok: true, kind: "unchanged", relativePath: file, commit: oid, token };
  const { data, content, parseErrors } = parseMarkdownUncached(text);
  if (parseErrors.length > 0) {
    return refused(
      "historical-unreadable",
      `${file} at commit ${shortOf(oid)} has YAML Tavro cannot read (${parseErrors.join("; ")})`,
    );
  }
  // The version travels in two forms: parsed, as `frontmatter` and `body`, and as the exact text
  // in `restoreBytes`, which `restoreFileToCommit` later needs for its hash comparison. `expected`
  // ties the save to the bytes read above.
  const intent: CrossFamilyIntent = {
    intent: `Restore ${file} to its version at Git commit ${oid}`,
    subsystem: "git-restore",
    members: [
      {
        family: "entry",
        type: target.type,
        id: target.id,
        frontmatter: data,
        body: content,
        restoreBytes: text,
        expected: token,
        derivation: "authored",
        producedBy: "historical",
      },
    ],
  };
  return { ok: true, kind: "restore", relativePath: file, commit: oid, intent };
}

/**
 * Keeps apart three ways to fail: no file at that commit, a blob that cannot be used for the
 * reason in its `detail`, and bytes that are not UTF-8.
 */
async function readVersion(
  root: string,
  oid: string,
  file: string,
): Promise<{ ok: true; text: string } | GitRestoreRefusal> {
  const version = `${file} at commit ${shortOf(oid)}`;
  const blob = await historicalBlob(root, oid, file);
  if (blob.kind === "absent") {
    return refused(
      "historical-absent",
      `${file} was not saved under this file name at commit ${shortOf(oid)}. A version from before its file name changed can be looked at, not restored, and restoring a version where it did not exist would delete it, which history restore never does. Nothing was changed.`,
    );
  }
  if (blob.kind !== "present") {
    return refused("historical-unreadable", `${version} cannot be restored: ${blob.detail}`);
  }
  // A lenient decoder would put replacement characters in place of bad bytes, and a restore would
  // then write those into the world.
  try {
    return { ok: true, text: decodeUtf8Strictly(blob.bytes, file) };
  } catch {
    return refused("historical-unreadable", `${version} is not text, so it is not an Entry version`);
  }
}

/** Only an entry at the one path that the application itself would write it to can be restored. */
export async function classifyGitRestoreTarget(
  root: string,
  relativePath: string,
  folderToType: FolderMap,
  typeToFolder: FolderMap,
): Promise<GitRestoreTarget | GitRestoreRefusal> {
  // `restoreFileToCommit` has checked this already, but a link may have appeared while it waited
  // for the lock.
  const pathProblem = await restorePathProblem(root, relativePath);
  if (pathProblem !== null) return refused("unsafe-path", pathProblem);

  const file = toRepoPath(relativePath);
  const segments = file.split("/");
  const [folder = "", fileName = ""] = segments;
  // `ownValue` keeps a folder named "constructor" from matching what each object inherits.
  const type = ownValue(folderToType, folder);
  // The ending must be lower-case ".md". A file named just ".md" gives an empty id, which is
  // refused below.
  const id = fileName.endsWith(".md") ? fileName.slice(0, -".md".length) : "";
  if (segments.length === 2 && type !== undefined && id !== "" && !id.includes("\\")) {
    // The way back from type to folder must give the same path. If two folders claim one type,
    // only the folder that `typeToFolder` holds passes.
    const ownFolder = ownValue(typeToFolder, type);
    if (`${ownFolder}/${id}.md` === file) return { ok: true, type, id, relativePath: file };
  }

  const known = ownValue(NON_ENTRY_TOPS, folder);
  // "readme.md" has one segment and is called a file at the world root; "places/sub/x.md" has
  // three and is "not an Entry".
  const what = known ?? (segments.length === 1 ? "a file at the world root" : "not an Entry");
  return refused("unsupported-target", `${file} is ${what}; restoring from history restores Entries only`);
}

/** Which folder holds which type of entry, as the world's own entry types say now. */
export async function liveFolderMaps(root: string): Promise<FolderMaps> {
  // If two entry types share a folder or an id, the later one in the list wins in the map keyed by
  // it.
  const schemas = await listSchemasFromDisk(root);
  return {
    folderToType: Object.fromEntries(schemas.map(({ folder, id }) => [folder, id])),
    typeToFolder: Object.fromEntries(schemas.map(({ folder, id }) => [id, folder])),
  };
}

/**
 * For messages only; plans and results carry the full id.
 */
const shortOf = (oid: string): string => oid.slice(0, 7);

function refused(kind: GitRestoreRefusal["kind"], reason: string): GitRestoreRefusal {
  return { ok: false, kind, reason };
}
