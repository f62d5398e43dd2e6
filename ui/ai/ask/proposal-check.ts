/** Holds what the model proposed against the world as it is now. Only what the world bears out can be saved. */
import { slugify } from "../../../common/new-ids.ts";
import {
  MAX_PROPOSAL_DESCRIPTION,
  PROPOSABLE_TYPES,
  type ProposableType,
  type ProposedEntry,
} from "../../../common/ai/assistant.ts";
import type { FrontMatter } from "../../../common/entries.ts";
import type { EnumList } from "../../../common/one-file.ts";
import { isOneOf, isText } from "../../../common/unknown-values.ts";
import { entryAddress } from "../../store/entry-address.ts";
import { freeStubId } from "../../store/entry-index.ts";
import { entryIndexOf, findEntryById } from "../../store/entry-index.ts";
import type { LoadedEntry } from "../../store/loaded-entry.ts";
import { extractWikiLinks, wikiLink, wikiLinkTarget } from "../../store/rules/wiki-links.ts";
import { type CultureNameList, cultureNameSources } from "../../views/random/random-name.ts";

/**
 * The key is both what the proposal calls the link and the front matter field it is saved in. The
 * target is the type that a linked entry must have. Without many, one id is kept and saved as a
 * single link instead of a list.
 */
interface LinkField {
  key: string;
  label: string;
  target: string;
  many: boolean;
}

const one = (key: string, label: string, target: string): LinkField => ({ key, label, target, many: false });
const many = (key: string, label: string, target: string): LinkField => ({ key, label, target, many: true });

/**
 * A key that is not listed under the proposal's type is dropped without a problem, so a proposal
 * cannot set other fields of an entry, such as spoiler_level. Adding a row here is what lets a
 * field through.
 */
const LINK_FIELDS: Readonly<Record<ProposableType, readonly LinkField[]>> = {
  character: [
    many("species", "Species", "species"),
    many("cultures", "Culture", "culture"),
    many("factions", "Faction", "faction"),
    one("birthplace", "Birthplace", "place"),
    one("current_location", "Current location", "place"),
  ],
  artifact: [
    one("creator", "Creator", "character"),
    one("current_owner", "Current owner", "character"),
    one("current_location", "Current location", "place"),
  ],
  place: [
    one("parent_place", "Containing place", "place"),
    many("inhabitant_species", "Inhabitant species", "species"),
    many("inhabitant_cultures", "Inhabitant cultures", "culture"),
  ],
};

export interface ProposalProblem {
  message: string;
  /** The route on which it can be mended. */
  to?: string;
}

export interface CheckedProposal {
  ok: true;
  type: ProposableType;
  /** Only fields with at least one id. */
  links: (LinkField & { ids: string[] })[];
  description: string;
  /**
   * For a character at least one of these has a list with a value in it. For a place or an
   * artifact there may be none.
   */
  sources: CultureNameList[];
}

export type ProposalCheck = CheckedProposal | { ok: false; problems: ProposalProblem[] };

export interface ProposalWorld {
  entries: readonly LoadedEntry[];
  pickLists: readonly EnumList[];
  /** What an entry is called in a sentence: a hidden one must not be named. */
  nameOf: (row: LoadedEntry) => string;
}

/**
 * Gathers the problems of links, description and names together, so that they can be shown at
 * once. An unknown type alone returns early, because the link fields are looked up by type.
 */
export function checkProposal(proposal: ProposedEntry, world: ProposalWorld): ProposalCheck {
  const { type } = proposal;
  const { entries } = world;
  if (!isOneOf(PROPOSABLE_TYPES, type)) {
    return {
      ok: false,
      problems: [{ message: "Tavro can make a character, an item or a place. Ask for one of those." }],
    };
  }
  const problems: ProposalProblem[] = [];
  const links = Object.entries(proposal.links).flatMap(([key, values]) => {
    const field = LINK_FIELDS[type].find((known) => known.key === key);
    if (!field) return [];
    // The cut comes before the check. For a single field ["quay", "gone"] passes with quay, while
    // ["gone", "quay"] is refused for "gone" and quay is never looked at.
    const ids = idsIn(values).slice(0, field.many ? undefined : 1);
    problems.push(...ids.flatMap((id) => linkProblem(field, id, world) ?? []));
    // An id that has just been reported must not count as a source of names further down. A
    // character whose one culture is unknown is therefore told of the missing link and also that
    // it needs a culture.
    const kept = ids.filter((id) => findEntryById(entries, id, field.target));
    return kept.length > 0 ? [{ ...field, ids: kept }] : [];
  });

  // Trimmed before it is measured, so blank space at the ends does not count towards the limit. A
  // description of exactly the limit passes.
  const description = proposal.description?.trim() ?? "";
  if (description.length > MAX_PROPOSAL_DESCRIPTION) {
    problems.push({ message: "The description is too long to save. Ask again for a shorter one." });
  }
  // A mention may point to an entry of any type, so the lookup names none.
  for (const { id } of extractWikiLinks(description).filter((link) => !findEntryById(entries, link.id))) {
    problems.push({
      message: `The description mentions "${id}", which is not in your world. Nothing is saved from it.`,
    });
  }

  // Needs the checked links from above: for a character or a place, these ids are known to be
  // cultures.
  const cultureIds = nameSourceCultures(type, links, entries);
  const cultures = entryIndexOf(entries).byType.get("culture") ?? [];
  const sources = cultureNameSources(
    cultureIds,
    cultures.map(({ entry }) => ({ id: entry.id, name: entry.name, frontmatter: entry })),
    world.pickLists,
  );
  // Only a character is refused for want of names. A place or an artifact goes on, and its rolled
  // name is then empty until somebody types one.
  if (type === "character" && !sources.some(({ list }) => list && list.values.length > 0)) {
    problems.push(namelessProblem(cultureIds[0], world));
  }

  if (problems.length === 0) return { ok: true, type, links, description, sources };
  // The first of several equal messages stays. [[gone]] and [[gone|again]] are two links but give
  // one sentence.
  const isFirst = ({ message }: ProposalProblem, place: number) =>
    problems.findIndex((other) => other.message === message) === place;
  return { ok: false, problems: problems.filter(isFirst) };
}

