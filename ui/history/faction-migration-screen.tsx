/*
 * Leads a person through the faction migration by drawing whichever step the review store holds.
 * Opening the page asks for a preview, ticking the box unlocks the run, and the outcome of the run
 * takes the preview's place. The step lives in the store, so the page may be left during a run and
 * finds it again on return. The tick is the only state that the page keeps for itself.
 */
import { useEffect, useState } from "react";

import type { FactionMigrationPreflight, PlannedFaction } from "../../common/history/faction-migration.ts";
import { HIDDEN_BY_FILTER } from "../store/rules/visible-entries.ts";
import { useWorldStore } from "../store/world-store.ts";
import { Button } from "../widgets/button.tsx";
import { LinkButton } from "../widgets/link-button.tsx";
import { Page } from "../widgets/page.tsx";
import { RouteHero } from "../widgets/route-hero.tsx";
import { SeverityNotice } from "../widgets/severity-notice.tsx";
import { Spinner } from "../widgets/spinner.tsx";
import { useLinkTargets } from "../widgets/link-targets.ts";
import { Table } from "../widgets/table.tsx";
import { TickBox } from "../widgets/tick.tsx";
import {
  Blockers,
  CountTiles,
  FactionMigrationReport,
  ReviewNotes,
  useHiddenMemberFinder,
} from "./faction-migration-report.tsx";
import { MigrationProgressLine } from "./migration-progress-line.tsx";
import { previewFactionMigration, runFactionMigration, useFactionReview } from "./faction-migration-store.ts";

/**
 * Asks the store itself instead of the rendered review, so that the clean-up below sees the step
 * as it is on leaving and not as it was when the effect was set up.
 */
const isOver = () => ["result", "failed"].includes(useFactionReview.getState().step);

/** What turning a world's lists of members into offices would do; and, once the person has agreed, what it did. */
export function FactionMigrationScreen() {
  const review = useFactionReview();
  const path = useWorldStore((world) => world.path);
  // A run still under way gets past this test too, but previewFactionMigration turns back at once
  // while the step is "running", so returning to the page does not disturb it. A change of path
  // runs the clean-up first and then asks again for the new world.
  useEffect(() => {
    // What a run came to stays until it has been seen: it may have left a rollback open.
    if (!isOver()) void previewFactionMigration();
    // Clears only an outcome, so that the next visit starts with a new preview; a preview or a
    // running update is left as it is. The true replaces the whole state, and with it the old
    // result or message.
    return () => {
      if (isOver()) useFactionReview.setState({ step: "reading" }, true);
    };
  }, [path]);
  const isDone = review.step === "result" && review.result.ok;
  // A preview can be looked at again only when it is blocked, while a failure or a result always
  // gets a way on. After a successful run that way is the link to the faction tree instead of the
  // button.
  const mayLookAgain =
    review.step === "preview"
      ? review.preview.status === "blocked"
      : review.step === "failed" || review.step === "result";
  // Both "preview" and "running" carry a preview, so the same Preview stays mounted when the run
  // starts and keeps its tick.
  return (
    <Page narrow data-testid="faction-migration">
      <RouteHero
        eyebrow="Faction tree"
        title="From members to offices"
        subtitle="One update for every faction of this world."
      />
      <div className="history-stack">
        {review.step === "reading" && <Spinner>Looking at the factions…</Spinner>}
        {review.step === "failed" && (
          <SeverityNotice severity="danger" live>
            {review.message}
          </SeverityNotice>
        )}
        {"preview" in review && <Preview preview={review.preview} isRunning={review.step === "running"} />}
        {review.step === "result" && <FactionMigrationReport result={review.result} />}
        {mayLookAgain && (
          <div className="hvk-actions">
            {isDone ? (
              <LinkButton href="#/faction-tree">See the faction tree</LinkButton>
            ) : (
              <Button icon="refresh-cw" onClick={() => void previewFactionMigration()}>
                Look again
              </Button>
            )}
          </div>
        )}
      </div>
    </Page>
  );
}

/**
 * Any status but "ready" leaves the message and the blockers, without a way to run. Of those, only
 * "blocked" is a warning.
 */
function Preview({ preview, isRunning }: { preview: FactionMigrationPreflight; isRunning: boolean }) {
  const { status, message, plan, marker } = preview;
  // Begins ticked when the page is opened in the middle of a run, which could not have started
  // without consent. Looking again passes through "reading", which unmounts this component, so an
  // earlier tick does not carry over to a new plan.
  const [isAcknowledged, setAcknowledged] = useState(isRunning);
  return (
    <>
      {marker.legacyDataReappeared && (
        <SeverityNotice severity="info">
          This world was updated before. Members have come back since, perhaps with an import or a copied
          file.
        </SeverityNotice>
      )}
      {status !== "ready" ? (
        <>
          <SeverityNotice severity={status === "blocked" ? "warn" : "ok"}>{message}</SeverityNotice>
          <Blockers blockers={plan.blockers} />
        </>
      ) : (
        <>
          <p className="hvk-text">
            Each role that a member has becomes an office of the faction, and each membership a tenure of that
            office, with its years and notes. {message} Nothing has been changed yet.
          </p>
          <CountTiles counts={plan.counts} />
          <PlannedFactions factions={plan.factions} />
          <ReviewNotes notes={plan.notes} />
          <TickBox
            checked={isAcknowledged}
            onChange={setAcknowledged}
            disabled={isRunning}
            data-testid="faction-migration-agree"
          >
            I understand that these files are rewritten, and that a copy of each is kept in a backup folder.
          </TickBox>
          <div className="hvk-actions">
            <Button
              look="primary"
              disabled={!isAcknowledged}
              busy={isRunning}
              busyLabel="Updating…"
              onClick={() => void runFactionMigration()}
              data-testid="faction-migration-run"
            >
              Run the update
            </Button>
          </div>
          {isRunning && <MigrationProgressLine />}
        </>
      )}
    </>
  );
}

function PlannedFactions({ factions }: { factions: readonly PlannedFaction[] }) {
  const targets = useLinkTargets();
  const namesHidden = useHiddenMemberFinder();
  // One hidden name is enough, be it the faction or any character among its tenures, to withhold
  // the office titles of the row.
  const isWithheld = ({ factionId, tenures }: PlannedFaction) =>
    [factionId, ...tenures.map(({ character }) => character)].some(namesHidden);
  return (
    <Table
      label="Factions to update"
      rows={factions}
      rowKey={({ relativePath }) => relativePath}
      columns={[
        {
          key: "faction",
          head: "Faction",
          // The id stands in where the link targets have no name for the faction.
          cell: ({ factionId }) => targets.get(factionId, ["faction"])?.name || factionId,
        },
        {
          key: "offices",
          head: "Offices",
          cell: (faction) =>
            isWithheld(faction) ? HIDDEN_BY_FILTER : faction.roles.map(({ title }) => title).join(", "),
        },
        { key: "tenures", head: "Tenures", number: true, cell: ({ tenures }) => tenures.length },
      ]}
    />
  );
}
