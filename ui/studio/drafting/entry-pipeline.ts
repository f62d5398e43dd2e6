/** One entry from its brief: drafted, checked against a second source, given its other names. Nothing is saved here. */
import type { AiErrorKind } from "../../../common/ai/ai-call.ts";
import { decodeJson, decodeObject, keepUpTo, type Reading } from "../../../common/ai/proposals/model-json.ts";
import type { LibraryDigestEntry } from "../../../common/ai/proposals/studio-calls.ts";
import type { Schema } from "../../../common/schemas.ts";
import {
  hasText,
  isOneOf,
  listOrNone,
  ownValue,
  shown,
  textOrEmpty,
  textsOf,
} from "../../../common/unknown-values.ts";
import { nameKey } from "../../ai/extraction/name-keys.ts";
import type { LoadedEntry } from "../../store/loaded-entry.ts";
import { levenshteinSimilarity } from "../../store/rules/naming/naming.ts";
import { textsIn, isEmptyValue } from "../../store/rules/stored-values.ts";
import { schemaOf } from "../../store/schemas-store.ts";
import { isAiWritable } from "../shared/field-groups.ts";
import { BODY, nameOfRow } from "../shared/studio-entries.ts";
import { citationText } from "./grounding.ts";
import { ALIASING_SYSTEM_TEXT, VERIFYING_SYSTEM_TEXT } from "./prompt-library.ts";
import { type BrokerDispatcher, type PipelineRunContext, runSystemBlock } from "./run-context.ts";
import { validateAgainstSchema } from "./schema-validator.ts";

/**
 * `entry_id` and `name` are settled before any model is asked: readDraft writes both over whatever
 * the answer says. Either source id may be missing, and one that draftEntry cannot find among its
 * sources counts as missing too.
 */
export interface DraftBrief {
  entry_id: string;
  entry_type: string;
  name: string;
  brief: string;
  source_a_id?: string | undefined;
  source_b_id?: string | undefined;
}

export interface DraftSource extends LibraryDigestEntry {
  derives_from?: readonly string[] | null;
  content: string;
}

export type Draft = Record<string, unknown>;

/**
 * Lays out one source the same way for both stages, as "A" when drafting and as "B" when
 * verifying. Null, missing or empty parents leave the type alone; a "translation" with parents x
 * and y reads "translation (derives from: x, y)".
 */
function sourceLines(
  letter: string,
  { title, era, type, derives_from: parents, content }: DraftSource,
): string[] {
  const pedigree = parents?.length ? `${type} (derives from: ${parents.join(", ")})` : type;
  return [`Source ${letter}: ${title} (${era})`, `Pedigree: ${pedigree}`, "", "Source text:", content];
}

/**
 * The closing line names `drafting_confidence` and its three values because readDraft looks for
 * exactly those. Without a source the model is told to cite nothing, which matches draftEntry
 * adding no citation in that case.
 */
export function composeDraftingUserPrompt(brief: DraftBrief, source: DraftSource | undefined): string {
  return [
    `Subject: ${brief.name}`,
    `Entry id: ${brief.entry_id}`,
    `Entry type: ${brief.entry_type}`,
    "",
    "Brief:",
    brief.brief,
    "",
    ...(source
      ? sourceLines("A", source)
      : ["There is no source text. Write from well-established general knowledge, and cite nothing."]),
    "",
    'Output the entry as JSON matching the entry type schema. Include a top-level "drafting_confidence" field with value "high" / "medium" / "low" per the confidence calibration table.',
  ].join("\n");
}

