/** Who speaks in a screenplay, and which of the world's characters that is. */
import type { AnyEntry } from "../../store/loaded-entry.ts";
import { wordsIn } from "../../store/rules/stored-values.ts";
import { NO_NAMES } from "../link-names.ts";
import { withoutCaret } from "./elements.ts";
import { parseScript } from "./read-script.ts";
import { withLinksAsNames } from "./script-links.ts";

export interface CastMember {
  name: string;
  speeches: number;
  lines: number;
}

/** The name in a cue, in capitals, without extensions such as "(V.O.)". */
export function speakerKey(cue: string): string {
  const [name = ""] = withLinksAsNames(withoutCaret(cue), NO_NAMES).split("(", 1);
  return name.replace(/\s+/g, " ").trim().toUpperCase();
}

export function scriptCast(source: string): CastMember[] {
  const cast = new Map<string, CastMember>();
  let speaker: CastMember | undefined;
  for (const { type, text } of parseScript(source).elements) {
    if (type === "character") {
      const name = speakerKey(text);
      speaker = name === "" ? undefined : (cast.get(name) ?? { name, speeches: 0, lines: 0 });
      if (!speaker) continue;
      speaker.speeches += 1;
      cast.set(name, speaker);
    } else if (type === "dialogue") {
      if (speaker) speaker.lines += text.split("\n").filter((line) => line.trim() !== "").length;
    } else if (type !== "parenthetical") speaker = undefined;
  }
  return [...cast.values()].toSorted(
    (one, other) =>
      other.speeches - one.speeches || other.lines - one.lines || one.name.localeCompare(other.name),
  );
}

/** The ids of the characters by every name that a cue may give them. */
export function characterIdsByKey(characters: readonly AnyEntry[]): Map<string, string> {
  return new Map(
    characters.flatMap(({ entry }) =>
      [entry.name, ...wordsIn(entry["aliases"])].map((name) => [name.toUpperCase(), entry.id] as const),
    ),
  );
}

/** "MARY-ANNE O'NEIL" as one would write it in a sentence. */
export function nameFromSpeakerKey(key: string): string {
  return key
    .toLowerCase()
    .replace(/(?<=^|[\s.-]|^\p{L}['’]|\s\p{L}['’])\p{L}/gu, (letter) => letter.toUpperCase());
}
