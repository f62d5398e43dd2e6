/** What the page asks of the open world's git repository. The operations judge their arguments themselves. */
import { entryCalls } from "../../common/bridge/entries.ts";
import { draftsForFile, markDraft } from "../git/drafts.ts";
import { logForFile } from "../git/file-history.ts";
import { fileAtCommit } from "../git/historical-blob.ts";
import { commitPaths, getGitStatus, initRepo } from "../git/repository.ts";
import { restoreFileToCommit } from "../git/restore.ts";
import { buildSchemaFolderMaps } from "../schemas/schema-folder-maps.ts";
import { requireWorldRoot } from "./world-helpers.ts";
import type { BridgeRegistry } from "./registry.ts";

/**
 * Each handler looks up the open world at the moment of the call, so a repository is never
 * remembered from a world that was open before. The casts check nothing at run time; they only
 * satisfy the types.
 */
export function registerGitChannels(registry: BridgeRegistry): void {
  const calls = entryCalls;

  registry.handle(calls.gitStatus, () => getGitStatus(requireWorldRoot()));
  registry.handle(calls.gitInitRepo, async () => {
    const root = requireWorldRoot();
    // The status is read after the repository has been made, and from the same root, so the page
    // gets the new state without asking a second time.
    await initRepo(root);
    return getGitStatus(root);
  });
  registry.handle(calls.gitCommitPaths, (relativePaths, message) =>
    commitPaths(requireWorldRoot(), relativePaths as string[], message as string),
  );
  // The page may send null for no limit. It is turned into undefined, which is what a default
  // value in a called function would respond to.
  registry.handle(calls.gitLogForFile, (relativePath, limit) =>
    logForFile(requireWorldRoot(), relativePath as string, (limit ?? undefined) as number | undefined),
  );
  registry.handle(calls.gitFileAtCommit, (relativePath, hash) =>
    fileAtCommit(requireWorldRoot(), relativePath as string, hash as string),
  );
  registry.handle(calls.gitRestoreFileToCommit, async (relativePath, hash, expected) => {
    const root = requireWorldRoot();
    // The root is taken once and used for both the maps and the restore, so a change of world
    // during the wait cannot mix the folders of one world with the files of another.
    const maps = await buildSchemaFolderMaps(root);
    return restoreFileToCommit(root, relativePath as string, hash as string, expected as string, maps);
  });
  registry.handle(calls.gitMarkDraft, (relativePath, name) =>
    markDraft(requireWorldRoot(), relativePath as string, name as string),
  );
  registry.handle(calls.gitDraftsForFile, (relativePath) =>
    draftsForFile(requireWorldRoot(), relativePath as string),
  );
}
