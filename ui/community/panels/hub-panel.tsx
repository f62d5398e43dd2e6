/*
 * Draws the community's start page from four separate readings: progress, announcements,
 * challenges and badges. Progress feeds two cards that are present in every state and explain
 * their own gaps, while the badge card, the news and the challenges appear only when there is
 * something in them. At most one notice about absence stands at the top, and its retry reloads all
 * four readings. The cards lead on to the other tabs by links.
 */
import { Link } from "react-router";

import type { CommunityChallenge, EarnedBadge } from "../../../common/community/badges.ts";
import type { MyProgress } from "../../../common/community/progress.ts";
import { ProgressBar } from "../../widgets/progress-bar.tsx";
import { type CommunityTab, communityRoute } from "../community-routes.ts";
import { featuredAchievement, newestBadge, nextMilestone, weekCounts } from "../model/progress-rules.ts";
import {
  type Reading,
  useBadgesStore,
  useChallengesStore,
  useCommunityAnnouncementsStore,
  useProgressStore,
  useReading,
} from "../model/readings.ts";
import { countdown } from "../model/times.ts";
import { dayAndMonth } from "../../widgets/written-dates.ts";
import { NextLevel } from "./achievements-panel.tsx";
import { AnnouncementItem } from "./announcements-panel.tsx";
import { Absence, AVAILABILITY_SENTENCES, Emblem, PanelHead } from "./parts.tsx";
import { WeekBanner } from "./weekly-panel.tsx";

export function HubPanel() {
  // Each reading has its own availability and value, so one part of the page can fill while
  // another is still being fetched.
  const progress = useReading(useProgressStore);
  const announcements = useReading(useCommunityAnnouncementsStore);
  const challenges = useReading(useChallengesStore);
  const badges = useReading(useBadgesStore);
  // A null value is turned into an empty list first, so newestBadge gets an array before the
  // badges have arrived as well.
  const badge = newestBadge(badges.value ?? []);
  // Takes the first announcement in the order the reading gives. With a null value or an empty
  // list, news is undefined and its section is left out.
  const [news] = announcements.value ?? [];
  // Signing in would not help with a service that is away.
  const absent = announcements.availability === "unavailable" ? announcements : progress;
  // What was away with the service comes back with it.
  const reload = async () => {
    // Waits for all four, so the promise handed to the notice settles successfully only when the
    // last reload is done. One that rejects makes the whole retry reject, though the others keep
    // running.
    await Promise.all([progress, announcements, challenges, badges].map((reading) => reading.reload()));
  };
  // Loading draws no notice here, because both progress cards already say that progress is being
  // fetched. Challenges and badges get no notice of their own: without a value they are simply not
  // drawn.
  return (
    <>
      {absent.availability !== "loading" && (
        <Absence
          of={{ ...absent, reload }}
          what="your progress"
          signIn="Sign in to vote, earn badges and write to us."
        />
      )}
      <div className="community-cards">
        <HubWeekCard progress={progress} />
        <HubAchievementsCard progress={progress} />
        {badge && <NewlyEarnedCard badge={badge} />}
      </div>
      <div className="community-halves">
        {news && (
          <section>
            <PanelHead title="From Fernhollow Games">
              <TabLink to="announcements">All announcements →</TabLink>
            </PanelHead>
            <AnnouncementItem {...news} />
          </section>
        )}
        {challenges.value && challenges.value.length > 0 && (
          <section>
            <PanelHead title="Your challenges" />
            {challenges.value.map((challenge) => (
              <ChallengeCard key={challenge.challengeUid} challenge={challenge} />
            ))}
          </section>
        )}
      </div>
    </>
  );
}

/**
 * With replace, the new tab takes the place of the current history entry, so going back does not
 * step through the tabs opened by these links.
 */
function TabLink({ to, children }: { to: CommunityTab; children: string }) {
  return (
    <Link className="community-link" to={communityRoute(to)} replace>
      {children}
    </Link>
  );
}

/**
 * Falls into two cases: a week to show, or a sentence saying why there is none.
 * AVAILABILITY_SENTENCES has no entry for "ready" or "empty", so those two reach the sentence that
 * no week is running.
 */
