/*
 * Runs the export of account data and draws its button and its outcome. The state lives in a
 * module-level store and not in a component, so `start` can finish after the card has been
 * unmounted. `start` writes the progress and then the answer there, and the components read both
 * through `useAccountExport`. The state belongs to one account: a change of user id resets it, and
 * an answer that arrives for an earlier account is dropped.
 */
import { create } from "zustand";

import type { AccountExportAnswer } from "../../../common/account/lifecycle.ts";
import { bridge } from "../../bridge/devadidov.ts";
import { sayIfElsewhere } from "../../services/notifications.ts";
import { Button } from "../../widgets/button.tsx";
import { ACCOUNT_ROUTES } from "../account-routes.ts";
import { useAccountStore } from "../account-store.ts";
import { AccountCard } from "../parts/account-card.tsx";
import { InlineAlert } from "../parts/notices.tsx";
import { LIFECYCLE_FAILURE_TEXTS } from "./lifecycle-texts.ts";
import { ShowInFolder } from "../../widgets/show-in-folder.tsx";

type AccountExport = ReturnType<typeof useAccountExport>;

interface ExportState {
  exporting: boolean;
  answer: AccountExportAnswer | null;
}

const NOT_ASKED: ExportState = { exporting: false, answer: null };
/** It takes a while, and says where the file went: both are there when the person comes back. */
const useExport = create<ExportState>()(() => NOT_ASKED);
// Ids are compared, not identity objects: a refresh puts a new object in place for the same
// person, and that must not wipe a finished export. Signing out counts as a change, because the id
// becomes undefined.
useAccountStore.subscribe(({ identity }, before) => {
  if (identity?.userId !== before.identity?.userId) useExport.setState(NOT_ASKED);
});

async function start(): Promise<void> {
  const account = useAccountStore.getState().identity?.userId;
  useExport.setState({ exporting: true, answer: null });
  // A rejected call is turned into an answer, so the lines below still run and `exporting` goes
  // back to false.
  const answer = await bridge()
    .accountExportData()
    .catch(() => ({ kind: "unreachable" }) as const);
  // Nothing needs resetting before this return, as the subscription above did that when the
  // account changed.
  if (useAccountStore.getState().identity?.userId !== account) return;
  useExport.setState({ exporting: false, answer });
  // Closing without a choice is no failure: no message is sent, and `ExportOutcome` draws nothing
  // for it either.
  if (answer.kind === "cancelled") return;
  sayIfElsewhere({
    kind: answer.kind === "ok" ? "account" : "problem",
    message:
      answer.kind === "ok"
        ? `Account data saved to ${answer.path}.`
        : `Your account data was not exported. ${FAILURE_TEXTS[answer.kind]}`,
    to: ACCOUNT_ROUTES.data,
  });
}

export const useAccountExport = () => ({ ...useExport(), start });

export function ExportButton({ exporting, start }: AccountExport) {
  return (
    <Button icon="download" busy={exporting} busyLabel="Exporting…" onClick={() => void start()}>
      Export account data
    </Button>
  );
}

/**
 * Read only when an export ends or is drawn, so it may stand below `start`. The spread comes
 * first, so the `write-failed` text here wins over one of the same key.
 */
const FAILURE_TEXTS = {
  ...LIFECYCLE_FAILURE_TEXTS,
  "write-failed":
    "The file could not be written there. Choose a folder that you can write to, outside your world.",
};

export function ExportOutcome({ answer }: AccountExport) {
  if (answer?.kind === "ok") {
    return (
      <>
        <p className="hvk-text" role="status">
          Account data saved to <span className="account-mono">{answer.path}</span>. This is the data your
          account holds with Fernhollow. Your worlds live on this machine and are exported from the Export
          page instead.
        </p>
        <div className="hvk-actions">
          <ShowInFolder path={answer.path} />
        </div>
      </>
    );
  }
  if (!answer || answer.kind === "cancelled") return null;
  return (
    <InlineAlert tone="error" title="Your account data was not exported" body={FAILURE_TEXTS[answer.kind]} />
  );
}

export function ExportCard() {
  const accountExport = useAccountExport();
  return (
    <AccountCard
      eyebrow="Export"
      title="Keep a copy of your account data"
      foot={<ExportButton {...accountExport} />}
    >
      <p className="hvk-text">
        One file with everything we hold about your account. Your worlds are not in it.
      </p>
      <ExportOutcome {...accountExport} />
    </AccountCard>
  );
}
