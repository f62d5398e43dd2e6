/*
 * Shows a person's progress in the community programme: the running week with its challenges,
 * their rank, and the weeks gone by. One reading feeds it all, and the parts are plain functions
 * of the slice they receive, with no state of their own. The rank and past weeks do not depend on
 * a running week, so they still appear between weeks.
 */
import type { MyProgress, ProgrammeWeek, WeekChallenge } from "../../../common/community/progress.ts";
import { EmptyState } from "../../widgets/empty-state.tsx";
import { ProgressBar } from "../../widgets/progress-bar.tsx";
import { weekCounts } from "../model/progress-rules.ts";
import { useProgressStore, useReading } from "../model/readings.ts";
import { countdown, weekDateRange } from "../model/times.ts";
import { longDate } from "../../widgets/written-dates.ts";
import { Absence, Emblem, PanelHead } from "./parts.tsx";

export function WeeklyPanel() {
  const progress = useReading(useProgressStore);
  // Everything below needs the value, so until there is one Absence stands in for the whole panel.
  if (!progress.value) return <Absence of={progress} what="your progress" />;
  // A week may be missing while progress itself is present; the empty notice then replaces the
  // banner and cards, and WeeklyProgress is left out.
  const { week, pastWeeks } = progress.value;
  return (
    <>
      {week ? (
        <>
          <WeekBanner week={week} />
          <div className="community-cards">
            {week.challenges.map((challenge) => (
              <WeekChallengeCard key={challenge.challengeUid} {...challenge} />
            ))}
          </div>
        </>
      ) : (
        <EmptyState
          icon="calendar-days"
          title="No week is running right now"
          body="Your achievements keep counting in the meantime."
        />
      )}
      <div className="community-halves">
        {week && <WeeklyProgress week={week} />}
        <Rank {...progress.value} />
      </div>
      {pastWeeks.length > 0 && <PanelHead title="Past weeks" />}
      <div className="community-cards">
        {pastWeeks.map((past) => (
          <Emblem key={past.weekUid} of={past}>
            <h3 className="community-name">{past.title}</h3>
            <p className="hvk-note">
              {longDate(past.startsAt)} · {past.done} of {past.of}
              {past.badgeEarned && " · badge earned"}
            </p>
          </Emblem>
        ))}
      </div>
    </>
  );
}

/**
 * Compact drops the line above the title and gives the title the smaller style, but keeps it an
 * h2.
 */
export function WeekBanner({ week, compact }: { week: ProgrammeWeek; compact?: boolean }) {
  // When this comes back empty, the dot that separates it from the hub's name is left out too.
  const range = weekDateRange(week.startsAt, week.endsAt);
  return (
    <Emblem of={week}>
      {!compact && <p className="hvk-eyebrow">Community Hub{range && ` · ${range}`}</p>}
      <h2 className={compact ? "community-name" : "hvk-heading"}>{week.title}</h2>
      <p className="hvk-text">{week.description}</p>
    </Emblem>
  );
}

function WeeklyProgress({ week }: { week: ProgrammeWeek }) {
  const { bonus, completionBadge: badge } = week;
  // The text and the bar share these two counts. 3 of 5 gives 0.6, and a week without challenges
  // gives 0, since the division is skipped when there is nothing to divide by.
  const { done, of } = weekCounts(week);
  const left = countdown(week.endsAt);
  // The badge is optional: without one the hint changes and the emblem is left out. An unearned
  // badge shows its name under a neutral glyph and colour, and its own look appears once it is
  // earned.
  return (
    <section className="community-stack community-stack--close">
      <p className="community-ends">
        <strong>
          {done} of {of} challenges
        </strong>
        {left && <span className="hvk-note">◷ {left}</span>}
      </p>
      <ProgressBar value={of && done / of} label="Challenges of this week" />
      <p className="hvk-note">
        {badge
          ? "Complete them all this week to earn the badge."
          : "Each one counts towards your score. This week has no badge."}
      </p>
      {bonus && (
        <p className="hvk-text">
          Optional discovery: <strong>{bonus.title}</strong>. {bonus.text} It earns no score and is never
          needed to finish the week.
        </p>
      )}
      {badge && (
        <Emblem of={badge.earned ? badge : { glyph: "◌", accent: "slate" }}>
          <h3 className="community-name">{badge.name}</h3>
          <p className="hvk-note">
            {badge.earned ? "Earned, and yours permanently" : "Locked until the set is complete"}
          </p>
        </Emblem>
      )}
    </section>
  );
}

/**
 * The bar covers only the stretch between two rank floors, not the whole score. With floors 100
 * and 300 and a total of 150 it stands at 50 / 200 = 0.25, and the text says 150 more are needed.
 * Without a next rank the bar is full and no subtraction is made.
 */
function Rank({ rank, nextRank, totalPoints, pointsThisWeek }: MyProgress) {
  return (
    <section className="community-stack community-stack--close">
      <p className="community-ends">
        <strong>
          Rank {rank.number}: {rank.name}
        </strong>
        <span className="hvk-note">
          {totalPoints} score · {pointsThisWeek} this week
        </span>
      </p>
      <ProgressBar
        value={nextRank ? (totalPoints - rank.floor) / (nextRank.floor - rank.floor) : 1}
        label="Towards the next rank"
      />
      <p className="hvk-note">
        {nextRank ? `${nextRank.floor - totalPoints} more to ${nextRank.name}.` : "There is no higher rank."}
      </p>
    </section>
  );
}

function WeekChallengeCard({
  title,
  description,
  scorePoints,
  target,
  progress,
  completedAt,
}: WeekChallenge) {
  // Whether it reads as completed depends on completedAt, not on comparing progress with target. A
  // target of 1 needs no count or bar; with 2 of 5 the card says "3 to go" and the bar stands at
  // 0.4.
  return (
    <article className="community-card">
      <header className="community-ends">
        <h3 className="community-name">{title}</h3>
        {completedAt ? (
          <span className="community-done">✓ Completed</span>
        ) : (
          <span className="community-mark">+{scorePoints} score</span>
        )}
      </header>
      <p className="hvk-text">{description}</p>
      {target === 1 ? (
        <p className="hvk-note">{completedAt ? "One action, done" : "One action"}</p>
      ) : (
        <>
          <p className="community-ends hvk-note">
            <span>
              {progress} of {target}
            </span>
            <span>{completedAt ? "done" : `${target - progress} to go`}</span>
          </p>
          <ProgressBar value={progress / target} label={title} />
        </>
      )}
    </article>
  );
}
