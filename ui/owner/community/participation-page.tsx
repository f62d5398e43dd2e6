/*
 * Shows three lists from one loaded overview: polls, known issues and the reports that people
 * sent. Each list keeps the row being edited in its own state and mounts a dialog beside its
 * section while that state is set. Polls and known issues can be created here as well as edited,
 * while a report can only be given a status and a note. The saves go through EditorDialog to the
 * shared store, and the lists draw whatever rows the overview then holds.
 */
import { type ReactNode, useState } from "react";

import { CATEGORY_TAGS, STATUS_LABELS } from "../../community/model/report-steps.ts";
import { dateAndTime, longDate } from "../../widgets/written-dates.ts";
import { DiagnosticsRows } from "../../community/panels/diagnostics-step.tsx";
import { PanelHead } from "../../community/panels/parts.tsx";
import { Button } from "../../widgets/button.tsx";
import { Facts } from "../../widgets/facts.tsx";
import { Icon } from "../../widgets/icon.tsx";
import { RouteHero } from "../../widgets/route-hero.tsx";
import { Table } from "../../widgets/table.tsx";
import { TextAreaField } from "../../widgets/text-area-field.tsx";
import { type Draft, NEW_ISSUE, newPoll, shortNameToSend } from "../model/community-forms.ts";
import type { IssueRow, PollRow, ReportRow } from "../model/community-rows.ts";
import {
  Choice,
  choicesOf,
  EditorDialog,
  HeadFields,
  OpenButton,
  saveOrPublish,
  StateChip,
  WholeNumberField,
  WithOverview,
} from "./community-parts.tsx";
import { PollDialog } from "./poll-dialog.tsx";

/**
 * Built once when the module loads, and used by both known issues and reports, which share one set
 * of statuses.
 */
const STATUSES = choicesOf(STATUS_LABELS);

export function OwnerCommunityParticipation() {
  return (
    <>
      <RouteHero title="Participation" subtitle="Polls, known issues, and the reports that people sent." />
      <WithOverview>
        {({ polls, knownIssues, feedback }) => (
          <>
            <Polls polls={polls} />
            <KnownIssues issues={knownIssues} />
            <Reports reports={feedback} />
          </>
        )}
      </WithOverview>
    </>
  );
}

/**
 * Frames one list with its heading. The action sits in the heading, so it stays available when the
 * list is empty, but the children are left out then. A dialog must therefore stand outside the
 * section, or the first entry could not be created.
 */
function Section({
  title,
  action,
  isEmpty,
  children,
}: {
  title: string;
  action?: ReactNode;
  isEmpty: boolean;
  children: ReactNode;
}) {
  return (
    <section className="community-stack community-stack--close" aria-label={title}>
      <PanelHead title={title}>{action}</PanelHead>
      {isEmpty ? <p className="hvk-note">None yet.</p> : children}
    </section>
  );
}

/**
 * The dialog is a sibling of the section, not its child, since Section drops its children while
 * there are no polls. The short names in use go along as taken, for shortNameToSend to work with.
 */
function Polls({ polls }: { polls: PollRow[] }) {
  // Holds a fresh draft from newPoll(), called at each click, or a copy of a row. Null closes the
  // dialog and throws its draft away.
  const [edited, setEdited] = useState<Draft<PollRow> | null>(null);
  return (
    <>
      <Section
        title="Polls"
        isEmpty={polls.length === 0}
        action={
          <Button size="small" icon="plus" onClick={() => setEdited(newPoll())}>
            New poll
          </Button>
        }
      >
        <Table
          label="Polls"
          rows={polls}
          rowKey={(row) => row.pollUid}
          columns={[
            {
              key: "title",
              head: "Title",
              // The copy keeps the row's votes, and PollDialog reads them to decide which fields
              // are locked.
              cell: (row) => (
                <OpenButton onClick={() => setEdited({ ...row, isNew: false })}>{row.title}</OpenButton>
              ),
            },
            { key: "closes", head: "Closes", cell: (row) => dateAndTime(row.closesAt) },
            { key: "state", head: "State", cell: (row) => <StateChip state={row.state} /> },
            { key: "votes", head: "Votes", number: true, cell: (row) => row.votes },
          ]}
        />
      </Section>
      {edited && (
        <PollDialog
          poll={edited}
          taken={polls.map(({ pollUid }) => pollUid)}
          onClose={() => setEdited(null)}
        />
      )}
    </>
  );
}

/**
 * Works like the polls list, with the editor written in place. The request spreads the draft and
 * then overrides two fields, so their order matters: the short name goes through shortNameToSend,
 * and a summary of nothing but spaces is sent as null. The list position runs from 0 to 10,000,
 * and an emptied field holds -1, which is outside that range.
 */
