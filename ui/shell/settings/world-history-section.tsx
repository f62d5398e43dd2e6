import { useEffect, useState } from "react";

import type { GitStatus } from "../../../common/git.ts";
import { bridge } from "../../bridge/devadidov.ts";
import { useGitStore } from "../../store/git-store.ts";
import { useSettingsStore } from "../../store/settings-store.ts";
import { messageOf } from "../../store/world-data.ts";
import { Button } from "../../widgets/button.tsx";
import { SettingRow } from "../../widgets/setting-row.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { Switch } from "../../widgets/tick.tsx";
import { sayIfNotKept } from "./settings-saving.ts";

/** The open world's versions in git. A world needs none. */
export function WorldHistorySection() {
  const status = useGitStore((git) => git.status);
  const autoCommit = useSettingsStore((settings) => settings.git.autoCommit);
  // Files may have changed outside Tavro since the world was opened.
  useEffect(() => void useGitStore.getState().refresh(), []);
  return (
    <section className="settings__part" data-testid="settings-history">
      <h2 className="hvk-heading">Earlier versions</h2>
      {status?.isRepo ? (
        <>
          <p className="hvk-note">{describe(status)}</p>
          <SettingRow
            title="Keep a version after each save"
            note="Commits what you saved to this world’s git history."
            htmlFor="settings-auto-commit"
          >
            <Switch
              id="settings-auto-commit"
              checked={autoCommit}
              onChange={(isOn) =>
                sayIfNotKept(
                  "The history setting",
                  useSettingsStore.getState().updateGit({ autoCommit: isOn }),
                )
              }
            />
          </SettingRow>
        </>
      ) : (
        <StartHistory />
      )}
    </section>
  );
}

function StartHistory() {
  const [isBusy, setBusy] = useState(false);
  const [failure, setFailure] = useState<string>();

  async function start(): Promise<void> {
    setBusy(true);
    setFailure(undefined);
    try {
      await bridge().gitInitRepo();
      await useGitStore.getState().refresh();
    } catch (error) {
      setFailure(messageOf(error));
    }
    setBusy(false);
  }

  return (
    <>
      <SettingRow
        title="This world keeps no history"
        note="With git on this computer, Tavro can keep every version of what you write."
      >
        <Button busy={isBusy} onClick={() => void start()} data-testid="settings-start-history">
          Start a history
        </Button>
      </SettingRow>
      {failure && (
        <SeverityNotice severity="danger" live>
          No history was started. {failure}
        </SeverityNotice>
      )}
    </>
  );
}

function describe({ branch, changedFiles }: GitStatus): string {
  const changes =
    changedFiles === 0
      ? "Every file is in the history."
      : `${changedFiles.toLocaleString("en-GB")} ${changedFiles === 1 ? "file has" : "files have"} changes that are not in the history.`;
  return branch ? `On the branch ${branch}. ${changes}` : changes;
}
