/** Our stores as deleting a world, and turning its history on, see them. Both live on floors below this one. */
import type { CollaborationRecords } from "../../world/removal/collaboration-records.ts";
import { listStagedBinaries, removeStagedBinariesForWorld, stagingDirIn } from "../proposals/staged-files.ts";
import { removeReviewCacheForWorld, reviewCacheDirIn } from "../review/review-file-cache.ts";
import { readPendingVerdicts } from "../verdicts/pending-verdicts.ts";
import { createBindingsPathIn, forgetCreateBindingsForWorld, readCreateBindings } from "./create-bindings.ts";
import { discardOutboxItemsForWorld, outboxPathIn, readOutboxFile } from "./outbox-store.ts";
import { forgetScopesAtRoot, readScopeReceipts, scopeReceiptPathIn } from "./scope-receipts.ts";
import { removeSentProposalsForWorld, sentProposalsIn } from "./sent-proposals.ts";

/**
 * The paths are worked out once, and each store is read or changed only when its method is called.
 */
export function localRecordsIn(dataFolder: string): CollaborationRecords {
  const receipts = scopeReceiptPathIn(dataFolder);
  const outbox = outboxPathIn(dataFolder);
  const sent = sentProposalsIn(dataFolder);
  const staging = stagingDirIn(dataFolder);
  const bindings = createBindingsPathIn(dataFolder);
  return {
    scopeReceipts: () => readScopeReceipts(receipts),
    async outboxItems() {
      // An outbox that cannot be read is reported as "damaged", never as an empty list, so the
      // caller can tell lost sight of proposals from having none.
      const load = await readOutboxFile(outbox);
      return "items" in load ? load.items : "damaged";
    },
    // They only add to what the outbox says of the proposals themselves, and that one is read strictly.
    stagedFiles: () => listStagedBinaries(staging).catch(() => []),
    // Unlike the staged files above, a failure here is passed on to the caller.
    createBindings: () => readCreateBindings(bindings),
    // Pending verdicts are looked up by the world's root, not in the data folder, so the caller
    // has to supply it.
    async verdictReports(root, worldUid) {
      const load = await readPendingVerdicts(root, worldUid);
      return load.state === "unreadable" ? "damaged" : load.queue.entries;
    },
    forgetScopesAtRoot: (worldUid, root) => forgetScopesAtRoot(receipts, worldUid, root),
    async discardOutboxItems(worldUid, accounts) {
      // The outbox goes first. If that fails, its failure is returned and the sent proposals stay
      // untouched; otherwise the result is that of the second removal.
      const removal = await discardOutboxItemsForWorld(outbox, worldUid, accounts);
      return removal.ok ? removeSentProposalsForWorld(sent, worldUid, accounts) : removal;
    },
    removeStagedFiles: (worldUid, accounts) => removeStagedBinariesForWorld(staging, worldUid, accounts),
    forgetCreateBindings: (worldUid, accounts) => forgetCreateBindingsForWorld(bindings, worldUid, accounts),
    // No accounts are taken: the review copies go for the world as a whole.
    removeReviewCopies: (worldUid) => removeReviewCacheForWorld(reviewCacheDirIn(dataFolder), worldUid),
  };
}