/** Keeps only what the model may write. An identity, a picture or a citation of its own making is dropped. */
export function readDraft(
  answer: string,
  brief: DraftBrief,
  schema: Schema,
): Reading<{ draft: Draft; confidence: string }> {
  // A failed decode goes back with its own reason, which draftEntry quotes to the model when it
  // asks again.
  const read = decodeObject(answer);
  if (!read.ok) return read;
  const { name, body, drafting_confidence: said } = read.value;
  // The same cut list serves twice, for picking values out of the answer and for validating them,
  // so the model is not faulted over a field it was never allowed to fill.
  const writable = schema.fields.filter(isAiWritable);
  // Empty values go before validation, so a field the model sent as blank is treated like one it
  // left out.
  const fields = writable
    .map(({ id }) => [id, ownValue(read.value, id)] as const)
    .filter(([, value]) => !isEmptyValue(value));
  // The model's own name is still in place here so that the schema check sees what was really
  // answered. The brief's name replaces it only once the draft has passed.
  const draft = { id: brief.entry_id, name, ...Object.fromEntries(fields), body };
  const issues = validateAgainstSchema({ ...schema, fields: writable }, draft).map(({ message }) => message);
  // The body is checked apart from the schema fields, and its message joins theirs, so one retry
  // can mend every problem at once.
  if (!hasText(body)) issues.push("body must be text");
  if (issues.length > 0)
    return { ok: false, reason: `The draft does not fit its entry type: ${issues.join("; ")}.` };
  // The author has reviewed the name, so it stands.
  return {
    ok: true,
    draft: { ...draft, name: brief.name },
    confidence: isOneOf(["high", "medium"], said) ? said : "low",
  };
}

/**
 * Only these two lists are carried on. The verifying prompt also asks for agreements, but they
 * change nothing in the draft and are not read.
 */
export type VerificationResult = {
  augmentations: Record<"topic" | "source_b_addition", string>[];
  disagreements: Record<"topic" | "source_a_says" | "source_b_says", string>[];
};

/**
 * Applies to each list by itself, so one check can yield up to 20 augmentations and 20
 * disagreements.
 */
const MOST_FINDINGS = 20;

export function readVerification(answer: string): Reading<{ verification: VerificationResult }> {
  const read = decodeObject(answer);
  if (!read.ok) return read;
  const { augmentations, disagreements } = read.value;
  // Two empty lists are a valid answer, meaning the second source had nothing to add. A list that
  // is absent, or is no list, means the check cannot be relied on, so it fails instead of passing
  // as "nothing found".
  if (!Array.isArray(augmentations) || !Array.isArray(disagreements)) {
    return { ok: false, reason: "The check against the second source came back without its findings." };
  }
  // A finding counts only when every one of its keys holds text. A disagreement with a topic and
  // `source_a_says` but no `source_b_says` is dropped, since the merge would otherwise print half
  // a dispute.
  const findings = <Key extends string>(list: unknown, ...keys: Key[]) =>
    keepUpTo(MOST_FINDINGS, list, (item) => {
      const texts = textsOf(item, ...keys);
      return Object.values(texts).every(hasText) ? texts : undefined;
    });
  const verification = {
    augmentations: findings(augmentations, "topic", "source_b_addition"),
    disagreements: findings(disagreements, "topic", "source_a_says", "source_b_says"),
  };
  return { ok: true, verification };
}

/**
 * Adds a full stop only where the trimmed text lacks an end mark: "Built of stone " becomes "Built
 * of stone.", while "Who built it?" stays. The merge sets these texts side by side and needs them
 * to read as separate sentences.
 */
const asSentence = (text: string): string => text.trim().replace(/(?<![.!?])$/, ".");

/**
 * Returns a new draft and leaves the given one as it was. It adds a citation of A on every call,
 * so it must be given the draft as read, not one already merged, or A would be cited twice.
 */
