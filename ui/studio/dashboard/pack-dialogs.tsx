/*
 * Asks for confirmation before a pack is archived or moved to the Bin. The dialogs change nothing
 * themselves: each hands the owner's answer to onConfirm, and the caller does the work. The
 * archive dialog first looks up the pack's product, to learn whether a live listing has to be
 * taken down. The delete dialog works out which entries are affected, words the consequences of
 * the tick box, and cannot be confirmed while AI is writing for the pack.
 */
import { useState } from "react";

import type { PackSummary } from "../../../common/studio/registry.ts";
import { usePackRegistryStore } from "../../store/pack-registry-store.ts";
import { FormDialog } from "../../widgets/form-dialog.tsx";
import { RetryButton } from "../../widgets/retry-button.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { Spinner } from "../../widgets/spinner.tsx";
import { TickBox } from "../../widgets/tick.tsx";
import { isRunning, useDraftRun } from "../draft-run/draft-run-store.ts";
import { useIsSuggesting } from "../drafting/suggestions.ts";
import { isLive, useProduct } from "../publishing/releases.ts";
import { packTitleOf, worldEntries } from "../shared/pack-saves.ts";
import { membersIn } from "../shared/studio-entries.ts";
import { packDeletionWords } from "./pack-actions.ts";

interface PackDialogProps {
  pack: PackSummary;
  onClose: () => void;
}

/**
 * The button waits until the lookup has answered or failed. A failed lookup does not block
 * archiving; the owner is warned that a listing, if there is one, stays.
 */
export function ArchiveDialog({
  pack,
  onClose,
  onConfirm,
}: PackDialogProps & { onConfirm: (liveUid: string | undefined) => void }) {
  const { value: product, problem, reload } = useProduct(pack.pack_id);
  // Undefined while the lookup runs, when no product is found, and when its release is not live.
  // archivePack takes undefined to mean that there is nothing to unlist.
  const liveUid = product?.kind === "found" && isLive(product.release) ? product.release.packUid : undefined;
  return (
    <FormDialog
      title={`Archive ${packTitleOf(pack)}?`}
      text="It leaves the packs you are working on. Its entries and files stay, and you can restore it at any time."
      actLabel="Archive"
      busyLabel="Archiving…"
      canAct={product !== undefined || problem !== null}
      onAct={() => onConfirm(liveUid)}
      onDismiss={onClose}
      testId="cs-archive"
    >
      {!product && !problem && <Spinner>Looking at the Marketplace…</Spinner>}
      {liveUid && (
        <SeverityNotice severity="warn">
          It is live in the Marketplace and will be unlisted. Its owners keep it.
        </SeverityNotice>
      )}
      {problem && (
        <SeverityNotice
          severity="warn"
          actions={<RetryButton className="hvk-button--small" onRetry={reload} />}
        >
          The Marketplace could not be asked. If this pack is listed there, it stays listed.
        </SeverityNotice>
      )}
    </FormDialog>
  );
}

export function DeleteDialog({
  pack,
  onClose,
  onConfirm,
}: PackDialogProps & { onConfirm: (choice: { withEntries: boolean }) => void }) {
  // Starts unticked, so the entries stay in the world unless the owner asks otherwise.
  const [withEntries, setWithEntries] = useState(false);
  const packs = usePackRegistryStore((state) => state.packs);
  // Called on a line of its own, because a hook placed behind the || below would be skipped
  // whenever a run is found, and React needs the same hooks at each render.
  const isSuggesting = useIsSuggesting(pack.pack_id);
  // Its next answer would be filed in the folder that has just gone.
  const hasRun = useDraftRun((run) => run.packId === pack.pack_id && isRunning(run)) || isSuggesting;
  const rows = membersIn(worldEntries(), pack.entry_ids);
  // Counts the entries that another pack lists too. If this pack holds A, B and C and another
  // holds B and D, the result is 1. The pack itself is left out of the comparison, or its own
  // entries would all count as shared.
  const shared = membersIn(
    rows,
    packs.flatMap((other) => (other.pack_id === pack.pack_id ? [] : other.entry_ids)),
  ).length;
  return (
    <FormDialog
      title={`Move ${packTitleOf(pack)} to the Bin?`}
      actLabel="Move to Bin"
      busyLabel="Moving…"
      refuseLabel="Keep"
      canAct={!hasRun}
      onAct={() => onConfirm({ withEntries })}
      onDismiss={onClose}
      testId="cs-delete"
    >
      {packDeletionWords(packTitleOf(pack), rows.length, { withEntries, shared }).map((sentence) => (
        <p key={sentence}>{sentence}</p>
      ))}
      {rows.length > 0 && (
        <TickBox checked={withEntries} onChange={setWithEntries}>
          Move its entries to the Bin too
        </TickBox>
      )}
      {hasRun && (
        <SeverityNotice severity="warn">
          Tavro AI is writing for this pack. Stop the run first, or wait for its answer.
        </SeverityNotice>
      )}
    </FormDialog>
  );
}
