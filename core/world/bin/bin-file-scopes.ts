/** Which files without an identity can go to the Bin, and what exactly one removal of them takes. */
import { placeOfFile, placesInText } from "../../../common/hidden-pictures.ts";
import { PACK_ID_RE } from "../../../common/packs/vocabulary.ts";
import { type AuthoringRemovalPlan, PACKS_FOLDER, planAuthoringRemovalLocked } from "./authoring-removal.ts";
import { campaignFileRelativePath, CampaignPathRefused } from "./campaign-paths.ts";
import type { AuthoringScope, FileScope } from "../../saving/cross-family-types.ts";
import type { FolderMap } from "../../formats/entry-file-format.ts";
import { identityFamilyOf } from "../occupancy/identity-families.ts";
import { type BinRefusal, refuse } from "./bin-planning.ts";
import { single, digestOf, type FileProof } from "./file-proofs.ts";

/**
 * Used below the world's root and, with the same relative path, inside a pack's folder.
 */
export const BRIEFS_FOLDER = "_author/briefs";
/**
 * The id becomes a file name. With no slash allowed and no dot at the start, it stays one path
 * segment and cannot climb out of the briefs folder.
 */
const BRIEF_ENTRY_ID_RE = /^[A-Za-z0-9][A-Za-z0-9_.-]*$/;

/** Everything a removal takes. */
export interface ScopeFiles {
  /**
   * Tells this result apart from a `BinRefusal`, so callers test `ok` before they use the files.
   */
  ok: true;
  /** What the removal is named by. */
  path: string;
  files: FileProof[];
  /** Folders that are empty afterwards, deepest first. */
  dirs: string[];
}

// ---- Pictures and attachments ------------------------------------------------------------------------------

/** Why no asset entry may take this file along to the Bin; null when it may. */
export function assetFileProblem(value: unknown, folderToType: FolderMap): string | null {
  // The value may come from an entry's own data, hence `unknown`: anything but a string with
  // visible characters is refused here.
  if (typeof value !== "string" || value.trim() === "") return "an asset file names a world path";
  const path = worldPathOf(value);
  const segments = path.split("/");
  // An empty segment stands for a leading, doubled or trailing slash: `/a.png` splits into an
  // empty segment and `a.png`. Backslashes were turned before the split, so `a\..\b.png` is caught
  // by its `..` as well.
  const leavesWorld = segments.some(
    (segment) => segment === "" || segment === "." || segment === ".." || segment.includes("\0"),
  );
  // A Windows drive passes the segment test, since `C:/a.png` splits into `C:` and `a.png`, and so
  // needs a test of its own.
  if (leavesWorld || /^[A-Za-z]:/.test(path)) return `${path} is not a world path`;
  // The world's own files, and those of the application and of packs.
  if (/^[._]/.test(segments[0]!)) return `${path} is not an asset file a deletion may take`;
  // The case is ignored, so `Notes.MD` is kept out just like `notes.md`.
  if (path.toLowerCase().endsWith(".md")) return `${path} is an Entry, not an asset file`;
  return identityFamilyOf(path, folderToType) ? `${path} is a world object, not an asset file` : null;
}

/** The file that may travel with its asset entry, or null. One mention in any other entry keeps it where it is. */
export function assetCompanionOf(
  filePath: unknown,
  otherEntries: readonly unknown[],
  folderToType: FolderMap,
): string | null {
  // Once this check has passed, the value is known to be a string, which is what the cast on the
  // next line relies on.
  if (assetFileProblem(filePath, folderToType) !== null) return null;
  const path = worldPathOf(filePath as string);
  const place = placeOfFile(path);
  // `otherEntries` must not contain the asset's own entry, because its mention of the file would
  // keep the file in place.
  return otherEntries.some((entry) => mentions(entry, place)) ? null : path;
}

/**
 * Searches strings at any depth of arrays and objects. Only values are looked at, not property
 * names, and the data must be free of cycles, since the recursion keeps no record of where it has
 * been.
 */
function mentions(value: unknown, place: string): boolean {
  if (typeof value === "string") return placesInText(value).includes(place);
  if (typeof value !== "object" || value === null) return false;
  return Object.values(value).some((part) => mentions(part, place));
}

/**
 * The check and the path that is used later both go through this function, so what is taken is the
 * spelling that was judged: ` art\elf.png ` becomes `art/elf.png` in both.
 */