/** Links and bare ids alike, each once. */
function idsIn(values: unknown): string[] {
  // The values come from a model or from front matter, so their shape is not relied on. Wrapping
  // and flattening takes a single text, a list or undefined alike, and what is not text falls out.
  // ["[[hull]]", "hull"] becomes ["hull"].
  const ids = [values]
    .flat()
    .filter(isText)
    .map((value) => wikiLinkTarget(value) ?? value.trim());
  return [...new Set(ids)].filter((id) => id !== "");
}

/**
 * Looks for the id under the wanted type first, since one id may belong to entries of two types.
 * Only when that fails does it look under any type, to tell a wrong type from a missing entry.
 */
function linkProblem(
  { label, target }: LinkField,
  id: string,
  { entries, nameOf }: ProposalWorld,
): ProposalProblem | null {
  if (findEntryById(entries, id, target)) return null;
  const other = findEntryById(entries, id);
  return other
    ? { message: `${label}: ${nameOf(other)} is a ${other.type}, not a ${target}.`, to: entryAddress(id) }
    : {
        message: `${label}: "${id}" is not in your world. Add it first, then ask again.`,
        to: `/browser?type=${target}`,
      };
}

function namelessProblem(cultureId: string | undefined, { entries, nameOf }: ProposalWorld): ProposalProblem {
  if (cultureId === undefined) {
    return {
      message:
        "A character’s name comes from its culture. Add a culture first, or say which one in your question.",
      to: "/browser?type=culture",
    };
  }
  // The id got here through the check of the cultures field, so the entry is found. The bare id in
  // the message covers the type of the lookup.
  const culture = findEntryById(entries, cultureId, "culture");
  return {
    message: `${culture ? nameOf(culture) : cultureId} has no names yet. Add some in its Names section, then ask again.`,
    to: entryAddress(cultureId),
  };
}

/** An item is named by the people of whoever made it or holds it. */
function nameSourceCultures(
  type: ProposableType,
  links: CheckedProposal["links"],
  entries: readonly LoadedEntry[],
): string[] {
  const linked = (wanted: string) => links.find(({ key }) => key === wanted)?.ids ?? [];
  if (type !== "artifact") return linked(type === "character" ? "cultures" : "inhabitant_cultures");
  const people = [...linked("creator"), ...linked("current_owner")];
  // The cultures of these people are raw front matter, which idsIn brings to plain ids. A culture
  // shared by creator and owner counts once, and the creator's come first.
  return idsIn(people.flatMap((id) => findEntryById(entries, id, "character")?.entry["cultures"]));
}

const LONGEST_NAME = 120;

function nameProblem(name: string): string | null {
  if (name === "") return "Give it a name first.";
  if (name.length > LONGEST_NAME) return `A name has at most ${LONGEST_NAME} characters.`;
  // Brackets and the bar are the marks of a wiki link, in which a name may come to stand.
  return /[[\]|]/.test(name) ? "A name cannot have square brackets or a bar in it." : null;
}

export interface BuiltEntry {
  type: ProposableType;
  fields: FrontMatter & { id: string };
  /** A character joins them once it exists, so that each faction lists its new member too. */
  factions: string[];
}

/** Throws the reason when the name will not do. */
export function buildProposedEntry(
  check: CheckedProposal,
  chosenName: string,
  existingIds: Iterable<string>,
): BuiltEntry {
  const name = chosenName.trim();
  const problem = nameProblem(name);
  if (problem) throw new Error(problem);
  // Creating an entry replaces one of the same id, and two ids that differ in case only are one file.
  const taken = new Set([...existingIds].map((id) => id.toLowerCase()));
  // A name may leave nothing for a slug, as "Мира" does, and the type then serves as the id. With
  // "Mira" and "mira-2" present, the name "Míra" gets mira-3. The taken ids are in lower case, so
  // the wanted one must be too.
  const id = freeStubId(slugify(name) || check.type, (wanted) => taken.has(wanted));
  const fields: BuiltEntry["fields"] = { id, name, needs_followup: true, halvek_made: true };
  // Factions stay out of the fields and are returned beside them, to be joined after the entry has
  // been created.
  for (const field of check.links.filter(({ key }) => key !== "factions")) {
    const links = field.ids.map((linked) => wikiLink(linked));
    // A checked link has at least one id, so the first link is there.
    fields[field.key] = field.many ? links : links[0];
  }
  if (check.description !== "") fields["description"] = check.description;
  return { type: check.type, fields, factions: check.links.find(({ key }) => key === "factions")?.ids ?? [] };
}
