/** The questions that an install, an update and an uninstall put. Each screen that can start one mounts this once. */
import type { ReactNode } from "react";

import { AppDialog, DialogText } from "../../widgets/app-dialog.tsx";
import { Button } from "../../widgets/button.tsx";
import { Spinner } from "../../widgets/spinner.tsx";
import { useMarketplaceStore } from "../model/marketplace-store.ts";
import { usePackNames } from "../model/use-library.ts";
import { uninstallRefusal } from "../pack-words.ts";
import { SupportDialog } from "./support-dialog.tsx";
import { UninstallDialog } from "./uninstall-dialog.tsx";
import { UpdateDialog } from "./update-dialog.tsx";
import { updateRefusal } from "./update-review.ts";

/**
 * The three questions don't depend on each other. Each reads its own part of the marketplace store
 * and renders null while that part has nothing to ask, so a screen opens a dialog by changing the
 * store and passes nothing here. Because the state is shared, a second mount would draw the same
 * dialog twice.
 */
export function PackDialogs() {
  return (
    <>
      <SupportQuestion />
      <UpdateQuestion />
      <UninstallQuestion />
    </>
  );
}

/**
 * Put when an install needs answers first. The dialog stays for as long as the store holds the
 * ask, and both hooks run before the early return so that their order is the same in each render.
 */
function SupportQuestion() {
  const { installSupportAsk: ask, installing, installPack, dismissInstallSupportAsk } = useMarketplaceStore();
  const nameOf = usePackNames();
  if (!ask) return null;
  // Installing repeats the request for the pack and version held in the ask, this time with the
  // answers. The busy flag is set while an install of whatever pack is running, since the store's
  // value is only compared with null.
  return (
    <SupportDialog
      plan={ask.plan}
      packName={nameOf(ask.packUid)}
      isBusy={installing !== null}
      onInstall={(supportChoices) =>
        void installPack(ask.packUid, ask.version, { acknowledgedGameSystem: true, supportChoices })
      }
      onCancel={dismissInstallSupportAsk}
    />
  );
}

/**
 * Maps the state of the review to one dialog: a spinner, the plan, or a refusal. The same store
 * state serves updates and roll-backs.
 */
function UpdateQuestion() {
  const { updateReview: review, closeUpdateReview, previewUpdate, previewRollback } = useMarketplaceStore();
  const nameOf = usePackNames();
  // These two kinds show nothing. Returning here also narrows the union, so that packUid can be
  // read below.
  if (review.kind === "resting" || review.kind === "applied") return null;
  const { packUid } = review;
  const frame = { title: nameOf(packUid), onClose: closeUpdateReview };
  switch (review.kind) {
    case "previewing":
      return <Message {...frame} text={<Spinner>Comparing the pack with your world…</Spinner>} />;
    case "plan":
    case "applying":
      // Both kinds return the same element with the same key, so the answers survive the move from
      // plan to applying. A plan with another fingerprint remounts the dialog and drops answers
      // that belonged to the old one.
      return (
        <UpdateDialog
          key={review.plan.fingerprint}
          plan={review.plan}
          packName={frame.title}
          isBusy={review.kind === "applying"}
        />
      );
    case "refused":
      return <Message {...frame} text={updateRefusal(review.reason)} />;
    case "apply-refused": {
      const { direction, to_version } = review.plan;
      // The new preview keeps the direction of the refused plan. An update asks again for the same
      // target version, while a roll-back names only the pack.
      const recheck = () =>
        direction === "rollback" ? previewRollback(packUid) : previewUpdate(packUid, to_version);
      // For an interrupted update this is false, which React renders as nothing, so only Close is
      // offered.
      const action = review.reason !== "update-interrupted" && (
        <Button look="primary" onClick={() => void recheck()}>
          Re-check
        </Button>
      );
      return <Message {...frame} text={review.message ?? updateRefusal(review.reason)} action={action} />;
    }
  }
}

function UninstallQuestion() {
  const { uninstall, closeUninstall } = useMarketplaceStore();
  const nameOf = usePackNames();
  if (uninstall.kind === "resting" || uninstall.kind === "done") return null;
  const frame = { title: nameOf(uninstall.packUid), onClose: closeUninstall };
  switch (uninstall.kind) {
    case "checking":
      return <Message {...frame} text={<Spinner>Looking for what you have changed…</Spinner>} />;
    case "confirm":
    case "removing":
      // One branch for both kinds keeps the dialog mounted when the removal starts; only its busy
      // flag changes.
      return (
        <UninstallDialog
          plan={uninstall.plan}
          packName={frame.title}
          isBusy={uninstall.kind === "removing"}
        />
      );
    case "refused":
      // A message from the store wins over the general wording for the reason.
      return <Message {...frame} text={uninstall.message ?? uninstallRefusal(uninstall.reason)} />;
  }
}

interface MessageProps {
  title: string;
  text: ReactNode;
  action?: ReactNode;
  onClose: () => void;
}

/**
 * A plain notice for waiting and for refusals. Close comes first, and an action, if there is one,
 * follows it.
 */
function Message({ title, text, action, onClose }: MessageProps) {
  return (
    <AppDialog
      title={title}
      onClose={onClose}
      data-testid="pack-message"
      actions={
        <>
          <Button look="quiet" onClick={onClose}>
            Close
          </Button>
          {action}
        </>
      }
    >
      <DialogText>{text}</DialogText>
    </AppDialog>
  );
}
