/*
 * Builds the inbox screen from one `useChangeInbox` model: notices on top, and below them either
 * the list of sets beside the open one or a single message. The hook is called once, in
 * `ChangeInbox`, and its model is handed down, so that the banner, the list and the messages speak
 * of the same listing and the same decisions. `InPlaceOfRows` takes the whole room when there is
 * no list, and the place of the review when there is one but no set is open. It settles its
 * message in a fixed order: failure, then loading, then the state of the list.
 */
import type { ReactNode } from "react";
import { useNavigate } from "react-router";

import { counted } from "../../../common/display-words.ts";
import { ACCOUNT_ROUTES } from "../../account/account-routes.ts";
import { Button } from "../../widgets/button.tsx";
import { EmptyState } from "../../widgets/empty-state.tsx";
import { Icon } from "../../widgets/icon.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { Spinner } from "../../widgets/spinner.tsx";
import { asSentence } from "../as-sentence.ts";
import { VodezizEvizLegend } from "../vodeziz-eviz-card.tsx";
import { tabRoute } from "../vodeziz-eviz-route.ts";
import { ChangeSetList } from "./change-set-list.tsx";
import { ChangeSetReview } from "./change-set-review.tsx";
import { collaborationBanner, DEMONSTRATION_BANNER, unreportedDecisionsNotice } from "./inbox-notices.ts";
import { type ChangeInboxModel, useChangeInbox } from "./use-change-inbox.ts";

/**
 * Keyed by the tone of the banner. `Banner` has a second table by tone for `data-tone`, so a
 * further tone needs an entry in both.
 */
const BANNER_SIGNS = { hosted: "wifi", idle: "info", problem: "cloud-off" } as const;
/**
 * Only states with a headline need a sign. One without is answered by the spinner in
 * `InPlaceOfRows` before this table is read.
 */
const STATE_SIGNS = {
  unavailable: "cloud-off",
  "no-match": "search",
  idle: "users-round",
  empty: "inbox",
} as const;

/** Where the owner compares what was proposed with what stands, and takes all of it, some or none. */
export function ChangeInbox() {
  const model = useChangeInbox();
  // The review is keyed by the uid of the open set. Opening another set therefore mounts it
  // afresh, and ticks or half-made choices in one set do not carry over to the next.
  const { inbox, listState, open, allRows } = model;
  // Goes by `allRows`, not by the rows under the current filter: with 12 sets and a search that
  // matches none, the pane with its search field stays, and the owner can undo the search. It also
  // settles where a failed load is told: above the list if there is one, since the old rows are
  // still on screen.
  const hasList = allRows.length > 0 && listState.kind !== "unavailable";
  return (
    <>
      <div className="hvk-inbox__head">
        <Banner model={model} />
        {model.view.state === "demonstration" && <VodezizEvizLegend />}
        {inbox.loadFailure && hasList && (
          <SeverityNotice severity="danger" live data-testid="change-inbox-load-failure">
            The list below was not renewed. {asSentence(inbox.loadFailure.error)}
          </SeverityNotice>
        )}
        {inbox.storedNotice && (
          <SeverityNotice severity="warn" data-testid="change-inbox-stored-notice">
            {asSentence(inbox.storedNotice)}
          </SeverityNotice>
        )}
        <UnreportedDecisions model={model} />
        {inbox.notice && (
          <SeverityNotice
            severity={inbox.notice.isProblem ? "warn" : "ok"}
            live
            data-testid="change-inbox-notice"
          >
            {inbox.notice.text}
          </SeverityNotice>
        )}
      </div>
      {hasList ? (
        <div className="hvk-room hvk-inbox">
          <ChangeSetList model={model} />
          {open ? (
            <ChangeSetReview
              key={open.set.changeset_uid}
              row={open}
              reader={model.reader}
              isLocked={model.isLocked}
            />
          ) : (
            <InPlaceOfRows model={model} />
          )}
        </div>
      ) : (
        <InPlaceOfRows model={model} />
      )}
    </>
  );
}

