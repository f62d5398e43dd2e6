/*
 * Confirms the removal of a pack by spelling out its uninstall plan: what goes to the Bin, which
 * entries and pictures stay, and why. The plan is fixed by the time it arrives here, so the person
 * can only accept it or keep the pack. Entry names come from the world store under the spoiler
 * threshold, and the marketplace store tells whether the installed version is still downloaded.
 * Confirming calls the store, whose state then reaches this dialog as the busy flag.
 */
import { counted } from "../../../common/display-words.ts";
import type { EntryKeptReason, PackUninstallPlan } from "../../../common/packs/installed.ts";
import { shownEntryName } from "../../store/rules/visible-entries.ts";
import { useSpoilerThreshold } from "../../store/use-visible-entries.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { AppDialog, DialogText } from "../../widgets/app-dialog.tsx";
import { Button } from "../../widgets/button.tsx";
import { humanizeLabel } from "../../widgets/labels.ts";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { cachedVersionsOf } from "../model/marketplace-model.ts";
import { useMarketplaceStore } from "../model/marketplace-store.ts";
import { binnedInWords } from "../pack-words.ts";
import { ChoiceRow } from "./support-choices.tsx";

/**
 * The Record type makes the compiler demand a sentence for each reason, so a new one can't be
 * shown without words.
 */
const KEPT_BECAUSE: Record<EntryKeptReason, string> = {
  edited: "You have edited it.",
  "in-use": "Another entry or pack still needs it, or Tavro cannot tell.",
  "not-the-pack-object": "It is no longer the entry that the pack brought.",
  unreadable: "Tavro cannot read its file.",
};

interface UninstallDialogProps {
  plan: PackUninstallPlan;
  packName: string;
  isBusy: boolean;
}

export function UninstallDialog({ plan, packName, isBusy }: UninstallDialogProps) {
  // The actions are read once without subscribing, so changes elsewhere in the marketplace store
  // don't render this dialog again through this line.
  const { confirmUninstall, closeUninstall } = useMarketplaceStore.getState();
  // Entries and threshold feed the lookup of names below. Where it gives no name, the row shows a
  // readable form of the id instead.
  const entries = useWorldStore((world) => world.entries);
  const threshold = useSpoilerThreshold();
  // It has to be the installed version: with 1.2.0 installed and only 1.3.0 downloaded, this is
  // false and the notice about staying pictures appears. The selector returns a boolean, so the
  // dialog renders again only when the answer flips.
  const hasDownload = useMarketplaceStore(({ cached }) =>
    cachedVersionsOf(cached, plan.pack_uid).includes(plan.installed_version),
  );
  // Counts entries, pictures and relationships together. A falsy result selects the sentence
  // saying that nothing goes to the Bin.
  const binned = binnedInWords(plan.remove.length, plan.images.length, plan.relationships.length);
  // Focus is marked for the button that keeps the pack, so the destructive one has to be picked on
  // purpose. While the removal runs, closing is off. Kept entries are keyed by their path, and
  // each section or notice appears only if the plan gives cause for it.
  return (
    <AppDialog
      alert
      eyebrow="Uninstall pack"
      title={packName}
      onClose={isBusy ? undefined : closeUninstall}
      data-testid="pack-uninstall"
      actions={
        <>
          <Button look="quiet" disabled={isBusy} onClick={closeUninstall} data-autofocus>
            Keep the pack
          </Button>
          <Button
            look="danger-primary"
            busy={isBusy}
            busyLabel="Uninstalling…"
            onClick={() => void confirmUninstall()}
            data-testid="pack-uninstall-confirm"
          >
            Uninstall
          </Button>
        </>
      }
    >
      <DialogText>
        {binned
          ? `${binned} will go to the Bin, from where you can restore them together.`
          : "Nothing goes to the Bin. This world only stops counting the pack as installed."}
      </DialogText>
      <div className="hvk-dialog__form packs-review">
        {plan.kept.length > 0 && (
          <section>
            <h3 className="hvk-eyebrow">Stays in your world</h3>
            {plan.kept.map(({ entry_id: id, entry_type: type, relative_path, reason }) => (
              <ChoiceRow
                key={relative_path}
                name={shownEntryName(entries, id, threshold, type) ?? humanizeLabel(id)}
                note={KEPT_BECAUSE[reason]}
              />
            ))}
          </section>
        )}
        {plan.images_kept.length > 0 && (
          <p className="hvk-note">
            {`${counted(plan.images_kept.length, "picture")} will stay: changed, still in use, or not readable.`}
          </p>
        )}
        {!hasDownload && (
          <SeverityNotice severity="info">
            This version’s download is not on this computer, so the pictures and relationships that the pack
            brought stay. Download it first to take them out too.
          </SeverityNotice>
        )}
        {plan.untracked_entries_possible && (
          <SeverityNotice severity="warn">
            Not all that this pack brought was recorded, so more of its entries may stay.
          </SeverityNotice>
        )}
      </div>
    </AppDialog>
  );
}
