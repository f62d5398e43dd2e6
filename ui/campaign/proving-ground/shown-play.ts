/** What was played while the spoiler filter showed more may tell what it hides now. It is neither shown nor sent. */
import type { TableMessage, TurnState } from "../../../common/campaign/proving-ground/session.ts";
import type { SpoilerThreshold } from "../../../common/settings.ts";
import { showsNoMore } from "../../../common/spoiler-levels.ts";

type Play = Pick<TurnState, "transcript" | "summary" | "summaryThreshold">;

const isShownUnder =
  (threshold: SpoilerThreshold) =>
  ({ spoilerThreshold }: TableMessage): boolean =>
    showsNoMore(spoilerThreshold, threshold);

export const shownPlay = (
  { transcript, summary, summaryThreshold }: Play,
  threshold: SpoilerThreshold,
): Pick<Play, "transcript" | "summary"> => ({
  transcript: transcript.filter(isShownUnder(threshold)),
  summary: showsNoMore(summaryThreshold, threshold) ? summary : "",
});

export function isPlayHeldBack(play: Play, threshold: SpoilerThreshold): boolean {
  const { transcript, summary } = shownPlay(play, threshold);
  return transcript.length < play.transcript.length || summary !== play.summary;
}

/** The play after a turn that went on from what was shown: the rest keeps its place. */
export function withHeldBack(before: Play, after: Play, threshold: SpoilerThreshold): Play {
  const isShown = isShownUnder(threshold);
  const { transcript, summary } = after;
  const isFolded = summary !== shownPlay(before, threshold).summary;
  return {
    transcript: [
      ...before.transcript.filter((message) => !isShown(message) || transcript.includes(message)),
      ...transcript
        .filter((message) => !before.transcript.includes(message))
        .map((message) => ({ ...message, spoilerThreshold: threshold })),
    ],
    ...(isFolded
      ? { summary, summaryThreshold: threshold }
      : { summary: before.summary, summaryThreshold: before.summaryThreshold }),
  };
}
