/*
 * Shows the community's polls as cards, grouped by poll type, and lets a signed-in person vote.
 * The polls come from a store through useReading; a card keeps the person's pick in its own state
 * and derives the rest from the poll it was given. A vote leaves through useWrite and the bridge,
 * and the panel's reload is handed to useWrite with it. So the vote a card calls counted comes
 * from the poll data, not from the click.
 */
import { useState } from "react";

import type { CommunityPoll, PollType } from "../../../common/community/polls.ts";
import { counted } from "../../../common/display-words.ts";
import { bridge } from "../../bridge/devadidov.ts";
import { Button } from "../../widgets/button.tsx";
import { EmptyState } from "../../widgets/empty-state.tsx";
import { ProgressBar } from "../../widgets/progress-bar.tsx";
import { RadioList } from "../../widgets/radio-list.tsx";
import { ServiceNotice } from "../../widgets/service-notice.tsx";
import { usePollsStore, useReading } from "../model/readings.ts";
import { voteRefusalMessage } from "../model/refusal-texts.ts";
import { useIsSignedIn } from "../model/session-reset.ts";
import { countdown } from "../model/times.ts";
import { dateAndTime, longDate } from "../../widgets/written-dates.ts";
import { useWrite } from "../model/use-write.ts";
import { Absence, Refusal } from "./parts.tsx";

/** In the order of the groups. */
export const POLL_TYPE_LABELS: Record<PollType, string> = {
  official: "Official poll",
  feature: "Feature vote",
  pack: "Content pack vote",
};

export function VotePanel() {
  const polls = useReading(usePollsStore);
  const isSignedIn = useIsSignedIn();
  // The key order of the labels sets the group order, and polls within a group keep the order they
  // were read in. With no value yet each type adds an empty list, so neither the sign-in notice
  // nor a card appears.
  const grouped = Object.keys(POLL_TYPE_LABELS).flatMap(
    (type) => polls.value?.filter(({ pollType }) => pollType === type) ?? [],
  );
  return (
    <div className="community-stack community-column">
      <Absence
        of={polls}
        what="votes"
        title="Voting can’t be reached"
        text="Tavro couldn’t reach the Community service just now. Your worlds and everything local are unaffected. Check back later."
      />
      {polls.availability === "empty" && (
        <EmptyState
          icon="vote"
          title="No votes are running"
          body="When Fernhollow Games puts a decision to the community (a feature vote, a content-pack vote or an official poll), it will appear here. Each account has one vote in each."
        />
      )}
      {grouped.length > 0 && !isSignedIn && (
        <ServiceNotice why="signed-out">{voteRefusalMessage("signed-out")}</ServiceNotice>
      )}
      {grouped.map((poll) => (
        <PollCard key={poll.pollUid} poll={poll} isSignedIn={isSignedIn} readAgain={polls.reload} />
      ))}
    </div>
  );
}

interface PollCardProps {
  poll: CommunityPoll;
  isSignedIn: boolean;
  readAgain: () => Promise<void>;
}

function PollCard({ poll, isSignedIn, readAgain }: PollCardProps) {
  const { pollUid, title, myOptionUid, results, allowVoteChange } = poll;
  // Null until the person picks here. The vote already counted is in the poll, not in this state.
  const [picked, setPicked] = useState<string | null>(null);
  const { isSending, refusal, send } = useWrite(`poll ${pollUid}`, readAgain);
  // This both enables the options and decides whether the button is there at all.
  const mayVote = isSignedIn && poll.status === "open" && (myOptionUid === null || allowVoteChange);
  // With "a" counted and "b" picked this is "b" while changes are allowed, and falls back to "a"
  // once the poll closes.
  const chosen = (mayVote ? picked : null) ?? myOptionUid;
  const total = results?.reduce((sum, { votes }) => sum + votes, 0) ?? 0;

  // toSorted works on a copy, so rendering does not reorder the options held in the store.
  const options = poll.options
    .toSorted((one, other) => one.displayOrder - other.displayOrder)
    .map(({ optionUid, label, description }) => {
      // An option without a result row counts as 0. With 3 of 12 votes the bar gets 0.25; a total
      // of 0 is passed on as 0 instead of dividing by it.
      const votes = results?.find((row) => row.optionUid === optionUid)?.votes ?? 0;
      const tally = results && (
        <span className="community-tally">
          <ProgressBar value={total && votes / total} label={`Votes for ${label}`} />
          {counted(votes, "vote")}
        </span>
      );
      return {
        value: optionUid,
        label,
        disabled: !mayVote,
        note: (description ?? tally) && (
          <>
            {description}
            {tally}
          </>
        ),
      };
    });

  // The button stays disabled while the choice equals the counted vote. That covers an untouched
  // card, where both are null, as well as picking the same option again.
  return (
    <article className="community-card community-poll" aria-label={title}>
      <header className="community-ends">
        <p className="hvk-eyebrow">{POLL_TYPE_LABELS[poll.pollType]}</p>
        <p className="hvk-note">{windowText(poll)}</p>
      </header>
      <h2 className="hvk-heading">{title}</h2>
      {poll.description && <p className="hvk-text community-lines">{poll.description}</p>}
      <RadioList label={title} value={chosen} onChange={setPicked} options={options} />
      {refusal && <Refusal>{voteRefusalMessage(refusal)}</Refusal>}
      <div className="hvk-actions">
        {mayVote && (
          <Button
            disabled={chosen === myOptionUid}
            busy={isSending}
            busyLabel="Voting…"
            onClick={() => void send(() => bridge().communityCastVote(pollUid, chosen ?? ""))}
          >
            {myOptionUid ? "Change my vote" : "Cast my vote"}
          </Button>
        )}
        <p className="hvk-note" role="status">
          {myOptionUid
            ? "Your vote is counted."
            : mayVote && !allowVoteChange && "A vote in this poll cannot be changed."}
          {!results && " The results are not shown yet."}
        </p>
      </div>
    </article>
  );
}

function windowText({ status, opensAt, closesAt }: CommunityPoll): string | null {
  // Any status other than open or upcoming falls through to the closed text.
  if (status === "open") return countdown(closesAt);
  return status === "upcoming" ? `Opens ${dateAndTime(opensAt)}` : `Closed ${longDate(closesAt)}`;
}
