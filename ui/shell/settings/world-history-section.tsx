/*
 * Shows how far the open world's texts are covered by git and lets the person keep versions. The
 * git store supplies the status, which is refreshed once when the section appears, and the
 * settings store supplies the switch for commits after each save. With a repository there are a
 * summary, an offer to keep texts that are in no version, and the switch; without one, or before a
 * status is there, just the offer to begin. Both offers run the same action.
 */
import { useEffect } from "react";

import { counted } from "../../../common/display-words.ts";
import type { GitStatus } from "../../../common/git.ts";
import { useGitStore } from "../../store/git-store.ts";
import { useSettingsStore } from "../../store/settings-store.ts";
import { keepAllInHistory, textsWithoutVersion } from "../../store/world-commits.ts";
import { Button } from "../../widgets/button.tsx";
import { SettingRow } from "../../widgets/setting-row.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { Switch } from "../../widgets/tick.tsx";
import { useAttempt } from "../../widgets/use-attempt.ts";
import { sayIfNotKept } from "./settings-saving.ts";

/** The open world's versions in git. A world needs none. */
export function WorldHistorySection() {
  const status = useGitStore((git) => git.status);
  const autoCommit = useSettingsStore((settings) => settings.git.autoCommit);
  // One attempt serves both buttons, so they share the busy state and the problem shown at the
  // bottom, whichever of them is on view.
  const { isBusy, problem, attempt } = useAttempt();
  // Files may have changed outside Tavro since the world was opened.
  useEffect(() => void useGitStore.getState().refresh(), []);
  // The same call starts a history and adds to one.
  const keepAll = () => void attempt(keepAllInHistory, "Nothing was put into the history.");
  return (
    <section className="settings__part" data-testid="settings-history">
      <h2 className="hvk-heading">Earlier versions</h2>
      {status?.isRepo ? (
        <>
          <p className="hvk-note">{describe(status)}</p>
          {textsWithoutVersion(status).length > 0 && (
            <SettingRow
              title="Some texts are in no version as they are now"
              note="What they say would be gone with your next change to them."
            >
              <Button busy={isBusy} onClick={keepAll}>
                Keep them now
              </Button>
            </SettingRow>
          )}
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
        <SettingRow
          title="None are kept yet"
          note="With git on this computer, Tavro can keep every version of what you write."
        >
          <Button busy={isBusy} onClick={keepAll} data-testid="settings-start-history">
            Keep earlier versions
          </Button>
        </SettingRow>
      )}
      {problem && (
        <SeverityNotice severity="danger" live>
          {problem}
        </SeverityNotice>
      )}
    </section>
  );
}

/** Pictures and Tavro's own marks are in no history, so they say nothing about what is missing from it. */
function describe(status: GitStatus): string {
  // Called only for a repository, so the lists can be read without a further check.
  const { branch, modified, deleted, staged } = status;
  // The set counts a path once even if several lists name it: "a" staged, "a" and "b" modified and
  // "c" deleted make 3, not 4.
  const missing = new Set([...modified, ...deleted, ...staged, ...textsWithoutVersion(status)]).size;
  const changes =
    missing === 0
      ? "Your entries and settings are all in the history. Pictures and campaigns never are."
      : `${counted(missing, "file has", "files have")} changes that are not in the history.`;
  // Without a branch name the sentence about it is left out.
  return branch ? `On the branch ${branch}. ${changes}` : changes;
}
