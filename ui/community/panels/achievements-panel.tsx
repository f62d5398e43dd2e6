/*
 * Draws the achievements tab: a fixed primer, a count of what has been started, and the
 * achievements grouped by category. All of it comes from one progress reading, which is also
 * handed on for the case that there is nothing to show. Each card takes its own achievement and
 * works out its next milestone, while the part about the next level is exported so that it can be
 * drawn elsewhere with another closing text.
 */
import type { AchievementProgress } from "../../../common/community/progress.ts";
import { ProgressBar } from "../../widgets/progress-bar.tsx";
import { levelFraction, nextMilestone } from "../model/progress-rules.ts";
import { useProgressStore, useReading } from "../model/readings.ts";
import { Absence, Emblem, PanelHead } from "./parts.tsx";

/**
 * Pairs of heading and text. The heading is also the React key, so no two may be alike.
 */
const PRIMER = [
  [
    "Achievements",
    "Ordinary work in any world counts, while you are signed in and online. They never reset.",
  ],
  ["Badges", "Milestones and finished weeks award them. You choose three for your profile."],
  [
    "What is sent",
    "Only that something happened, such as “a place was recorded”. Never a name or a word of yours.",
  ],
];

export function AchievementsPanel() {
  const progress = useReading(useProgressStore);
  // Without a reading the list is empty, so no category is drawn and the heading stands without
  // its count.
  const achievements = progress.value?.achievements ?? [];
  // A Set keeps the order of first appearance, so the sections follow the order of the
  // achievements as they came: categories a, b, a give a, then b.
  const categories = [...new Set(achievements.map(({ category }) => category))];
  return (
    <>
      <div className="community-cards">
        {PRIMER.map(([name, text]) => (
          <div key={name}>
            <p className="hvk-eyebrow">{name}</p>
            <p className="hvk-note">{text}</p>
          </div>
        ))}
      </div>
      <PanelHead title="Your achievements">
        {progress.value && (
          <p className="hvk-note">
            {achievements.filter(({ level }) => level > 0).length} in progress · milestones award permanent
            badges
          </p>
        )}
      </PanelHead>
      <Absence of={progress} what="your progress" />
      {categories.map((category) => (
        <section key={category} className="community-stack community-stack--close">
          <h3 className="hvk-eyebrow">{category}</h3>
          <div className="community-cards">
            {achievements
              .filter((achievement) => achievement.category === category)
              .map((achievement) => (
                <AchievementCard key={achievement.achievementUid} achievement={achievement} />
              ))}
          </div>
        </section>
      ))}
    </>
  );
}

/**
 * Level 0 means not started. The card is then marked with data-new; otherwise the value is
 * undefined, which makes React leave the attribute out, where false would be written as text.
 */
function AchievementCard({ achievement }: { achievement: AchievementProgress }) {
  const { title, description, level, levelCount, milestones } = achievement;
  const next = nextMilestone(achievement);
  return (
    <article className="community-card" aria-label={title} data-new={level === 0 || undefined}>
      <Emblem of={achievement}>
        <h4 className="community-name">{title}</h4>
        <p className="hvk-note">{level > 0 ? `Level ${level} of ${levelCount}` : "Not started"}</p>
      </Emblem>
      <p className="hvk-text">{description}</p>
      <NextLevel achievement={achievement} atTheTop="Every level reached. It never resets." />
      <p className="community-milestones hvk-note">
        {milestones.map((milestone) => (
          <span
            key={milestone.level}
            className={milestone.earned ? "community-mark" : undefined}
            title={`${milestone.name} at level ${milestone.level}`}
          >
            {milestone.name} · level {milestone.level}
          </span>
        ))}
        {next && <span>next at level {next.level}</span>}
      </p>
    </article>
  );
}

/**
 * A null threshold means that there is no further level, and the caller's text takes the place of
 * the bar. Otherwise the count is set against the threshold: count 7, threshold 10 and level 2
 * read "7 of 10 to level 3".
 */
export function NextLevel({ achievement, atTheTop }: { achievement: AchievementProgress; atTheTop: string }) {
  const { title, count, level, nextThreshold } = achievement;
  if (nextThreshold === null) return <p className="hvk-note">{atTheTop}</p>;
  return (
    <>
      <p className="hvk-note">
        {count} of {nextThreshold} to level {level + 1}
      </p>
      <ProgressBar value={levelFraction(achievement)} label={`${title}, towards level ${level + 1}`} />
    </>
  );
}
