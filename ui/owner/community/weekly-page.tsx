import { useEffect, useState } from "react";

import { dateAndTime, longDate } from "../../widgets/written-dates.ts";
import { PanelHead, Refusal } from "../../community/panels/parts.tsx";
import { confirmDialog } from "../../services/dialogs.tsx";
import { Button } from "../../widgets/button.tsx";
import { Chip } from "../../widgets/chip.tsx";
import { EmptyState } from "../../widgets/empty-state.tsx";
import { RouteHero } from "../../widgets/route-hero.tsx";
import { SelectField } from "../../widgets/select-field.tsx";
import { Spinner } from "../../widgets/spinner.tsx";
import { Table } from "../../widgets/table.tsx";
import { Tabs } from "../../widgets/tabs.tsx";
import { useAttempt } from "../../widgets/use-attempt.ts";
import { categoryLook, NEW_PROGRAMME, type ProgrammeDraft } from "../model/community-forms.ts";
import type { Programmes } from "../model/community-rows.ts";
import { useOwnerCommunityStore } from "../model/community-store.ts";
import { OwnerFailureNotice } from "../owner-failure-notice.tsx";
import { OpenButton } from "./community-parts.tsx";
import { ProgrammeDialog } from "./programme-dialog.tsx";
import { ProgrammeThemeCard, StartWeekControls } from "./programme-parts.tsx";
import { ResetCommunity } from "./reset-community.tsx";

const PANELS = { live: LiveWeek, next: NextWeek, library: Library };

export function OwnerCommunityWeekly() {
  const { programmes, programmesFailure, loadProgrammes } = useOwnerCommunityStore();
  const [tab, setTab] = useState<keyof typeof PANELS>("live");
  useEffect(() => void loadProgrammes(), [loadProgrammes]);
  const Panel = PANELS[tab];
  return (
    <>
      <RouteHero
        title="Weekly Programme"
        subtitle="One programme at a time: three challenges, live from when you start it until you end it."
      />
      {programmesFailure && <OwnerFailureNotice failure={programmesFailure} onRetry={loadProgrammes} />}
      {!programmes && !programmesFailure && <Spinner>Reading the programme…</Spinner>}
      {programmes && (
        <Tabs
          label="Weekly Programme"
          value={tab}
          onChange={setTab}
          tabs={[
            { value: "live", label: <>Current week {programmes.live && <Chip tone="ok">live</Chip>}</> },
            { value: "next", label: "Next week" },
            {
              value: "library",
              label: (
                <>
                  Library & history <span className="hvk-count">{programmes.programmes.length}</span>
                </>
              ),
            },
          ]}
        >
          <div className="community-stack community-tab">
            <Panel {...programmes} />
          </div>
        </Tabs>
      )}
    </>
  );
}

function LiveWeek(document: Programmes) {
  const { live, actions } = document;
  const save = useOwnerCommunityStore((state) => state.save);
  const { isBusy, problem, attempt } = useAttempt();
  async function end(): Promise<void> {
    const question = {
      title: "End this week?",
      okLabel: "End the week",
      cancelLabel: "Keep it live",
      danger: true,
    };
    if (
      await confirmDialog(
        "Its challenges stop counting for everyone. What people earned stays theirs.",
        question,
      )
    )
      await attempt(() => save({ op: "community-end-programme" }));
  }
  return (
    <>
      {problem && <Refusal>{problem}</Refusal>}
      {live ? (
        <ProgrammeThemeCard of={live} actions={actions}>
          <div className="hvk-actions">
            <Button look="danger" busy={isBusy} busyLabel="Ending…" onClick={() => void end()}>
              End this week…
            </Button>
            {live.startedAt && <p className="hvk-note">Live since {dateAndTime(live.startedAt)}</p>}
          </div>
        </ProgrammeThemeCard>
      ) : (
        <>
          <p className="hvk-text">No week is live.</p>
          <NextInLine {...document} />
        </>
      )}
    </>
  );
}

function NextInLine({ programmes, next, live, actions }: Programmes) {
  const save = useOwnerCommunityStore((state) => state.save);
  const { isBusy, problem, attempt } = useAttempt();
  const programme = programmes.find(({ programmeUid }) => programmeUid === next);
  if (!programme) {
    return (
      <EmptyState
        icon="calendar-days"
        title="Nothing is next in line"
        body="Write a programme in the library, or choose one to run again under Next week."
      />
    );
  }
  const { programmeUid, title } = programme;
  return (
    <ProgrammeThemeCard of={programme} actions={actions}>
      {problem && <Refusal>{problem}</Refusal>}
      <StartWeekControls
        key={programmeUid}
        title={title}
        isStarting={isBusy}
        disabled={live !== null}
        onStart={() => void attempt(() => save({ op: "community-start-programme", programmeUid }))}
      />
      {live && <p className="hvk-note">It can start once the live week has ended.</p>}
    </ProgrammeThemeCard>
  );
}

function NextWeek(document: Programmes) {
  const save = useOwnerCommunityStore((state) => state.save);
  const { isBusy, problem, attempt } = useAttempt();
  const options = document.programmes
    .filter(({ state }) => state === "active")
    .map(({ programmeUid, title }) => ({ value: programmeUid, label: title }));
  return (
    <>
      <div className="owner-form">
        <SelectField
          label="Runs next"
          emptyLabel="The first that has not run yet"
          allowEmpty
          disabled={isBusy}
          options={options}
          value={document.nextChosen}
          onChange={(chosen) =>
            void attempt(() => save({ op: "community-set-next-programme", programmeUid: chosen ?? null }))
          }
        />
      </div>
      {problem && <Refusal>{problem}</Refusal>}
      <NextInLine {...document} />
    </>
  );
}

function Library({ programmes, runs, actions }: Programmes) {
  const [edited, setEdited] = useState<ProgrammeDraft | null>(null);
  return (
    <>
      <PanelHead title="Programmes">
        <Button look="primary" onClick={() => setEdited(NEW_PROGRAMME)}>
          New programme
        </Button>
      </PanelHead>
      {programmes.length > 0 && (
        <Table
          label="Programmes"
          rows={programmes}
          rowKey={(row) => row.programmeUid}
          columns={[
            {
              key: "title",
              head: "Title",
              cell: (row) => <OpenButton onClick={() => setEdited(row)}>{row.title}</OpenButton>,
            },
            { key: "category", head: "Category", cell: (row) => categoryLook(row.category).label },
            { key: "state", head: "State", cell: (row) => (row.state === "retired" ? "Retired" : "Active") },
          ]}
        />
      )}
      <PanelHead title="Weeks that have run" />
      {runs.length === 0 ? (
        <p className="hvk-note">None yet.</p>
      ) : (
        <Table
          label="Weeks that have run"
          rows={runs}
          rowKey={(row) => row.runUid}
          columns={[
            { key: "title", head: "Programme", cell: (row) => row.title },
            { key: "from", head: "Started", cell: (row) => longDate(row.startedAt) },
            { key: "to", head: "Ended", cell: (row) => longDate(row.endedAt) || "Live" },
            {
              key: "finished",
              head: "Finished challenges",
              number: true,
              cell: (row) => row.challenges.reduce((sum, { completions }) => sum + (completions ?? 0), 0),
            },
          ]}
        />
      )}
      <ResetCommunity />
      {edited && <ProgrammeDialog programme={edited} actions={actions} onClose={() => setEdited(null)} />}
    </>
  );
}