function HubWeekCard({ progress: { value, availability } }: { progress: Reading<MyProgress> }) {
  const week = value?.week;
  const left = week && countdown(week.endsAt);
  // The zeros only keep the destructuring valid when there is no week; that branch does not draw
  // them. A week with no challenges also gives 0 for "of", and the bar's "of && done / of" then
  // yields 0 and not NaN. With 3 of 4 complete it yields 0.75.
  const { done, of } = week ? weekCounts(week) : { done: 0, of: 0 };
  return (
    <section className="community-card">
      <header className="community-ends">
        <p className="hvk-eyebrow">This week</p>
        {left && <p className="hvk-note">◷ {left}</p>}
      </header>
      {week ? (
        <>
          <WeekBanner week={week} compact />
          <p className="community-ends hvk-note">
            <span>
              {done} of {of} complete
            </span>
            <span>{week.completionBadge?.name}</span>
          </p>
          <ProgressBar value={of && done / of} label="Challenges of this week" />
        </>
      ) : (
        <p className="hvk-text">
          {AVAILABILITY_SENTENCES[availability] ??
            "No week is running right now. Your achievements keep counting in the meantime."}
        </p>
      )}
      <footer>
        <TabLink to="weekly">Open this week →</TabLink>
      </footer>
    </section>
  );
}

/**
 * Works like the week card: the availability sentence is used when there is no achievement to
 * feature, and the plain "no achievements yet" when the availability has no sentence.
 */
function HubAchievementsCard({ progress: { value, availability } }: { progress: Reading<MyProgress> }) {
  const featured = featuredAchievement(value?.achievements ?? []);
  // Stays undefined without a featured achievement, so nextMilestone is not called on nothing. The
  // footer then shows the link alone.
  const next = featured && nextMilestone(featured);
  // Level 0 adds nothing to the title; from level 1 on, the level is written after it.
  return (
    <section className="community-card">
      <header className="community-ends">
        <p className="hvk-eyebrow">Achievement progress</p>
        <p className="hvk-note">permanent</p>
      </header>
      {featured ? (
        <>
          <Emblem of={featured}>
            <h2 className="community-name">
              {featured.title}
              {featured.level > 0 && ` · Level ${featured.level}`}
            </h2>
          </Emblem>
          <NextLevel achievement={featured} atTheTop="Every level reached." />
        </>
      ) : (
        <p className="hvk-text">{AVAILABILITY_SENTENCES[availability] ?? "There are no achievements yet."}</p>
      )}
      <footer className="community-ends">
        <TabLink to="achievements">All achievements →</TabLink>
        {next && (
          <p className="hvk-note">
            {next.name} at level {next.level}
          </p>
        )}
      </footer>
    </section>
  );
}

/**
 * Expects a badge that exists: the caller leaves the card out when newestBadge finds none.
 */
function NewlyEarnedCard({ badge }: { badge: EarnedBadge }) {
  return (
    <section className="community-card">
      <header className="community-ends">
        <p className="hvk-eyebrow">Newly earned</p>
        <p className="hvk-note">{dayAndMonth(badge.grantedAt)}</p>
      </header>
      <Emblem of={badge}>
        <h2 className="community-name">{badge.name}</h2>
        <p className="hvk-text">{badge.description}</p>
      </Emblem>
      <footer>
        <TabLink to="profile">Your badge collection →</TabLink>
      </footer>
    </section>
  );
}

function ChallengeCard({ challenge }: { challenge: CommunityChallenge }) {
  const { title, description, scorePoints, completedAt, endsAt } = challenge;
  // A completed challenge gives false here, so neither a countdown nor its separating dot is drawn
  // after the points. An open one shows the time left, if countdown returns any text.
  const left = !completedAt && countdown(endsAt);
  // React would write data-done={false} into the page as "false", and a style that asks only for
  // the attribute would match it. Turning false into undefined leaves the attribute out for open
  // challenges.
  return (
    <article className="community-row" data-done={completedAt !== null || undefined}>
      <Emblem of={challenge}>
        <header className="community-ends">
          <h3 className="community-name">{title}</h3>
          {completedAt && <span className="community-done">✓ Completed</span>}
        </header>
        <p className="hvk-text">{description}</p>
        <p className="hvk-note">
          +{scorePoints} Worldbuilder Score{left && ` · ${left}`}
        </p>
      </Emblem>
    </article>
  );
}
