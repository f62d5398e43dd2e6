/** Which questions may be asked of a subject now, and which comes next. */
import { textsIn, isEmptyValue } from "../store/rules/stored-values.ts";
import {
  DEPTHS,
  type QuestionCategory,
  type QuestionCondition,
  type QuestionDepth,
  type QuestionLibrary,
  type WorldBuilderQuestion,
} from "../../common/world-builder/question.ts";
import { isFiniteNumber, ownValue } from "../../common/unknown-values.ts";
import {
  emptyThread,
  entrySubject,
  isKeptForLater,
  isSameSubject,
  WORLD_SUBJECT,
  type AnswerValue,
  type WorldBuilderSession,
  type WorldBuilderThread,
} from "./session/session.ts";
import type { SnapshotEntry } from "./snapshot.ts";

/**
 * A null type or genre fails a question that lists any, and passes one that lists none.
 */
export interface QuestionContext {
  worldType: string | null;
  genre: string | null;
  /** The uids of the installed packs. */
  packs: readonly string[];
}

/** An entry, or the world as a whole. */
export type AskedAbout = Pick<SnapshotEntry, "type" | "id" | "name" | "fields"> | "world";

export interface AskOptions {
  /** The deepest that is allowed. */
  depth?: QuestionDepth;
  categories?: readonly QuestionCategory[] | undefined;
  /**
   * Lets skipped questions through again. Questions with any other status stay out.
   */
  includeSkipped?: boolean;
  /** Also about fields that the entry has filled. */
  revisit?: boolean;
}

/**
 * The parameters shared by the functions that choose questions. nextQuestion reads the library and
 * the thread by their places 0 and 3, so the order here matters.
 */
type Asking = [
  library: QuestionLibrary,
  context: QuestionContext,
  subject: AskedAbout,
  thread: WorldBuilderThread,
  options?: AskOptions,
];

/**
 * The subject, world type, genre and packs must all fit. A missing or empty list sets no limit,
 * and one installed pack out of those listed is enough.
 */
export function questionApplies(
  { applies }: WorldBuilderQuestion,
  context: QuestionContext,
  subject: AskedAbout,
): boolean {
  const admits = (list: readonly string[] | undefined, value: string | null) =>
    !list?.length || (value !== null && list.includes(value));
  return (
    admits(applies.subjects, subject === "world" ? subject : subject.type) &&
    admits(applies.world_types, context.worldType) &&
    admits(applies.genres, context.genre) &&
    (!applies.packs?.length || applies.packs.some((pack) => context.packs.includes(pack)))
  );
}

/**
 * Tests one condition against the thread. An answer counts only while its status is "answered", so
 * a value left under another status is ignored.
 */
export function conditionHolds(
  condition: QuestionCondition,
  { statuses, answers }: WorldBuilderThread,
): boolean {
  const answer = statuses[condition.answer] === "answered" ? answers[condition.answer] : undefined;
  // With answered: false the condition holds for a question that has no answer, so this test has
  // to come before the one that rejects a missing answer.
  if ("answered" in condition) return condition.answered === (answer !== undefined);
  if (!answer) return false;
  // An explicit answer is needed: a question without one satisfies neither yes: true nor yes:
  // false.
  if ("yes" in condition) return answer.yes === condition.yes;
  // Everything is compared as text, so the number 12 matches a wanted "12", and a linked entry
  // matches by its id.
  const given = [
    answer.text,
    answer.number?.toString(),
    ...(answer.choices ?? []),
    ...(answer.entries ?? []).map(({ id }) => id),
  ];
  return ("is" in condition ? [condition.is] : condition.in).some((wanted) => given.includes(wanted));
}

/** What the entry holds in the field that the question would fill. */
export function recordedValue({ effects: { field } }: WorldBuilderQuestion, subject: AskedAbout): unknown {
  // The world has no fields and some questions fill none, so both give undefined, as does a field
  // whose value counts as empty.
  const value = subject !== "world" && field !== undefined ? ownValue(subject.fields, field) : undefined;
  return isEmptyValue(value) ? undefined : value;
}

/**
 * The result keeps the library's order, and nextQuestion relies on that when it takes the first.
 */
export function availableQuestions(
  ...[library, context, subject, thread, options = {}]: Asking
): WorldBuilderQuestion[] {
  const { depth = "deep", categories, includeSkipped, revisit } = options;
  return library.questions.filter((question) => {
    const status = thread.statuses[question.id];
    return (
      (status === undefined || (status === "skipped" && includeSkipped)) &&
      DEPTHS.indexOf(question.depth) <= DEPTHS.indexOf(depth) &&
      (!categories || categories.includes(question.category)) &&
      questionApplies(question, context, subject) &&
      (revisit || recordedValue(question, subject) === undefined) &&
      question.when.every((condition) => conditionHolds(condition, thread))
    );
  });
}

