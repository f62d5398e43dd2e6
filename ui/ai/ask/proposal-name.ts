/** A name for a proposed entry, drawn from the lists of one of its cultures. The model never names anything. */
import type { ProposableType } from "../../../common/ai/assistant.ts";
import { buildRandomName, type CultureNameList } from "../../views/random/random-name.ts";
import type { RandomSource } from "../../views/random/weighted-draw.ts";

/** A culture calls its lists what it likes; these are the usual words. Any other list holds given names. */
const LIST_WORDS = [
  ["family", /famil|surname|last|clan|house/i],
  ["place", /place|town|cit(y|ies)|settlement|village/i],
  ["artifact", /item|art[ei]fact|weapon|relic/i],
] as const;

const kindOf = ({ label }: CultureNameList) =>
  LIST_WORDS.find(([, words]) => words.test(label))?.[0] ?? "character";

/** Empty when no list has a name in it. */
export function rollProposalName(
  type: ProposableType,
  sources: readonly CultureNameList[],
  random: RandomSource = Math.random,
): string {
  const anyOf = (lists: readonly CultureNameList[]) => lists[Math.floor(random() * lists.length)];
  const filled = sources.filter(({ list }) => list && list.values.length > 0);
  const own = anyOf(filled.filter((source) => kindOf(source) === type));
  const family =
    own &&
    type === "character" &&
    anyOf(filled.filter((source) => source.culture === own.culture && kindOf(source) === "family"));
  const steps = [own ?? anyOf(filled), family].flatMap((source) =>
    source ? [{ kind: "list" as const, culture: source.culture, label: source.label }] : [],
  );
  const rolled = buildRandomName(steps, filled, random);
  return rolled.ok ? rolled.name : "";
}