export function mergeVerificationIntoDraft(
  draft: Draft,
  a: DraftSource,
  second?: { b: DraftSource; found: VerificationResult },
): Draft {
  const cited = (source: DraftSource, used_for: string) => ({
    id: source.id,
    citation: citationText(source),
    used_for,
  });
  const merged: Draft = { ...draft };
  // The spread makes a fresh array, so the later push for B does not reach into the draft's own
  // list.
  const sources = [...listOrNone(draft["sources"]), cited(a, "The main account")];
  if (second) {
    const { b, found } = second;
    const added = found.augmentations.map(
      (one) => `On ${one.topic}, ${b.title} adds: ${asSentence(one.source_b_addition)}`,
    );
    // All additions form one paragraph after the body, parted by a blank line. With no additions
    // the body is left untouched, not even trimmed.
    if (added.length > 0)
      merged[BODY] = [textOrEmpty(draft[BODY]).trim(), added.join(" ")].filter(Boolean).join("\n\n");
    // A disagreement never alters the body. Both accounts are kept side by side, each under its
    // source's title, as in "Annals: Built in 900. Chronicle: Built in 950."
    const disputes = found.disagreements.map(({ topic, source_a_says, source_b_says }) => ({
      topic,
      sources: [citationText(a), citationText(b)],
      notes: `${a.title}: ${asSentence(source_a_says)} ${b.title}: ${asSentence(source_b_says)}`,
    }));
    if (disputes.length > 0)
      merged["variants_disputes"] = [...listOrNone(draft["variants_disputes"]), ...disputes];
    // B is cited only if it contributed a finding, and the citation says for what. Topics "age",
    // "height" and "age" give "age, height".
    const topics = [...found.augmentations, ...found.disagreements].map(({ topic }) => topic);
    if (topics.length > 0) sources.push(cited(b, [...new Set(topics)].join(", ")));
  }
  return { ...merged, sources };
}

/** Only names that the draft itself uses. */
export function readAliases(answer: string, draft: Draft): string[] {
  const read = decodeJson(answer);
  // The spaces around the body's key let a name match at its very start or end, and keep matches
  // to whole words: " ann " is not found in " anna waits ".
  const [own, text] = [nameKey(shown(draft["name"])), ` ${nameKey(textOrEmpty(draft[BODY]))} `];
  // An answer that cannot be decoded gives no aliases and no error, because names are optional.
  // The cap of 8 is the number the aliasing prompt allows.
  return keepUpTo<string>(8, read.ok ? read.value : [], (alias, kept) => {
    // The bracket test keeps markup and [[entry-id]] links from becoming names.
    if (!hasText(alias) || alias.length > 80 || /[<>[\]]/.test(alias)) return undefined;
    const key = nameKey(alias);
    // Comparing keys, not spellings, means that of two aliases with the same key the first is
    // kept, and that a variant of the entry's own name does not count as another name.
    const isNew = key !== "" && key !== own && kept.every((one) => nameKey(one) !== key);
    return isNew && text.includes(` ${key} `) ? alias.trim() : undefined;
  });
}

/**
 * `verified` says that a second source was consulted, not that it agreed. A failure carries a
 * draft only when drafting succeeded and the check afterwards did not.
 */
export type PipelineOutcome =
  | { ok: true; draft: Draft; confidence: string; verified: boolean }
  /** `isLasting`: the next entry would be refused for the same reason. A draft that was paid for is kept. */
  | { ok: false; message: string; isLasting: boolean; draft?: Draft };

export interface PipelineTools {
  context: PipelineRunContext;
  dispatch: BrokerDispatcher;
  sources: ReadonlyMap<string, DraftSource>;
  /** What holds for the whole pack; it follows the entry's own brief. */
  packNotes: string;
}

/**
 * Runs its requests strictly in turn: drafting, at most one retry, verifying when there are two
 * sources, then aliasing. That makes four at most. Each stage works on what the one before
 * produced, so they cannot be sent side by side.
 */
