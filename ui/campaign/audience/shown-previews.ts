/**
 * What the game master was last shown of each audience's copy. Whatever is sent from the very same state has to be the same
 * text: a fault of ours would otherwise tell people what no preview has shown.
 */
import { create } from "zustand";

import { resetWithWorld } from "../../store/world-reset.ts";
import { type PayloadSource, fightIsUpcoming } from "./audience-payload.ts";
import { isSameSource } from "./last-answer.ts";

export type PreviewedPart = "payload" | "Scene" | "map";

const shown = new Map<string, { madeFrom: readonly unknown[]; text: string }>();

/** The keys of the audiences that would have been sent something else, when the table was last to be told something. */
export const useUnlikePreviews = create<readonly string[]>()(() => []);

resetWithWorld(() => {
  shown.clear();
  useUnlikePreviews.setState([], true);
});

export const payloadMadeFrom = ({ campaign, share, facts, conditionNames, liveScene }: PayloadSource) => [
  campaign,
  share,
  facts,
  conditionNames,
  fightIsUpcoming(campaign, liveScene),
];

export function notePreview(
  part: PreviewedPart,
  audienceKey: string,
  madeFrom: readonly unknown[],
  text: string,
): void {
  shown.set(`${part} ${audienceKey}`, { madeFrom, text });
}

/** Also when nothing was shown of this state. */
export function isAsPreviewed(
  part: PreviewedPart,
  audienceKey: string,
  madeFrom: readonly unknown[],
  text: string,
): boolean {
  const preview = shown.get(`${part} ${audienceKey}`);
  return !preview || preview.text === text || !isSameSource(preview.madeFrom, madeFrom);
}

/** For each publication. Once one has differed, only what is shown from then on counts, or no second try could succeed. */
export function reportUnlike(audienceKeys: readonly string[]): void {
  if (audienceKeys.length > 0) shown.clear();
  else if (useUnlikePreviews.getState().length === 0) return;
  useUnlikePreviews.setState(audienceKeys, true);
}
