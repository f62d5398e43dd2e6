/**
 * The world's entries made ready for projection: who may see each, which of its fields, and what each item of a list
 * asks of its reader. Beside them, what names each entry, so that a payload can be searched for it.
 */
import { audienceTagProblems, type TagProblem } from "../../../common/campaign/audience-tags.ts";
import {
  type Grant,
  playerAudience,
  type Visibility,
  visibilityReaches,
} from "../../../common/campaign/audiences.ts";
import type { SharedMedia } from "../../../common/campaign/shared-payload.ts";
import { counted } from "../../../common/display-words.ts";
import type { FrontMatter } from "../../../common/entries.ts";
import { addTo } from "../../../common/groups.ts";
import type { SpoilerThreshold } from "../../../common/settings.ts";
import { type ClosedLists, closedLists } from "../../../common/shown-fields.ts";
import { rankOf, SPOILER_LEVELS } from "../../../common/spoiler-levels.ts";
import { isMapping, isOneOf, ownValue, textOrEmpty } from "../../../common/unknown-values.ts";
import { wordsIn } from "../../store/rules/stored-values.ts";
import { extractWikiLinks, frontmatterLinkIds, wikiLinkTarget } from "../../store/rules/wiki-links.ts";
import { detailKeys, type SourceInput } from "../campaign-world.ts";
import type { Campaign } from "../store/campaign-record.ts";
import { classTableOf } from "../store/class-table.ts";
import { type DroppedObject, reconcileEntryBindings, sameBinding } from "../store/entry-bindings.ts";
import { firstFive } from "../words.ts";
import { audienceChoices } from "./audience-choices.ts";
import { fieldRevealVerdict, type Withheld } from "./field-verdict.ts";
import { lastAnswer } from "./last-answer.ts";
import type { NeedleSet } from "./leak-scan.ts";
import { accessTo, NO_ACCESS, type ObjectAccess } from "./object-reach.ts";

/** What a reader must reach to be told of an entry. `NO_ACCESS` is the one that nobody meets. */
export type Requirement = ObjectAccess & { spoilerLevel?: string | undefined };

export interface SourceEntry extends Requirement {
  uid: string;
  label: string;
  fields: FrontMatter;
  /** A field that is not named here is shown to nobody. */
  fieldVisibility: ReadonlyMap<string, Visibility>;
  /** For a list or a group: what each single value in it asks for, in their order. */
  listItemRequires: ReadonlyMap<string, readonly (readonly Requirement[])[]>;
  pictureField?: string | undefined;
  body?: string | undefined;
}

/** An entry as other entries name it. */
export interface Reference {
  uid: string;
  label: string;
  entryType: string;
  /** Its name, its other names, its id and its uid. */
  texts: readonly string[];
  fields: FrontMatter;
  requirement: Requirement;
}

export interface SourceText {
  uid: string;
  label?: string;
  visibility: Visibility;
  text: string;
}

export interface SourceMedia extends Omit<SharedMedia, "projectionUid"> {
  uid: string;
  label?: string;
  visibility: Visibility;
}

export interface Source {
  entries: readonly SourceEntry[];
  /** Those of them that anybody has been granted, by uid and in their order: few, in a world of thousands. */
  granted: ReadonlyMap<string, SourceEntry>;
  texts: readonly SourceText[];
  media: readonly SourceMedia[];
  /** By id. Ids are unique within a type only, so a link may mean several. */
  references: ReadonlyMap<string, readonly Reference[]>;
}

/** What those whom these fields name hide from such a reader. */
export function closedAmongNamed(
  fields: FrontMatter,
  { references }: Pick<Source, "references">,
  threshold: SpoilerThreshold,
): ClosedLists {
  // Other programs also write a bare id.
  const ids = new Set([
    ...frontmatterLinkIds(fields),
    ...singlesIn(fields).map((one) => textOrEmpty(one).trim()),
  ]);
  const named = [...ids].flatMap((id) => references.get(id) ?? []);
  return closedLists(
    (type) => named.filter(({ entryType }) => entryType === type).map((one) => one.fields),
    threshold,
  );
}

export interface Concealment extends NeedleSet {
  /** The keys of the audiences that it is granted to. */
  reaches: readonly string[];
}

export interface ShareSource {
  source: Source;
  concealed: Concealment[];
  withoutIdentity: string[];
  unreadableLevel: string[];
  /** Entries that carry the uid of another one. */
  doubled: string[];
  tagProblems: { uid: string; label: string; problems: TagProblem[] }[];
  fieldHolds: { uid: string; label: string; fields: HeldField[] }[];
  droppedGrants: DroppedObject[];
}

type HeldField = Withheld & { field: string };
type Unshareable = "withoutIdentity" | "unreadableLevel" | "doubled";