/**
 * Looks at the latest question in the thread's order first. If a and then b were answered, an
 * available follow-up of b comes before one of a. Follow-ups that are not available are passed
 * over.
 */
function followUpAmong(
  available: readonly WorldBuilderQuestion[],
  { byId }: QuestionLibrary,
  { order, statuses }: WorldBuilderThread,
) {
  return order
    .toReversed()
    .flatMap((key) => (statuses[key] === "answered" && byId.get(key)?.follow_ups) || [])
    .map((key) => available.find(({ id }) => id === key))
    .find(Boolean);
}

/**
 * Prefers a follow-up, then the first available question in library order, and gives undefined
 * when none is left.
 */
export function nextQuestion(...asking: Asking): WorldBuilderQuestion | undefined {
  const available = availableQuestions(...asking);
  return followUpAmong(available, asking[0], asking[3]) ?? available[0];
}

/** Follows an answer wherever it leads, and otherwise lays every foundation before it goes deeper. */
export function questionToAsk(
  ...[library, context, subject, met, options]: Asking
): WorldBuilderQuestion | undefined {
  // Filled fields have to be added first, or questions that depend on them would not count as
  // available.
  const thread = withRecordedFields(library, context, subject, met);
  return (
    followUpAmong(availableQuestions(library, context, subject, thread, options), library, thread) ??
    DEPTHS.map((depth) => nextQuestion(library, context, subject, thread, { ...options, depth })).find(
      Boolean,
    )
  );
}

/** The thread with what any session has settled about its subject, so that nobody is asked the same twice. */
export function withSettledBefore(
  { byId }: QuestionLibrary,
  sessions: readonly WorldBuilderSession[],
  thread: WorldBuilderThread,
): WorldBuilderThread {
  // Copies, so that the caller's thread stays unchanged.
  const [statuses, answers] = [{ ...thread.statuses }, { ...thread.answers }];
  for (const earlier of sessions.flatMap(({ threads }) => threads)) {
    if (!isSameSubject(earlier.subject, thread.subject)) continue;
    for (const key of earlier.order) {
      const status = earlier.statuses[key];
      // The thread's own status wins, and after it the first settled one in the order of the
      // sessions given. Skipped and kept questions are not taken over, so they can be asked again.
      if (statuses[key] || !status || status === "skipped" || isKeptForLater(status)) continue;
      // Once it is saved, the entry's own field tells whether there still is an answer.
      if (thread.subject.kind === "entry" && earlier.saved.includes(key) && byId.get(key)?.effects.field)
        continue;
      statuses[key] = status;
      // The value is needed beside the status, since conditionHolds treats an answered question
      // without a value as unanswered.
      const answer = earlier.answers[key];
      if (answer) answers[key] = answer;
    }
  }
  return { ...thread, statuses, answers };
}

/** The thread with the entry's filled fields as answers, so that what depends on one of them can be asked. */
export function withRecordedFields(
  library: QuestionLibrary,
  context: QuestionContext,
  subject: AskedAbout,
  thread = threadAbout(subject),
): WorldBuilderThread {
  const [statuses, answers] = [{ ...thread.statuses }, { ...thread.answers }];
  for (const question of library.questions) {
    const value = questionApplies(question, context, subject) ? recordedValue(question, subject) : undefined;
    // An answer already in the thread wins over the field. Any other status, such as skipped,
    // gives way to what the entry holds.
    if (value === undefined || statuses[question.id] === "answered") continue;
    statuses[question.id] = "answered";
    answers[question.id] = asAnswer(value);
  }
  // The order is left alone, so recorded fields can satisfy conditions but do not steer
  // followUpAmong, which walks the order.
  return { ...thread, statuses, answers };
}

export const threadAbout = (subject: AskedAbout): WorldBuilderThread =>
  emptyThread(subject === "world" ? WORLD_SUBJECT : entrySubject(subject));

/**
 * The kind of answer is read from the value and not from the question. The number 3 becomes {
 * number: 3 }, and a single choice stored as a string becomes text, which conditionHolds still
 * matches.
 */
function asAnswer(value: unknown): AnswerValue {
  if (typeof value === "boolean") return { yes: value };
  if (isFiniteNumber(value)) return { number: value };
  return typeof value === "string" ? { text: value } : { choices: textsIn(value) };
}
