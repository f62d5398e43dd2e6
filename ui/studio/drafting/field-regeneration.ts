/** Asks for a new value of one field. The answer is only ever a proposal: nothing here writes an entry. */
import { decodeJson } from "../../../common/ai/proposals/model-json.ts";
import type { Schema } from "../../../common/schemas.ts";
import type { RunCost, WritingProposal } from "../../../common/studio/writing.ts";
import {
  hasText,
  isFiniteNumber,
  isMapping,
  isText,
  messageOf,
  ownValue,
} from "../../../common/unknown-values.ts";
import { fileIdOf, type LoadedEntry } from "../../store/loaded-entry.ts";
import { isWrittenBody } from "../../store/pack-entries.ts";
import { isEmptyValue } from "../../store/rules/stored-values.ts";
import { schemaOf } from "../../store/schemas-store.ts";
import { NOTHING_SPENT, type PaidAnswer, withAnswerPaid } from "../shared/ai-spend.ts";
import { type EntryFieldRow, IDENTITY_KEYS } from "../shared/field-groups.ts";
import { BODY, type EntryContent, fieldValueOf, nameOfRow } from "../shared/studio-entries.ts";
import { type BrokerDispatcher, type PipelineRunContext, runSystemBlock } from "./run-context.ts";
import { validateAgainstSchema } from "./schema-validator.ts";

/**
 * `entryType`, `entryId` and `field` go into the stored proposal. `entryName` and `fieldName` are
 * there for people and appear only in the problem messages.
 */
export interface RegenerationTarget {
  entryType: string;
  entryId: string;
  entryName: string;
  field: string;
  fieldName: string;
}

/**
 * A failure has `spent` when the model answered but the answer was unusable. It is absent when
 * nothing was sent or the request itself failed.
 */
export type RegenerationResult =
  | { ok: true; before: unknown; proposed: unknown; spent: PaidAnswer }
  | { ok: false; message: string; spent?: PaidAnswer };

/**
 * Null means the field may be regenerated; a text is the reason why not. It needs no request, so
 * regenerateField asks it first and a refusal costs nothing.
 */
export function regenerationRefusal(
  entry: EntryContent,
  field: string,
  context: PipelineRunContext,
): string | null {
  if (IDENTITY_KEYS.has(field)) return `"${field}" says who the entry is, so it is never regenerated.`;
  // The body is let through before the schema is consulted, so it can be regenerated even where
  // the schema does not list it, or where the world has no schema for the type.
  if (field === BODY) return null;
  const schema = schemaOf(context.schemas, entry.type);
  if (!schema) return `There is no ${entry.type} schema in this world.`;
  // An entry may carry keys that its schema does not know. They are refused here because there
  // would be no definition to judge a new value by.
  if (schema.fields.some(({ id }) => id === field)) return null;
  return `"${field}" is not a field of this world's ${schema.name} schema, so it is left exactly as it is.`;
}

/**
 * The reply shape asked for at the end is the one regenerateField unpacks, so the key "value" must
 * change in both places or not at all. A blank instruction simply leaves out the author's line.
 */
export function fieldRegenUserPrompt(entry: EntryContent, field: string, instruction: string): string {
  const what = field === BODY ? "the body text (the long prose of the entry)" : `the field "${field}"`;
  // The designer's notes never ship, and what the model reads may come back in a field that does.
  const { designer_notes: _notes, ...frontmatter } = entry.frontmatter;
  return [
    `Rewrite ONLY ${what} of this ${entry.type} entry.`,
    "Keep it consistent with every other field and with the session rules above.",
    ...(hasText(instruction) ? [`The author asks: ${instruction.trim()}`] : []),
    "",
    "The entry as it stands (JSON):",
    JSON.stringify({ ...frontmatter, body: entry.body }, null, 2),
    "",
    "Reply with JSON only, exactly this shape and nothing else:",
    '{ "value": <the new value of that one field> }',
  ].join("\n");
}

/**
 * Takes one field from refusal check to judged proposal, with a single request and no retry. The
 * entry is only read, and a caller that wants the result kept must store it.
 */
export async function regenerateField(
  entry: EntryContent,
  field: string,
  call: { instruction: string; dispatch: BrokerDispatcher; context: PipelineRunContext; maxTokens?: number },
): Promise<RegenerationResult> {
  const refusal = regenerationRefusal(entry, field, call.context);
  if (refusal !== null) return { ok: false, message: refusal };
  const answer = await call.dispatch({
    tier: "quality",
    stage: "field-regen",
    system: runSystemBlock(call.context, entry.type),
    user: fieldRegenUserPrompt(entry, field, call.instruction),
    maxTokens: call.maxTokens,
  });
  if (!answer.ok) return { ok: false, message: answer.message };
  // From here on an answer has been paid for, so every outcome below carries its cost, good or
  // bad.
  const spent = { usage: answer.usage, model: answer.model };
  const refused = (message: string) => ({ ok: false as const, message, spent });
  const read = decodeJson(answer.content);
  if (!read.ok) return refused("The AI did not answer with the expected JSON. Nothing was changed.");
  // Asks whether the key exists, not whether it holds anything. An answer of {} stops here, while
  // { "value": null } goes on to be judged by valueProblem.
  if (!isMapping(read.value) || !Object.hasOwn(read.value, "value")) {
    return refused("The AI answered without a value for the field. Nothing was changed.");
  }
  const proposed = read.value["value"];
  const problem = valueProblem(schemaOf(call.context.schemas, entry.type), field, proposed);
  return problem === null
    ? { ok: true, before: fieldValueOf(entry, field), proposed, spent }
    : refused(problem);
}