/** Of several entries with one uid, only the one that the campaign has seen it in can be meant. */
function unshareableInputs(
  inputs: readonly SourceInput[],
  campaign: Campaign | null,
): Map<SourceInput, Unshareable> {
  const byUid = new Map<string, SourceInput[]>();
  for (const input of inputs) addTo(byUid, input.objectUid, input);
  const bindings = new Map(campaign?.entryBindings?.map((binding) => [binding.objectUid, binding]));
  const found = new Map<SourceInput, Unshareable>();
  for (const input of inputs) {
    const binding = bindings.get(input.objectUid);
    const isMeant =
      byUid.get(input.objectUid)!.length === 1 || (binding !== undefined && sameBinding(binding, input));
    if (input.objectUid === "") found.set(input, "withoutIdentity");
    else if (!isOneOf(SPOILER_LEVELS, input.spoilerLevel ?? "public")) found.set(input, "unreadableLevel");
    else if (!isMeant) found.set(input, "doubled");
  }
  return found;
}

/** The single values of a list or a group, in their order; a group's keys are among them. */
export function singlesIn(value: unknown): unknown[] {
  if (Array.isArray(value)) return value.flatMap(singlesIn);
  return isMapping(value) ? Object.entries(value).flat().flatMap(singlesIn) : [value];
}

/** Whoever holds an entry whole is sent these too, without the names in them that they may not know. */
const HOLDS_NAMES = ["reference-bearing", "list", "nested-map"];

const folded = (text: string) => text.trim().toLowerCase();

function fieldVisibilityForEntry(
  campaign: Campaign,
  { fields, objectUid }: SourceInput,
  access: ObjectAccess,
  itemRequirements: (item: unknown) => Requirement[],
) {
  const grants = new Map<string, Grant[]>();
  const listItemRequires = new Map<string, Requirement[][]>();
  const held = new Map<string, HeldField>();

  function show(field: string, to: readonly Grant[], { isWhole = false } = {}): void {
    const value = ownValue(fields, field);
    const verdict = fieldRevealVerdict(value);
    if (verdict.verdict === "withheld" && !(isWhole && HOLDS_NAMES.includes(verdict.reason))) {
      held.set(field, { field, reason: verdict.reason, sentence: verdict.sentence });
      return;
    }
    if (Array.isArray(value) || isMapping(value) || wikiLinkTarget(value) !== null)
      listItemRequires.set(field, singlesIn(value).map(itemRequirements));
    for (const { audience } of to) addTo(grants, field, { audience, capability: "view" });
  }

  for (const { playerUid, primaryEntryUid, primaryEntryVisibleFields } of campaign.players) {
    const ticked = primaryEntryUid === objectUid ? primaryEntryVisibleFields : [];
    const isWhole = access.wholeTo.includes(playerUid);
    for (const field of isWhole ? detailKeys(fields) : ticked)
      show(field, [{ audience: playerAudience(playerUid), capability: "view" }], { isWhole });
  }
  const name = fields["name"];
  if (name !== undefined && !Array.isArray(name) && access.visibility.grants.length > 0) {
    show("name", access.visibility.grants);
  }
  const fieldVisibility = new Map([...grants].map(([field, to]) => [field, { grants: to }]));
  return { fieldVisibility, listItemRequires, held: [...held.values()] };
}

/** Shorter ones are found in every other word. */
const SHORTEST_NEEDLE = 3;

interface InputWords {
  id: string;
  texts: string[];
  needles: string[];
  problems: TagProblem[];
}

const readWords = new WeakMap<SourceInput, InputWords>();

/** What no grant changes about an entry, read once. */
function wordsOf(input: SourceInput): InputWords {
  const known = readWords.get(input);
  if (known) return known;
  const { label, fields, objectUid, body = "" } = input;
  const id = textOrEmpty(fields["id"]);
  const texts = [...new Set([label, ...wordsIn(fields["aliases"]), id, objectUid])].filter(Boolean);
  const needles = texts.filter((text) => text.length >= SHORTEST_NEEDLE);
  const words = { id, texts, needles, problems: audienceTagProblems(body) };
  readWords.set(input, words);
  return words;
}

function referencesByText(references: readonly Reference[]): Map<string, Reference[]> {
  const byText = new Map<string, Reference[]>();
  for (const reference of references)
    for (const text of reference.texts) addTo(byText, folded(text), reference);
  return byText;
}

const keptSources = new WeakMap<readonly SourceInput[], ReturnType<typeof lastAnswer<ShareSource>>>();

/** The same source for everybody who asks, until the world changes or a part of the campaign that decides access. */
export function shareSourceOf(inputs: readonly SourceInput[], campaign: Campaign): ShareSource {
  const kept = keptSources.get(inputs) ?? lastAnswer<ShareSource>();
  keptSources.set(inputs, kept);
  const { disclosures, ownedObjects, players, groups, entryBindings } = campaign;
  const { wholeShares } = classTableOf(campaign);
  return kept([disclosures, ownedObjects, players, groups, entryBindings, wholeShares], () =>
    buildShareSource(inputs, campaign),
  );
}