function Banner({ model: { view, inbox, isBusy, checkAgain } }: { model: ChangeInboxModel }) {
  // The demonstration has fixed words of its own, so `collaborationBanner` is not asked in that
  // state.
  const banner = view.state === "demonstration" ? DEMONSTRATION_BANNER : collaborationBanner(view);
  if (!banner) return null;
  // A hosted banner is marked by its side and has no `data-tone`. The other two have a tone and no
  // side: `idle` becomes "info", `problem` becomes "danger".
  const { tone, label, detail, technical } = banner;
  return (
    <div
      className="hvk-notice"
      data-side={tone === "hosted" ? "host" : undefined}
      data-tone={{ hosted: undefined, idle: "info", problem: "danger" }[tone]}
      data-technical={technical}
      data-testid="change-inbox-banner"
    >
      <Icon name={BANNER_SIGNS[tone]} />
      <p className="hvk-notice__text">
        <b>{label}</b>&ensp;{detail}
      </p>
      <Button
        look="quiet"
        size="small"
        icon="refresh-cw"
        busy={inbox.isLoading}
        disabled={isBusy}
        onClick={checkAgain}
      >
        Check again
      </Button>
    </div>
  );
}

function UnreportedDecisions({ model: { inbox, reader } }: { model: ChangeInboxModel }) {
  const notice = unreportedDecisionsNotice(inbox.unreported);
  if (!notice) return null;
  // An unreported decision is known here only by the uid of its set, so the title is looked up in
  // the present listing. The set may have left it, or nothing may be listed yet; the row is then
  // still shown, with general words for a title.
  const titleOf = (uid: string) => {
    const listed = inbox.listing?.sets.find((set) => set.changeset_uid === uid);
    return listed ? reader.titleOf(listed) : "A change that is no longer listed";
  };
  return (
    <SeverityNotice severity="warn" title={notice.technical} data-testid={`change-inbox-${notice.kind}`}>
      <p>
        <b>{notice.headline}</b> {notice.detail}
      </p>
      <ul>
        {notice.rows.map(({ changesetUid, reason, attempts, detail }, place) => (
          <li key={place} title={detail ?? undefined}>
            {titleOf(changesetUid)}:{" "}
            {reason === "refused"
              ? "the Vodeziz’ Eviz refused the message"
              : `given up after ${counted(attempts, "try", "tries")}`}
          </li>
        ))}
      </ul>
    </SeverityNotice>
  );
}

function InPlaceOfRows({
  model: { view, listState: state, inbox, allRows, isOwner },
}: {
  model: ChangeInboxModel;
}) {
  const navigate = useNavigate();
  // Gives every message the same frame. `kind` ends up in `data-kind`: "failed", "loading" or the
  // kind of the list state.
  const place = (kind: string, content: ReactNode) => (
    <div className="hvk-inbox__state" data-testid="change-inbox-state" data-kind={kind}>
      {content}
    </div>
  );
  // Comes before the list state, because a list that failed to load would otherwise read as an
  // empty one. During a new attempt the failure steps back, and an unavailable inbox keeps its own
  // explanation.
  if (inbox.loadFailure && !inbox.isLoading && state.kind !== "unavailable") {
    const body = `${asSentence(inbox.loadFailure.error)} This is not the same as having no changes to review.`;
    return place(
      "failed",
      <EmptyState icon="triangle-alert" title="The changes could not be listed." body={body} />,
    );
  }
  // Past this line `state` is narrowed to the kinds with a headline, which is what allows the
  // lookup in `STATE_SIGNS` below.
  if (!("headline" in state))
    return place("loading", <Spinner>Comparing the changes with your world…</Spinner>);
  // Nothing to show although `allRows` has rows: the owner is told that the work is done. With no
  // rows at all, the detail of the state stands instead.
  const isAllDecided =
    state.kind === "empty" &&
    isOwner &&
    allRows.length > 0 &&
    inbox.listing?.proposalSource === "vodeziz-eviz";
  // Only matters while idle: someone signed out is led to the account page, anyone else to the
  // room tab.
  const isSignedOut = view.state === "idle" && view.because === "signed-out";
  // The banner above has said why nothing is hosted.
  const detail = state.kind === "idle" ? undefined : state.detail;
  const body = isAllDecided ? "You have decided everything that was sent to you." : detail;
  return place(
    state.kind,
    <EmptyState
      icon={STATE_SIGNS[state.kind]}
      title={state.headline}
      body={body}
      action={
        state.kind === "idle"
          ? isSignedOut
            ? { label: "Sign in", onClick: () => void navigate(ACCOUNT_ROUTES.home) }
            : { label: "Host or join", onClick: () => void navigate(tabRoute("room")) }
          : undefined
      }
    />,
  );
}