function KnownIssues({ issues }: { issues: IssueRow[] }) {
  const [edited, setEdited] = useState<Draft<IssueRow> | null>(null);
  // Includes the short name of the issue being edited. The draft is passed to shortNameToSend as
  // well, and its isNew tells the two cases apart.
  const taken = issues.map(({ issueUid }) => issueUid);
  return (
    <>
      <Section
        title="Known issues"
        isEmpty={issues.length === 0}
        action={
          <Button size="small" icon="plus" onClick={() => setEdited(NEW_ISSUE)}>
            New known issue
          </Button>
        }
      >
        <Table
          label="Known issues"
          rows={issues}
          rowKey={(row) => row.issueUid}
          columns={[
            {
              key: "title",
              head: "Title",
              // isNew false keeps the short name fixed, as it is what identifies the issue in the
              // save request.
              cell: (row) => (
                <OpenButton onClick={() => setEdited({ ...row, isNew: false })}>{row.title}</OpenButton>
              ),
            },
            { key: "status", head: "Status", cell: (row) => STATUS_LABELS[row.status] },
            { key: "state", head: "State", cell: (row) => <StateChip state={row.state} /> },
            { key: "affected", head: "Affected", number: true, cell: (row) => row.affected },
          ]}
        />
      </Section>
      {edited && (
        <EditorDialog
          title={edited.isNew ? "New known issue" : "Edit known issue"}
          initial={edited}
          actLabel={saveOrPublish}
          toRequest={(draft) => ({
            ...draft,
            op: "community-save-known-issue",
            issueUid: shortNameToSend(draft.issueUid, draft, taken),
            summary: draft.summary.trim() || null,
          })}
          onClose={() => setEdited(null)}
        >
          {({ draft, edit }) => (
            <>
              <HeadFields
                draft={draft}
                edit={edit}
                shortName={draft.issueUid}
                onShortName={(issueUid) => edit({ issueUid })}
              />
              <TextAreaField
                label="Summary"
                optional
                rows={3}
                value={draft.summary}
                onChange={(summary) => edit({ summary })}
              />
              <Choice
                label="Status"
                options={STATUSES}
                value={draft.status}
                onChange={(status) => edit({ status })}
              />
              <WholeNumberField
                label="Order in the list"
                least={0}
                most={10_000}
                value={draft.displayOrder}
                onChange={(displayOrder) => edit({ displayOrder })}
              />
            </>
          )}
        </EditorDialog>
      )}
    </>
  );
}

/**
 * The draft here is not the row but only a status and a note. The request is written out field by
 * field, so the report's own text is shown in the dialog and not sent back. The status starts at
 * the present one, which lets the owner add a note without changing it, and a blank note is sent
 * as null.
 */
function Reports({ reports }: { reports: ReportRow[] }) {
  // Keeps the row itself as it was when it was clicked. The dialog reads the facts from this copy,
  // so they stay put while it is open, even if the list is drawn again from newer rows.
  const [opened, setOpened] = useState<ReportRow | null>(null);
  return (
    <>
      <Section title="Reports" isEmpty={reports.length === 0}>
        <Table
          label="Reports"
          rows={reports}
          rowKey={(row) => row.submissionUid}
          columns={[
            {
              key: "summary",
              head: "Summary",
              // No isNew is added, unlike in the other two lists, because reports are not created
              // here. The facts in the dialog pick the last update that has a note: for the notes
              // "Seen" and then null, "Seen" is shown.
              cell: (row) => <OpenButton onClick={() => setOpened(row)}>{row.summary}</OpenButton>,
            },
            { key: "kind", head: "Kind", cell: (row) => CATEGORY_TAGS[row.category].label },
            { key: "sent", head: "Sent", cell: (row) => longDate(row.createdAt) },
            { key: "status", head: "Status", cell: (row) => STATUS_LABELS[row.status] },
          ]}
        />
      </Section>
      {opened && (
        <EditorDialog
          title={opened.summary}
          initial={{ status: opened.status, note: "" }}
          toRequest={({ status, note }) => ({
            op: "community-set-feedback-status",
            submissionUid: opened.submissionUid,
            status,
            note: note.trim() || null,
          })}
          onClose={() => setOpened(null)}
        >
          {({ draft, edit }) => (
            <>
              <div className="owner-wide community-lines">
                <Facts
                  facts={[
                    ["Reference", opened.submissionUid],
                    ["Where", opened.area ?? "Not said"],
                    ["Detail", opened.detail ?? "None"],
                    ["Diagnostics", diagnosticsText(opened)],
                    ["Your last note", opened.updates.findLast(({ note }) => note)?.note ?? "None"],
                  ]}
                />
              </div>
              {Array.isArray(opened.diagnostics) && (
                <details className="hvk-fold owner-wide">
                  <summary>
                    <Icon name="chevron-right" className="hvk-chevron" />
                    Attached diagnostics
                  </summary>
                  <div>
                    <DiagnosticsRows rows={opened.diagnostics} />
                  </div>
                </details>
              )}
              <Choice
                label="Status"
                options={STATUSES}
                value={draft.status}
                onChange={(status) => edit({ status })}
              />
              <TextAreaField
                label="Note"
                optional
                rows={3}
                hint="The person who sent the report reads it."
                value={draft.note}
                onChange={(note) => edit({ note })}
              />
            </>
          )}
        </EditorDialog>
      )}
    </>
  );
}

/**
 * Puts the three forms of the diagnostics into words: null, the word "unreadable", or the rows
 * themselves. The last case says "below" because the dialog adds the fold with the rows when the
 * value is an array, so this text and that check must change together.
 */
function diagnosticsText({ diagnostics }: ReportRow): string {
  if (diagnostics === null) return "None";
  return diagnostics === "unreadable"
    ? "Attached, in a form that this version cannot read"
    : "Attached, below";
}
