import { useEffect } from "react";

import {
  codePoints,
  isSupportBody,
  SUPPORT_BODY_MAX,
  SUPPORT_STATUSES,
  type SupportMessage,
} from "../../../common/community/support.ts";
import { Messages, overLimit, PanelHead } from "../../community/panels/parts.tsx";
import { SUPPORT_STATUS_BADGE, SupportStatusBadge } from "../../community/panels/support-panel.tsx";
import { Button } from "../../widgets/button.tsx";
import { EmptyState } from "../../widgets/empty-state.tsx";
import { RouteHero } from "../../widgets/route-hero.tsx";
import { Segments } from "../../widgets/segments.tsx";
import { Spinner } from "../../widgets/spinner.tsx";
import { TextAreaField } from "../../widgets/text-area-field.tsx";
import { threadLine, useOwnerSupportStore, waitingCount } from "../model/support-store.ts";
import { OwnerFailureNotice } from "../owner-failure-notice.tsx";

const STATUSES = SUPPORT_STATUSES.map((value) => ({ value, label: SUPPORT_STATUS_BADGE[value].label }));

async function readAgain(): Promise<void> {
  const { open, load, select } = useOwnerSupportStore.getState();
  await Promise.all([load(), open.ref && select(open.ref)]);
}

export function OwnerCommunitySupport() {
  const { inbox, loadFailure, open, select } = useOwnerSupportStore();
  useEffect(() => void readAgain(), []);
  return (
    <>
      <RouteHero
        title="Support"
        subtitle={inbox ? `${waitingCount(inbox) || "None"} waiting for you.` : undefined}
        actions={
          <Button icon="refresh-cw" onClick={() => void readAgain()}>
            Look for new messages
          </Button>
        }
      />
      {loadFailure && <OwnerFailureNotice failure={loadFailure} onRetry={readAgain} />}
      {!inbox && !loadFailure && <Spinner>Reading the inbox…</Spinner>}
      {inbox?.length === 0 && (
        <EmptyState
          icon="inbox"
          title="No conversations"
          body="What people write under Community, Support arrives here."
        />
      )}
      <div className="community-beside owner-inbox">
        <section className="community-stack community-stack--close" aria-label="Inbox">
          {inbox?.map((thread) => (
            <button
              key={thread.ref}
              type="button"
              className="community-choice community-thread"
              aria-current={thread.ref === open.ref || undefined}
              onClick={() => void select(thread.ref)}
            >
              <span className="community-ends">
                <span className="community-name">{thread.subject}</span>
                <SupportStatusBadge status={thread.status} />
              </span>
              <span className="hvk-note">{threadLine(thread)}</span>
            </button>
          ))}
        </section>
        <section className="community-stack">
          {open.kind === "loading" && <Spinner>Reading the conversation…</Spinner>}
          {open.kind === "failed" && (
            <OwnerFailureNotice failure={open.failure} onRetry={() => select(open.ref)} />
          )}
          {open.kind === "ready" && <Conversation reference={open.ref} messages={open.messages} />}
        </section>
      </div>
    </>
  );
}

function Conversation({ reference, messages }: { reference: string; messages: SupportMessage[] }) {
  const { inbox, drafts, saving, replyingTo, failures, editDraft, reply, setStatus } = useOwnerSupportStore();
  const failure = failures[reference];
  const thread = inbox?.find(({ ref }) => ref === reference);
  const draft = drafts[reference] ?? "";
  return (
    <>
      <PanelHead eyebrow={reference} title={thread?.subject ?? "Conversation"}>
        {thread && (
          <Segments
            label="Status"
            options={STATUSES}
            value={thread.status}
            onChange={(status) => void setStatus(status)}
          />
        )}
      </PanelHead>
      <Messages
        messages={messages}
        side="owner"
        names={{ owner: "Fernhollow Games", customer: "Customer" }}
      />
      <TextAreaField
        label="Your reply"
        readOnly={replyingTo === reference}
        value={draft}
        error={overLimit(codePoints(draft.trim()), SUPPORT_BODY_MAX)}
        onChange={(typed) => editDraft(reference, typed)}
      />
      {failure && <OwnerFailureNotice failure={failure} />}
      <div className="hvk-actions">
        <Button
          look="primary"
          disabled={!isSupportBody(draft) || saving !== null}
          busy={replyingTo === reference}
          busyLabel="Sending…"
          onClick={() => void reply()}
        >
          Send the reply
        </Button>
      </div>
    </>
  );
}
