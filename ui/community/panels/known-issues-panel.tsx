/*
 * Lists the known issues and lets a signed-in reader mark the ones that affect them. The list
 * itself can be read without signing in; only the button of each row depends on it. A row keeps no
 * copy of its mark or count: a press sends the opposite of the mark in the issue it was given, and
 * hands over the list's reload as the way to read the result.
 */
import { useNavigate } from "react-router";

import type { KnownIssue } from "../../../common/community/feedback.ts";
import { bridge } from "../../bridge/devadidov.ts";
import { Button } from "../../widgets/button.tsx";
import { Chip } from "../../widgets/chip.tsx";
import { EmptyState } from "../../widgets/empty-state.tsx";
import { ServiceNotice } from "../../widgets/service-notice.tsx";
import { communityRoute } from "../community-routes.ts";
import { useKnownIssuesStore, useReading } from "../model/readings.ts";
import { affectedRefusalMessage } from "../model/refusal-texts.ts";
import { STATUS_LABELS } from "../model/report-steps.ts";
import { useIsSignedIn } from "../model/session-reset.ts";
import { useWrite } from "../model/use-write.ts";
import { Absence, Refusal } from "./parts.tsx";

export function KnownIssuesPanel() {
  const issues = useReading(useKnownIssuesStore);
  const isSignedIn = useIsSignedIn();
  const navigate = useNavigate();
  // The request to sign in is tied to "ready", because an empty list has no buttons that signing
  // in would enable. The empty state leads to the feedback form instead.
  return (
    <div className="community-stack community-column">
      <Absence of={issues} what="known issues" />
      {issues.availability === "empty" && (
        <EmptyState
          icon="circle-check"
          title="No known issues"
          body="If something goes wrong for you, tell us."
          action={{ label: "Write a report", onClick: () => void navigate(communityRoute("feedback")) }}
        />
      )}
      {issues.availability === "ready" && !isSignedIn && (
        <ServiceNotice why="signed-out">{affectedRefusalMessage("signed-out")}</ServiceNotice>
      )}
      <div>
        {issues.value?.map((issue) => (
          <IssueRow key={issue.issueUid} issue={issue} isSignedIn={isSignedIn} readAgain={issues.reload} />
        ))}
      </div>
    </div>
  );
}

function IssueRow({
  issue,
  isSignedIn,
  readAgain,
}: {
  issue: KnownIssue;
  isSignedIn: boolean;
  /**
   * Reloads the whole list, not just this issue.
   */
  readAgain: () => Promise<void>;
}) {
  const { issueUid, title, summary, status, affected, affectedByMe } = issue;
  // The name holds the issueUid, so each row's write goes under a name of its own and is not mixed
  // up with that of another issue.
  const { isSending, refusal, send } = useWrite(`issue ${issueUid}`, readAgain);
  // The wanted state is sent outright: with affectedByMe true, the call passes false. Mark and
  // count are drawn from the issue passed in, so they change when the list brings a new one. The
  // count reads "1 person", but "0 people" and "1,234 people".
  return (
    <article className="community-row" aria-label={title}>
      <header className="community-ends">
        <h2 className="community-name">{title}</h2>
        <Chip tone={status === "fixed" ? "ok" : "neutral"}>{STATUS_LABELS[status]}</Chip>
      </header>
      {summary && <p className="hvk-text community-lines">{summary}</p>}
      <div className="hvk-actions">
        <Button
          size="small"
          icon={affectedByMe ? "check" : "hand"}
          pressed={affectedByMe}
          disabled={!isSignedIn}
          busy={isSending}
          busyLabel="Saving…"
          onClick={() => void send(() => bridge().communitySetAffected(issueUid, !affectedByMe))}
        >
          This affects me
        </Button>
        <p className="hvk-note">
          {affected.toLocaleString("en-GB")} {affected === 1 ? "person" : "people"} affected
        </p>
      </div>
      {refusal && <Refusal>{affectedRefusalMessage(refusal)}</Refusal>}
    </article>
  );
}
