/*
 * Shows the import as far as it has come, going by the `step` in the import store. The components
 * here keep no state of their own: each kind of step carries the data that its view needs, and the
 * buttons call the store's functions.
 */
import { useNavigate } from "react-router";

import { counted } from "../../../common/display-words.ts";
import { Button } from "../../widgets/button.tsx";
import { Page } from "../../widgets/page.tsx";
import { ProgressBar } from "../../widgets/progress-bar.tsx";
import { RouteHero } from "../../widgets/route-hero.tsx";
import { LIBRARY_ROUTE } from "../../widgets/routes.ts";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { FileList } from "./file-list.tsx";
import { startOver, stopLanding, useImportStore, type ImportStep } from "./import-store.ts";
import { leftOutFiles } from "./review/import-notices.ts";
import { ReviewPage } from "./review/review-page.tsx";
import { SourceChoice } from "./source-choice.tsx";

export function ImportScreen() {
  const step = useImportStore((state) => state.step);
  // The review is returned early because it stands outside the narrow page and its heading. Below,
  // a step that is neither `landing` nor `done` falls through to the choice of source, so a new
  // kind needs its own branch before that one.
  if (step.kind === "review") return <ReviewPage review={step} />;
  return (
    <Page narrow data-testid="import">
      <RouteHero
        title="Import"
        subtitle="Bring your notes along. You see everything before it is written, and your export is only read."
      />
      <div className="import">
        {step.kind === "landing" ? (
          <Landing {...step} />
        ) : step.kind === "done" ? (
          <Outcome {...step} />
        ) : (
          <SourceChoice step={step} />
        )}
      </div>
    </Page>
  );
}

/**
 * The total is raised to at least 1 for the bar, so that 0 of 0 gives 0 and not NaN; 30 of 120
 * gives 0.25. While `isStopping` holds, the button shows that the stop was heard, though the
 * import has not ended yet.
 */
function Landing({ done, total, isStopping }: Extract<ImportStep, { kind: "landing" }>) {
  return (
    <>
      <p>{`Bringing in ${done.toLocaleString("en-GB")} of ${total.toLocaleString("en-GB")}…`}</p>
      <ProgressBar label="Import" value={done / Math.max(1, total)} />
      <div className="hvk-actions">
        <Button busy={isStopping} busyLabel="Stopping…" onClick={stopLanding}>
          Stop
        </Button>
        <span className="hvk-note">What has come in by then stays.</span>
      </div>
    </>
  );
}

function Outcome({ parse, result }: Extract<ImportStep, { kind: "done" }>) {
  const navigate = useNavigate();
  const { created, overwritten, skipped, assetsAdded, wasStopped } = result;
  // Entries and attachments that failed are put into one list, in the shape that `FileList` takes:
  // the name stands where a path would.
  const failures = [...result.failed, ...result.assetFailures].map(({ name, message }) => ({
    path: name,
    why: message,
  }));
  // The number made is told even when it is 0; the others are `false` at 0 and get filtered out.
  // With 3 made, 0 overwritten and 2 skipped, the sentence reads “3 entries made, 2 skipped”.
  const facts = [
    `${counted(created, "entry", "entries")} made`,
    overwritten > 0 && `${overwritten} overwritten`,
    skipped > 0 && `${skipped} skipped`,
    assetsAdded > 0 && `${counted(assetsAdded, "picture or attachment", "pictures and attachments")} added`,
  ];
  // A stop goes before failures in the title, since it explains by itself why something is
  // missing. The failures are still listed below.
  const title = wasStopped
    ? "The import was stopped"
    : failures.length > 0
      ? "Not everything came in"
      : "Your notes are in";
  return (
    <>
      <SeverityNotice
        severity={wasStopped || failures.length > 0 ? "warn" : "ok"}

        live
        data-testid="migration-result"
      >
        {`${title}: ${facts.filter(Boolean).join(", ")}.`}
        {wasStopped && " Import the same export again to bring in the rest."}
      </SeverityNotice>
      <div className="hvk-actions">
        <Button
          look="primary"
          onClick={() => {
            // The step lives in the store and not in this component, so leaving the page would not
            // clear it. Starting over first keeps this outcome from being shown again on the next
            // visit.
            startOver();
            void navigate(LIBRARY_ROUTE);
          }}
        >
          Open the library
        </Button>
        <Button look="quiet" onClick={startOver}>
          Import something else
        </Button>
      </div>
      <FileList title="Could not be saved" files={failures} defaultOpen />
      <FileList title="Files left out" files={leftOutFiles(parse)} />
    </>
  );
}
