/** Names made of fixed words and draws from the name lists of cultures. */
import type { FrontMatter } from "../../../common/entries.ts";
import type { EnumList, EnumListValue } from "../../../common/one-file.ts";
import type { NamePatternStep } from "../../../common/world-settings.ts";
import { isFilledText, ownValue, recordsIn } from "../../../common/unknown-values.ts";
import { rollValues, weightedDraw, type RandomSource } from "./weighted-draw.ts";

/** One kind of name that a culture has, such as its family names. */
export interface CultureNameList {
  culture: string;
  cultureName: string;
  label: string;
  /** Absent while the kind of name has no pick list, or one that the world does not have any more. */
  list?: EnumList;
}

/** What a culture's front matter says of its names. */
export interface CultureNameType {
  label: string;
  /** The id of a pick list; empty until one is chosen. */
  list: string;
}

export const CULTURE_NAMES_KEY = "name_lists";

export function readCultureNameTypes(frontmatter: FrontMatter): CultureNameType[] {
  return recordsIn(ownValue(frontmatter, CULTURE_NAMES_KEY)).flatMap(({ label, list }) =>
    isFilledText(label) ? [{ label, list: isFilledText(list) ? list : "" }] : [],
  );
}

export interface CultureEntry {
  id: string;
  name: string;
  frontmatter: FrontMatter;
}

/** The kinds of names that these cultures have, in their order. */
export function cultureNameSources(
  cultureIds: readonly string[],
  cultures: readonly CultureEntry[],
  lists: readonly EnumList[],
): CultureNameList[] {
  return [...new Set(cultureIds)].flatMap((id) => {
    const culture = cultures.find((one) => one.id === id);
    if (!culture) return [];
    return readCultureNameTypes(culture.frontmatter).map(({ label, list: listId }): CultureNameList => {
      const list = lists.find((one) => one.id === listId);
      return { culture: id, cultureName: culture.name || id, label, ...(list && { list }) };
    });
  });
}

const sourceOf = (step: NamePatternStep, sources: readonly CultureNameList[]): CultureNameList | undefined =>
  step.kind === "list"
    ? sources.find(({ culture, label }) => culture === step.culture && label === step.label)
    : undefined;

/** Why no name can be made with this step. */
export function nameStepProblem(step: NamePatternStep, sources: readonly CultureNameList[]): string | null {
  if (step.kind === "text") return step.text.trim() === "" ? "A text step needs some text." : null;
  const source = sourceOf(step, sources);
  if (!source) {
    return `${step.label} is not a name type of this character’s cultures any more. Remove the step.`;
  }
  if (source.list && source.list.values.length > 0) return null;
  const listName = source.list?.name ?? `${source.cultureName} ${source.label}`;
  return `${listName} has no names yet. Add some on the ${source.cultureName} culture.`;
}

export type RandomName = { ok: true; name: string } | { ok: false; problems: string[] };

export function buildRandomName(
  steps: readonly NamePatternStep[],
  sources: readonly CultureNameList[],
  random: RandomSource = Math.random,
): RandomName {
  if (steps.length === 0) return { ok: false, problems: ["Add a step with + to build the name."] };
  const problems = steps.flatMap((step) => nameStepProblem(step, sources) ?? []);
  if (problems.length > 0) return { ok: false, problems: [...new Set(problems)] };

  const lists = steps.map((step) => sourceOf(step, sources)?.list);
  const queues = new Map<string, EnumListValue[]>();
  for (const list of lists) {
    if (!list || queues.has(list.id)) continue;
    queues.set(list.id, drawNames(list, lists.filter((one) => one?.id === list.id).length, random));
  }
  const words = steps.map((step, place) =>
    step.kind === "text" ? step.text.trim() : queues.get(lists[place]!.id)!.shift()!.value,
  );
  return { ok: true, name: words.join(" ") };
}

/** Different names as long as the list has them. */
function drawNames(list: EnumList, count: number, random: RandomSource): EnumListValue[] {
  const values = rollValues(list);
  const different = Math.min(count, values.length);
  return [
    ...weightedDraw(values, different, { repeats: false }, random),
    ...weightedDraw(values, count - different, { repeats: true }, random),
  ];
}