function worldPathOf(value: string): string {
  return value.trim().replaceAll("\\", "/");
}

// ---- Scopes ------------------------------------------------------------------------------------------------

export async function scopeFiles(
  root: string,
  scope: FileScope,
  folderToType: FolderMap,
): Promise<ScopeFiles | BinRefusal> {
  // The scope can arrive unchecked despite its type; without this test, reading `kind` of null
  // would throw instead of refusing.
  if (typeof scope !== "object" || scope === null) {
    return refuse("invalid-intent", "a file Bin names what it takes");
  }
  if (isAuthoringScope(scope)) {
    const planning = await planAuthoringRemovalLocked(root, scope);
    // A refusal already has the right shape and is passed on as it is; only a finished plan is
    // converted.
    return planning.ok ? filesOfAuthoring(planning.plan) : planning;
  }
  const named = pathOfScope(scope, folderToType);
  if ("problem" in named) return refuse("invalid-intent", named.problem);
  const { path } = named;
  const files: FileProof[] = [];
  // `single` reports trouble through its result and a found file through `files`. No problem
  // together with an empty list therefore means that the file is gone, which is answered as stale
  // below.
  const problem = await single(root, path, files);
  if (problem !== null) return refuse(problem.status, `${problem.problem}; nothing was moved to the Bin`);
  if (files.length > 0) return { ok: true, path, files, dirs: [] };
  return refuse("editor-stale", `${path} no longer exists; nothing was moved to the Bin`);
}

function isAuthoringScope(scope: FileScope): scope is AuthoringScope {
  return scope.kind === "pack-folder" || scope.kind === "root-author-marker";
}

function filesOfAuthoring(plan: AuthoringRemovalPlan): ScopeFiles | BinRefusal {
  const { rootRelativePath: path, files, dirs } = plan;
  // An authoring plan may succeed with no files, for instance for a pack folder that does not
  // exist. That is refused here, as a Bin item without files would have nothing to bring back.
  return files.length > 0
    ? { ok: true, path, files, dirs }
    : refuse("editor-stale", `${path} holds nothing to move to the Bin`);
}

function pathOfScope(
  scope: Exclude<FileScope, AuthoringScope>,
  folderToType: FolderMap,
): { path: string } | { problem: string } {
  switch (scope.kind) {
    case "asset-file": {
      const problem = assetFileProblem(scope.path, folderToType);
      return problem === null ? { path: worldPathOf(scope.path) } : { problem };
    }
    case "brief": {
      const { entryId, packId } = scope;
      if (typeof entryId !== "string" || !BRIEF_ENTRY_ID_RE.test(entryId)) {
        return { problem: "a brief is named by its Entry id" };
      }
      // Without a pack, the brief `elf` lies at `_author/briefs/elf.yaml`; with the pack `elves`
      // it lies at `_packs/elves/_author/briefs/elf.yaml`.
      if (packId === undefined) return { path: `${BRIEFS_FOLDER}/${entryId}.yaml` };
      if (typeof packId !== "string" || !PACK_ID_RE.test(packId)) {
        return { problem: "a brief's pack is named by its pack id" };
      }
      return { path: `${PACKS_FOLDER}/${packId}/${BRIEFS_FOLDER}/${entryId}.yaml` };
    }
    case "campaign-file":
      try {
        return { path: campaignFileRelativePath(scope.worldUid, scope.campaignUid) };
      } catch (error) {
        // Only a refused path is turned into an answer; any other error is unexpected and goes on
        // to the caller.
        if (!(error instanceof CampaignPathRefused)) throw error;
        return { problem: "a campaign is named by its world and campaign ids" };
      }
    default:
      // `satisfies never` makes the compiler complain when a new kind has no case above, while the
      // text still answers an unknown kind that arrives at run time.
      return {
        problem: `'${String((scope satisfies never as { kind: unknown }).kind)}' is not something a file Bin takes`,
      };
  }
}

/** What a removal of this scope presents as `expected`; null when there is nothing that it could take now. */
export async function fileTrashToken(
  root: string,
  scope: FileScope,
  folderToType: FolderMap,
): Promise<string | null> {
  // Uses the same gathering and digest as the planning of the removal, so both give one token for
  // unchanged files. Each refusal becomes null here, and its reason is lost.
  const found = await scopeFiles(root, scope, folderToType);
  return found.ok ? digestOf(found.files) : null;
}