export function buildShareSource(inputs: readonly SourceInput[], given: Campaign | null): ShareSource {
  const reconciled = given && reconcileEntryBindings(given, inputs, Date.now());
  const campaign = reconciled?.campaign ?? null;
  const unshareable = unshareableInputs(inputs, campaign);
  const choices = campaign ? audienceChoices(campaign) : [];
  const characterUids = new Set(campaign?.players.map(({ primaryEntryUid }) => primaryEntryUid));

  const references = new Map<string, Reference[]>();
  const ownReferences = inputs.map((input): Reference => {
    const { objectUid: uid, label, entryType, fields, spoilerLevel } = input;
    const { id, texts } = wordsOf(input);
    const requirement =
      campaign && !unshareable.has(input) ? { ...accessTo(campaign, uid), spoilerLevel } : NO_ACCESS;
    const reference = { uid, label, entryType, texts, fields, requirement };
    addTo(references, id, reference);
    return reference;
  });

  let byText: Map<string, Reference[]> | undefined;
  /** An item names an entry by a link, or by being its name. A link that leads nowhere may name anything. */
  function itemRequirements(item: unknown): Requirement[] {
    if (typeof item !== "string") return [];
    byText ??= referencesByText(ownReferences);
    const named = (byText.get(folded(item)) ?? []).map(({ requirement }) => requirement);
    const linked = extractWikiLinks(item).flatMap(
      ({ id }) => references.get(id)?.map(({ requirement }) => requirement) ?? [NO_ACCESS],
    );
    return [...named, ...linked];
  }

  const entries: SourceEntry[] = [];
  const granted = new Map<string, SourceEntry>();
  const share: ShareSource = {
    source: { entries, granted, texts: [], media: [], references },
    concealed: [],
    withoutIdentity: [],
    unreadableLevel: [],
    doubled: [],
    tagProblems: [],
    fieldHolds: [],
    droppedGrants: reconciled?.dropped ?? [],
  };
  for (const [index, input] of inputs.entries()) {
    const { uid, label, requirement } = ownReferences[index]!;
    const { needles, problems } = wordsOf(input);
    const isGranted = campaign !== null && requirement.visibility.grants.length > 0;
    const reached = isGranted
      ? choices.filter(({ audience }) => visibilityReaches(requirement.visibility, audience, campaign))
      : [];
    share.concealed.push({ label, needles, reaches: reached.map(({ key }) => key) });
    const why = unshareable.get(input);
    if (why) {
      share[why].push(label);
      continue;
    }
    const { held, ...shown } =
      campaign && (isGranted || characterUids.has(uid))
        ? fieldVisibilityForEntry(campaign, input, requirement, itemRequirements)
        : NO_FIELDS;
    const { fields, pictureField, body } = input;
    const entry = { uid, label, fields, pictureField, body, ...shown, ...requirement };
    entries.push(entry);
    if (isGranted) granted.set(uid, entry);
    if (held.length > 0) share.fieldHolds.push({ uid, label, fields: held });
    if (problems.length > 0) share.tagProblems.push({ uid, label, problems });
  }
  return share;
}

const NO_FIELDS: ReturnType<typeof fieldVisibilityForEntry> = {
  fieldVisibility: new Map(),
  listItemRequires: new Map(),
  held: [],
};

/** By object uid. Where several entries carry one, the lowest level counts, and none is lower than any. */
export function effectiveSpoilerLevels(inputs: readonly SourceInput[]): Map<string, string> {
  const levels = new Map<string, string>();
  for (const { objectUid, spoilerLevel } of inputs) {
    if (spoilerLevel !== undefined && rankOf(spoilerLevel) <= rankOf(levels.get(objectUid)))
      levels.set(objectUid, spoilerLevel);
  }
  for (const { objectUid, spoilerLevel } of inputs) {
    if (spoilerLevel === undefined || objectUid === "") levels.delete(objectUid);
  }
  return levels;
}

export function unknownSpoilerLevelWarning(labels: readonly string[]): string | null {
  if (labels.length === 0) return null;
  return `${counted(labels.length, "entry", "entries")} in this world carry a \`spoiler_level\` Tavro does not recognise, so ${labels.length === 1 ? "it" : "they"} cannot be shown to anybody. The levels Tavro knows are public, teased, revealed and hidden. Until the field is corrected the ${labels.length === 1 ? "entry" : "entries"} will not appear in any audience’s list: ${firstFive(labels)}.`;
}

export function missingIdentityWarning(labels: readonly string[]): string | null {
  if (labels.length === 0) return null;
  return `${counted(labels.length, "entry", "entries")} in this world cannot be granted to anybody yet, because they were written before Tavro started giving entries a permanent identity. Until they have one, they will not appear in any audience’s list: ${firstFive(labels)}.`;
}

export function doubledIdentityWarning(labels: readonly string[]): string | null {
  if (labels.length === 0) return null;
  return `${counted(labels.length, "entry", "entries")} in this world cannot be shown to anybody, because a copied file carries the same permanent identity and Tavro cannot tell which of them you mean: ${firstFive(labels)}.`;
}
