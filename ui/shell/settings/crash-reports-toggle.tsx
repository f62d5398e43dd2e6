/*
 * Lets the user switch crash reports on or off over the bridge, and says when this copy cannot
 * send them. The status is read after mounting, and the switch stays disabled until that read has
 * succeeded or failed. A choice shows at once, then gives way to what the bridge answers, or to
 * the former status if saving fails.
 */
import { useEffect, useState } from "react";

import type { CrashReportingStatus } from "../../../common/bridge/settings.ts";
import { bridgeIfPresent } from "../../bridge/devadidov.ts";
import { SettingRow } from "../../widgets/setting-row.tsx";
import { Switch } from "../../widgets/tick.tsx";
import { sayIfNotKept } from "./settings-saving.ts";

export function CrashReportsToggle() {
  const core = bridgeIfPresent();
  const [status, setStatus] = useState<CrashReportingStatus>();
  useEffect(() => {
    // A failed read counts as enabled but not configured, so the switch becomes usable and the
    // note about a copy that is not set up appears.
    core?.getCrashReporting().then(setStatus, () => setStatus({ enabled: true, configured: false }));
  }, [core]);
  if (!core) return <p className="hvk-text">Crash reports are set in the desktop app.</p>;

  function choose(enabled: boolean): void {
    if (!core || !status) return;
    setStatus({ ...status, enabled });
    const saving = core.setCrashReporting(enabled);
    // Here status is still the value from before the click, because setStatus does not alter the
    // variable of this render, so a rejected save restores it.
    saving.then(setStatus, () => setStatus(status));
    sayIfNotKept("Sending crash reports", saving);
  }

  return (
    <SettingRow
      title="Send crash reports"
      htmlFor="settings-crash-reporting"
      data-testid="settings-crash-reporting"
      note={
        <>
          When something in Tavro breaks, a report tells us where in the program it happened. It holds nothing
          that you wrote.
          {status?.configured === false && (
            <span className="hvk-line" data-testid="settings-crash-reporting-unconfigured">
              This copy of Tavro is not set up to send reports, so none are sent. Your choice is still saved.
            </span>
          )}
        </>
      }
    >
      <Switch
        id="settings-crash-reporting"
        checked={status?.enabled ?? true}
        disabled={!status}
        onChange={choose}
        data-testid="settings-crash-reporting-toggle"
      />
    </SettingRow>
  );
}