export async function draftEntry(
  brief: DraftBrief,
  { context, dispatch, sources, packNotes }: PipelineTools,
): Promise<PipelineOutcome> {
  // The listed kinds concern the key, the quota or the connection, not this entry, so a caller
  // working through many entries can tell that going on is pointless.
  const refused = ({ message, errorKind }: { message: string; errorKind: AiErrorKind }) => ({
    ok: false as const,
    message,
    isLasting: ["no-key", "invalid-key", "rate-limit", "network"].includes(errorKind),
  });
  const schema = schemaOf(context.schemas, brief.entry_type);
  if (!schema)
    return { ok: false, message: `There is no ${brief.entry_type} schema in this world.`, isLasting: false };
  // The set stops a source from being checked against itself: the same id twice gives `a` and no
  // `b`. Ids that find nothing fall out and the rest move up, so a brief with only `source_b_id`
  // has that source as `a`.
  const [a, b] = [...new Set([brief.source_a_id, brief.source_b_id])].flatMap(
    (id) => sources.get(id ?? "") ?? [],
  );
  const system = runSystemBlock(context, brief.entry_type);
  const user = composeDraftingUserPrompt({ ...brief, brief: `${brief.brief}\n\n${packNotes}`.trim() }, a);

  const first = await dispatch({ stage: "drafting", system, user });
  if (!first.ok) return refused(first);
  let read = readDraft(first.content, brief, schema);
  // Only an unusable answer is tried again. A refused request returns at once, and a second
  // unusable answer ends the entry.
  if (!read.ok) {
    // The whole prompt is repeated because the request carries just a system text and a user text,
    // with no earlier turns.
    const again = `${user}\n\nYour last answer could not be used. ${read.reason} Answer again with the whole entry.`;
    const second = await dispatch({ stage: "drafting", system, user: again, isRetry: true });
    if (!second.ok) return refused(second);
    read = readDraft(second.content, brief, schema);
    if (!read.ok) return { ok: false, message: read.reason, isLasting: false };
  }

  // A is merged before the check is sent, so that a draft handed back after a failed check already
  // cites its main source.
  let draft = a ? mergeVerificationIntoDraft(read.draft, a) : read.draft;
  if (a && b) {
    const question = [
      "The draft (JSON):",
      JSON.stringify(read.draft, null, 2),
      "",
      ...sourceLines("B", b),
    ].join("\n");
    const answer = await dispatch({ stage: "verifying", system: VERIFYING_SYSTEM_TEXT, user: question });
    if (!answer.ok) return { ...refused(answer), draft };
    const checked = readVerification(answer.content);
    if (!checked.ok) return { ok: false, message: checked.reason, isLasting: false, draft };
    // Starts again from `read.draft`, because `draft` already holds the citation of A.
    draft = mergeVerificationIntoDraft(read.draft, a, { b, found: checked.verification });
  }

  // An entry is whole without other names, so a refusal here is no failure.
  const named = await dispatch({
    stage: "aliasing",
    system: ALIASING_SYSTEM_TEXT,
    user: `Subject: ${brief.name}\n\n${shown(draft[BODY])}`,
  });
  // Reads against the merged draft, so a name that entered the body through Source B's additions
  // can be accepted.
  const aliases = named.ok ? readAliases(named.content, draft) : [];
  return {
    ok: true,
    draft: aliases.length > 0 ? { ...draft, aliases } : draft,
    confidence: read.confidence,
    verified: b !== undefined,
  };
}

/** The second of two numbered pumps is no slip of the pen. */
const withoutNumbers = (name: string): string => name.replaceAll(/\d+/g, "");

/** Names of the draft that another entry has, or nearly has. */
export function namingFlags(draft: Draft, entries: readonly LoadedEntry[]): string[] {
  const name = shown(draft["name"]);
  const [key, aliases] = [nameKey(name), textsIn(draft["aliases"])];
  return entries.flatMap((row) => {
    // Assets take no part in the comparison, so a picture that shares the entry's name raises no
    // flag.
    if (row.type === "asset") return [];
    const other = nameKey(nameOfRow(row));
    // An alias clash is reported before the spelling test, so each row yields one flag at most.
    const alias = aliases.find((one) => nameKey(one) === other);
    if (alias !== undefined) return `Its other name “${alias}” is the name of an entry in this world.`;
    // Names that differ in their digits alone are let through: "pump 1" and "pump 2" are equal
    // once the digits are gone. The length test is cheap and spares most rows the similarity
    // measure.
    const isClose =
      withoutNumbers(key) !== withoutNumbers(other) &&
      Math.abs(key.length - other.length) < 3 &&
      levenshteinSimilarity(key, other) >= 0.9;
    return isClose ? `“${name}” is spelt almost like “${nameOfRow(row)}”.` : [];
  });
}
