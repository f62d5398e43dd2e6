/** What readers would see once the collaborator's version is taken, although the owner's hides it. */
import type { ObjectChange } from "../../../common/collab/change-review.ts";
import { areAlike } from "../../../common/list-changes.ts";
import { rankOf } from "../../../common/spoiler-levels.ts";
import { mappingOrEmpty, textOrEmpty } from "../../../common/unknown-values.ts";
import { textForStrangers } from "../../documents/text-for-strangers.ts";
import {
  FIELD_SPOILERS_KEY,
  fieldSpoilerLevel,
  type SpoilerThreshold,
  stripSpoilerBlocks,
} from "../../store/rules/spoilers.ts";
import { fieldsOfTheirs } from "./entry-decisions.ts";

export function uncoversWords(entry: ObjectChange): boolean {
  const taken = fieldsOfTheirs(entry);
  return entry.fields.some(({ field, base, local, proposed }) => {
    if (!taken.includes(field)) return false;
    if (field === "spoiler_level") return rankOf(local ?? "public") > rankOf(proposed ?? "public");
    if (field === FIELD_SPOILERS_KEY) {
      const levelIn = (levels: unknown, key: string) =>
        rankOf(fieldSpoilerLevel({ [FIELD_SPOILERS_KEY]: levels }, key) ?? "public");
      return Object.keys(mappingOrEmpty(local)).some((key) => levelIn(local, key) > levelIn(proposed, key));
    }
    // Where theirs shows a passage to some readers only, yours may hide it from those too.
    const thresholds = (["teased", "revealed"] as const).filter((level) =>
      textOrEmpty(proposed).includes(`[spoiler:${level}]`),
    );
    return ["public" as const, ...thresholds].some((threshold) => {
      const yours = sentencesOf(local, threshold);
      if (yours.hidden.size === 0) return false;
      const theirs = sentencesOf(proposed, threshold);
      // They may have written in that very passage. Then only what both began with tells that it is the same.
      const open = ["", ...theirs.shown, ...sentencesOf(base, threshold).shown, ""].join("\n");
      // A part of a sentence can be hidden too. A mere name stands in many others.
      const isSentence = (words: string) => /\s\S+\s/.test(words);
      const fresh = [...theirs.shown].filter((words) => !yours.shown.has(words));
      const isOpen = (words: string) =>
        isSentence(words)
          ? open.includes(words) || fresh.some((other) => areAlike(words, other))
          : open.includes(`\n${words}\n`);
      return [...yours.hidden].some((words) => !theirs.hidden.has(words) && isOpen(words));
    });
  });
}

const MARKER = /^(?:[\s>!\\#*+-]|\d+[.)](?=\s))*(?:\[(?:spoiler|audience):[^\]]*\]\s*)?/i;

function sentencesOf(
  value: unknown,
  threshold: SpoilerThreshold,
): Record<"shown" | "hidden", ReadonlySet<string>> {
  const split = (text: string) =>
    text.split(/\n|(?<=[.!?…])\s+/).flatMap((words) => words.replace(MARKER, "").trim() || []);
  const text = textOrEmpty(value);
  const shown = new Set(split(textForStrangers(stripSpoilerBlocks(text, threshold), threshold).text));
  return { shown, hidden: new Set(split(text).filter((words) => !shown.has(words))) };
}
