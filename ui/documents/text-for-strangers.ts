import { textForAudience } from "../../common/campaign/audience-tags.ts";
import { EVERYONE } from "../../common/campaign/audiences.ts";
import { withoutComments } from "../../common/markdown-comments.ts";
import type { SpoilerThreshold } from "../store/rules/spoilers.ts";

const NOBODY = { players: [] };

/** For eyes outside the campaign: without the writer's comments, and without what is for the game master or some players. */
export function textForStrangers(markdown: string, threshold: SpoilerThreshold) {
  const { text, hidBytes } = textForAudience(markdown, EVERYONE, NOBODY, threshold);
  return { text: withoutComments(text), hidBytes };
}
