import { useState } from "react";

import type { AccountExportAnswer } from "../../../common/account/lifecycle.ts";
import { bridge } from "../../bridge/devadidov.ts";
import { Button } from "../../widgets/button.tsx";
import { AccountCard } from "../parts/account-card.tsx";
import { InlineAlert } from "../parts/notices.tsx";
import { LIFECYCLE_FAILURE_TEXTS } from "./lifecycle-texts.ts";
import { ShowInFolder } from "../../widgets/show-in-folder.tsx";

type AccountExport = ReturnType<typeof useAccountExport>;

export function useAccountExport() {
  const [exporting, setExporting] = useState(false);
  const [answer, setAnswer] = useState<AccountExportAnswer | null>(null);
  async function start(): Promise<void> {
    setExporting(true);
    setAnswer(null);
    setAnswer(
      await bridge()
        .accountExportData()
        .catch(() => ({ kind: "unreachable" }) as const),
    );
    setExporting(false);
  }
  return { exporting, answer, start };
}

export function ExportButton({ exporting, start }: AccountExport) {
  return (
    <Button icon="download" busy={exporting} busyLabel="Exporting…" onClick={() => void start()}>
      Export account data
    </Button>
  );
}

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