/** Only this field is judged: a slip elsewhere in the entry must not throw a paid answer away. */
function valueProblem(schema: Schema | undefined, id: string, value: unknown): string | null {
  // The body has no schema field to be measured by, so being text is the whole test.
  if (id === BODY) return isText(value) ? null : "The body must be text. Nothing was changed.";
  const field = schema?.fields.find((one) => one.id === id);
  // Numbers are tested here first so that the message can name the field and its range. A value
  // that passes still goes through the schema check below.
  if (field?.type === "number") {
    const { name, integer_only: isWhole, min, max } = field;
    // A missing bound falls back to the value itself, which then always passes. With min 1 and no
    // max, 0 fails and 7 fits. The finite-number test must come first, since it keeps a text such
    // as "5" from being compared.
    const fits =
      isFiniteNumber(value) &&
      (!isWhole || Number.isInteger(value)) &&
      value >= (min ?? value) &&
      value <= (max ?? value);
    // An open side reads "any", so min 1 without max gives "(1 to any)". With neither bound the
    // range is left out.
    const range = min === undefined && max === undefined ? "" : ` (${min ?? "any"} to ${max ?? "any"})`;
    if (!fits) return `${name} must be a ${isWhole ? "whole " : ""}number${range}. Nothing was changed.`;
  }
  // The object under test holds this one field, so complaints about other fields, such as required
  // ones that are absent from it, are passed over by looking only for this path.
  const issue = schema && validateAgainstSchema(schema, { [id]: value }).find(({ path }) => path === id);
  return issue ? `The proposed value does not fit the schema: ${issue.message}` : null;
}

/**
 * `done` counts proposals that were stored, and `failed` matches the length of `problems`. The two
 * add up to `total` only when the batch ran to its end.
 */
export interface RegenerationProgress {
  total: number;
  done: number;
  failed: number;
  problems: readonly string[];
  spent: RunCost;
  state: "running" | "done" | "stopped";
}

export const startingProgress = (total: number): RegenerationProgress => ({
  total,
  done: 0,
  failed: 0,
  problems: [],
  spent: NOTHING_SPENT,
  state: "running",
});

/** One request at a time. A proposal that cannot be stored stops the batch, whose cost is still answered. */
export async function runFieldRegeneration(
  targets: readonly RegenerationTarget[],
  steps: {
    /**
     * A rejection here costs one target and the batch goes on, unlike a rejection from `record`,
     * which ends it.
     */
    regenerate: (target: RegenerationTarget) => Promise<RegenerationResult>;
    record: (proposal: WritingProposal) => Promise<void>;
    /**
     * Asked before each target, not during one, so a request already under way is finished and its
     * proposal recorded.
     */
    stopped: () => boolean;
    /**
     * Called after a target is settled, with the state still "running". The closing state, and a
     * stop for any reason, come only in the returned value.
     */
    onProgress: (progress: RegenerationProgress) => void;
    sourceIds: string[];
  },
): Promise<RegenerationProgress> {
  let progress = startingProgress(targets.length);
  const noteFailure = ({ entryName, fieldName }: RegenerationTarget, message: string) => {
    const problems = [...progress.problems, `${entryName}, ${fieldName}: ${message}`];
    progress = { ...progress, failed: progress.failed + 1, problems };
  };
  for (const target of targets) {
    if (steps.stopped()) return { ...progress, state: "stopped" };
    // A thrown error becomes an ordinary failure without `spent`, so both kinds of failure take
    // the same path below.
    const result = await steps
      .regenerate(target)
      .catch((error: unknown): RegenerationResult => ({ ok: false, message: messageOf(error) }));
    // The cost is added before the proposal is stored, so it is counted even if storing fails.
    if (result.spent) progress = { ...progress, spent: withAnswerPaid(progress.spent, result.spent) };
    if (result.ok) {
      try {
        // The proposal starts as "pending" with no decision time: the batch suggests and does not
        // decide. `before` keeps the old value beside the new one for whoever does.
        await steps.record({
          id: crypto.randomUUID(),
          entry_type: target.entryType,
          entry_id: target.entryId,
          field: target.field,
          before: result.before ?? "",
          proposed: result.proposed,
          status: "pending",
          sources: steps.sourceIds,
          created_at: new Date().toISOString(),
          decided_at: null,
        });
      } catch (error) {
        // Must run before the return, because it replaces `progress`, and the returned copy should
        // include this failure.
        noteFailure(target, messageOf(error));
        return { ...progress, state: "stopped" };
      }
      progress = { ...progress, done: progress.done + 1 };
    } else noteFailure(target, result.message);
    steps.onProgress(progress);
  }
  return { ...progress, state: "done" };
}

export const targetOf = (row: LoadedEntry, field: EntryFieldRow): RegenerationTarget => ({
  entryType: row.type,
  entryId: fileIdOf(row),
  entryName: nameOfRow(row),
  field: field.key,
  fieldName: field.name,
});

/** `fill` takes the empty fields, `regenerate` the others. */
export function regenerationTargets(
  entries: readonly LoadedEntry[],
  fieldsByType: ReadonlyMap<string, readonly EntryFieldRow[]>,
  mode: "fill" | "regenerate",
): RegenerationTarget[] {
  // The comparison keeps a field when its emptiness agrees with the mode. An empty field gives
  // true, which equals `mode === "fill"` only when filling; a filled one gives false and is kept
  // only when regenerating. So each listed field belongs to exactly one mode. A type without
  // listed fields yields no targets.
  return entries.flatMap((row) =>
    (fieldsByType.get(row.type) ?? [])
      .filter(
        ({ key }) =>
          (key === BODY ? !isWrittenBody(row.body) : isEmptyValue(ownValue(row.entry, key))) ===
          (mode === "fill"),
      )
      .map((field) => targetOf(row, field)),
  );
}
