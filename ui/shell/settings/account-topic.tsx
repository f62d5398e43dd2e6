/*
 * Stacks the account, crash report, cost and connection parts, and ends with facts about the build
 * that can be copied.
 */
import { useState } from "react";

import { AccountPanel } from "../../account/account-panel.tsx";
import { ConnectionsSection } from "../../discord/connections-section.tsx";
import { Button } from "../../widgets/button.tsx";
import { Facts } from "../../widgets/facts.tsx";
import { buildInfoRows, readBuildInfo } from "./build-info.ts";
import { CostRateRow } from "./cost-rate-row.tsx";
import { CrashReportsToggle } from "./crash-reports-toggle.tsx";

export function AccountTopic() {
  return (
    <>
      <AccountPanel />
      <CrashReportsToggle />
      <CostRateRow />
      <ConnectionsSection />
      <BuildSection />
    </>
  );
}

function BuildSection() {
  // Read once, when the section first appears, so the rows shown and the text copied come from the
  // same reading.
  const [{ rows, copyText }] = useState(() => buildInfoRows(readBuildInfo(), "en-GB"));
  const [isCopied, setCopied] = useState(false);
  const copy = async () => {
    await navigator.clipboard.writeText(copyText);
    // Set only after the clipboard has taken the text, and kept until the section goes away.
    setCopied(true);
  };
  return (
    <section className="settings__part settings__build">
      <h2 className="hvk-heading">This build</h2>
      <Facts facts={rows} />
      <Button icon={isCopied ? "check" : "copy"} onClick={() => void copy()}>
        {isCopied ? "Copied" : "Copy for support"}
      </Button>
    </section>
  );
}
