/** What the World Builder offers before anything is asked: where to go on, and where one could begin. */
import {
  questionText,
  type QuestionCategory,
  type QuestionLibrary,
  type WorldBuilderQuestion,
} from "../../common/world-builder/question.ts";
import {
  availableQuestions,
  questionApplies,
  recordedValue,
  threadAbout,
  withRecordedFields,
  withSettledBefore,
  type AskedAbout,
  type AskOptions,
  type QuestionContext,
} from "./question-engine.ts";
import {
  currentThread,
  entrySubject,
  isKeptForLater,
  isSameSubject,
  subjectLabel,
  WORLD_SUBJECT,
  type EntryAddress,
  type WorldBuilderSession,
  type WorldBuilderSubject,
} from "./session/session.ts";
import { byName, type SnapshotEntry, type WorldBuilderSnapshot } from "./snapshot.ts";

/** All that the engine reads. */
export interface Surroundings {
  library: QuestionLibrary;
  snapshot: WorldBuilderSnapshot;
  /**
   * Decides which questions fit the world at all, by its type, its genre and its packs.
   */
  context: QuestionContext;
}

/**
 * One question tied to the subject it is asked about, ready to be shown. The key is the question's
 * id in the library.
 */
export interface QuestionRow {
  key: string;
  /** With the subject filled in. */
  text: string;
  subject: WorldBuilderSubject;
  /**
   * Set by entryQuestionSuggestions. Rows that come straight from rowOf have no reason.
   */
  why?: string;
  /** The session that kept it for later. */
  sessionId?: string;
}

const rowOf = (question: WorldBuilderQuestion, subject: WorldBuilderSubject): QuestionRow => ({
  key: question.id,
  text: questionText(question, subject.name),
  subject,
});

/**
 * Starts from an empty thread and adds what earlier sessions settled, then what the entry's fields
 * hold. Both are needed: the first removes questions already dealt with, the second lets
 * conditions on a filled field hold. Questions skipped in an earlier session stay open.
 */
function openQuestions(
  { library, context }: Surroundings,
  sessions: readonly WorldBuilderSession[],
  about: AskedAbout,
  options?: AskOptions,
) {
  const thread = withSettledBefore(library, sessions, threadAbout(about));
  return availableQuestions(
    library,
    context,
    about,
    withRecordedFields(library, context, about, thread),
    options,
  );
}

/** The field of an entry that the answer fills. */
export const filledField = (
  { snapshot }: Surroundings,
  { type }: EntryAddress,
  { effects }: WorldBuilderQuestion,
) => snapshot.fieldsOf(type).find(({ id }) => id === effects.field);

/** A question stays kept until some session has done something else with it. */
function keptQuestions(sessions: readonly WorldBuilderSession[], library: QuestionLibrary): QuestionRow[] {
  // An undefined value marks a question that some session has settled. Since has() is true for the
  // marker as well, a kept status met afterwards cannot bring the row back, and a settled status
  // met afterwards overwrites a row already there.
  const rows = new Map<string, QuestionRow | undefined>();
  for (const session of newestFirst(sessions)) {
    for (const { subject, order, statuses } of session.threads) {
      for (const key of order) {
        const question = library.byId.get(key);
        // The subject is part of the key, so keeping a question for one entry says nothing about
        // another. A world question is stored under its bare key, an entry's under a key such as
        // "character/ann characters.voice".
        const which = subject.kind === "world" ? key : `${subject.type}/${subject.id} ${key}`;
        if (!question || statuses[key] === "skipped") continue;
        if (!isKeptForLater(statuses[key])) rows.set(which, undefined);
        else if (!rows.has(which)) rows.set(which, { ...rowOf(question, subject), sessionId: session.id });
      }
    }
  }
  return [...rows.values()].filter((row) => row !== undefined);
}

/**
 * The times are compared as text, so this order holds only while their format sorts by time.
 * toSorted leaves the caller's array as it was.
 */
const newestFirst = (sessions: readonly WorldBuilderSession[]) =>
  sessions.toSorted((one, other) => other.updated.localeCompare(one.updated));

/**
 * The limit cuts the kept questions and the recent sessions separately. A session to continue may
 * appear among the recent ones too.
 */
export function worldBuilderHome(
  sessions: readonly WorldBuilderSession[],
  library: QuestionLibrary,
  limit = 8,
) {
  const recent = newestFirst(sessions);
  const active = recent.find(({ state }) => state === "active");
  // The session to continue is labelled by the thread it is at now, a recent one by the thread it
  // began with.
  return {
    toContinue: active && { ...active, label: subjectLabel(currentThread(active).subject) },
    kept: keptQuestions(sessions, library).slice(0, limit),
    recent: recent
      .slice(0, limit)
      .map((session) => ({ ...session, label: subjectLabel(session.threads[0]!.subject) })),
  };
}

/**
 * Offers questions in three passes, from the strongest reason to the weakest: kept for later,
 * following from a filled field, filling an empty one. The map keeps the first reason given for a
 * question, and the limit is applied at the end, so gaps are the first to be cut.
 */
export function entryQuestionSuggestions(
  entry: SnapshotEntry,
  around: Surroundings,
  sessions: readonly WorldBuilderSession[],
  limit = 10,
): QuestionRow[] {
  const { library, context } = around;
  const subject = entrySubject(entry);
  const threads = sessions
    .flatMap((session) => session.threads)
    .filter((thread) => isSameSubject(thread.subject, subject));
  const rows = new Map<string, QuestionRow>();
  // A question dismissed or marked as not applicable in any session about this entry is barred in
  // all three passes.
  function offer(question: WorldBuilderQuestion, why: string, more?: Partial<QuestionRow>): void {
    const isSetAside = threads.some(
      ({ statuses }) => statuses[question.id] === "dismissed" || statuses[question.id] === "not-applicable",
    );
    if (!isSetAside && !rows.has(question.id))
      rows.set(question.id, { ...more, ...rowOf(question, subject), why });
  }

  for (const kept of keptQuestions(sessions, library)) {
    // Cannot be undefined, because keptQuestions builds rows only for keys found in this same
    // library.
    const question = library.byId.get(kept.key)!;
    // The world's type, genre or packs may have changed since the question was kept, so it is
    // tested again.
    if (isSameSubject(kept.subject, subject) && questionApplies(question, context, entry))
      offer(question, "You saved this for later.", kept);
  }
  // Uses the entry with its hidden fields, unlike the pass over recorded fields below. A filled
  // hidden field is therefore not reported as lacking either.
  const open = openQuestions(around, sessions, entry);
  // That a hidden field is filled is not to be told either.
  const seen = { ...entry, fields: entry.shown().entry };
  for (const recorded of library.questions) {
    const field = filledField(around, entry, recorded);
    if (!field || recordedValue(recorded, seen) === undefined) continue;
    for (const question of open.filter(({ id }) => recorded.follow_ups.includes(id))) {
      offer(question, `${entry.name} has a ${field.name.toLowerCase()}, so this follows.`);
    }
  }
  for (const question of open) {
    const field = filledField(around, entry, question);
    if (field) offer(question, `${entry.name} has no ${field.name.toLowerCase()} recorded yet.`);
  }
  return [...rows.values()].slice(0, limit);
}

/**
 * Ranks entries by how many foundation questions about their fields are still open. Entries with
 * none are left out, and equal counts are ordered by name.
 */
export function entriesNeedingFoundations(
  around: Surroundings,
  sessions: readonly WorldBuilderSession[],
  limit = 5,
) {
  const { library, context, snapshot } = around;
  // A world has thousands of entries and few types, so the library is narrowed once for each type.
  const ofType = new Map<string, Surroundings>();
  // Sharing one result per type is sound because questionApplies reads nothing of an entry but its
  // type. If it came to depend on an entry's other values, the first entry of a type would decide
  // for all the others.
  function narrowedFor(entry: SnapshotEntry): Surroundings {
    if (!ofType.has(entry.type)) {
      const questions = library.questions.filter(
        (question) => question.effects.field && questionApplies(question, context, entry),
      );
      // Only the list is narrowed. The spread keeps byId whole, which withSettledBefore needs to
      // look up keys.
      ofType.set(entry.type, { ...around, library: { ...library, questions } });
    }
    return ofType.get(entry.type)!;
  }
  return snapshot.entries
    .map((entry) => {
      // A question may name a field that the entry's type does not have, and such a question must
      // not add to the count.
      const open = openQuestions(narrowedFor(entry), sessions, entry, { depth: "foundation" }).filter(
        (question) => filledField(around, entry, question),
      );
      return { entry, count: open.length, first: open[0] };
    })
    .filter(({ count }) => count > 0)
    .toSorted((one, other) => other.count - one.count || byName(one.entry, other.entry))
    .slice(0, limit)
    .map(({ entry, count, first }) => ({ entry, count, first: rowOf(first!, entrySubject(entry)) }));
}

export const THEMES: ReadonlyMap<string, { label: string; categories: readonly QuestionCategory[] }> =
  new Map([
    ["land", { label: "Land and life", categories: ["geography", "nature", "species"] }],
    ["people", { label: "People and belief", categories: ["cultures", "religion", "characters"] }],
    ["power", { label: "Power and strife", categories: ["politics", "factions", "conflict", "history"] }],
    ["craft", { label: "Work and wonders", categories: ["economy", "technology", "items"] }],
    ["story", { label: "Story and play", categories: ["narrative", "campaign"] }],
  ]);

/**
 * Used for questions about the entries related to the one chosen.
 */
const BETWEEN_ENTRIES: readonly QuestionCategory[] = [
  "conflict",
  "politics",
  "factions",
  "characters",
  "history",
];

/**
 * For "entry" the questions are about the entry itself, for "relationships" about the entries
 * related to it.
 */
export type CuratedStart =
  | { kind: "world"; categories?: readonly QuestionCategory[] | undefined }
  | { kind: "entry" | "relationships"; entry: EntryAddress };

export const CURATED_WHY = "A question to get you going. Answer it, skip it or ask for others.";
const A_PAGE = 3;

function curatedQuestions(
  start: CuratedStart,
  around: Surroundings,
  sessions: readonly WorldBuilderSession[],
): QuestionRow[] {
  // The start doubles as the ask options: its categories narrow the questions, and its kind is not
  // read there.
  if (start.kind === "world")
    return openQuestions(around, sessions, "world", start).map((question) => rowOf(question, WORLD_SUBJECT));
  const entry = around.snapshot.find(start.entry);
  // An entry that the snapshot does not find gives an empty list and no error.
  if (!entry) return [];
  const isOwn = start.kind === "entry";
  // An entry can be related in more than one way. The set drops repeats by object identity, so
  // that its questions are not listed twice.
  const about = isOwn
    ? [entry]
    : [...new Set(around.snapshot.relatedTo(entry.id).map((related) => related.entry))];
  return about.flatMap((one) =>
    openQuestions(around, sessions, one, isOwn ? {} : { categories: BETWEEN_ENTRIES }).map((question) =>
      rowOf(question, entrySubject(one)),
    ),
  );
}

/**
 * Pages wrap around, so asking for others does not run out while there are questions.
 */
export function questionsToOffer(
  start: CuratedStart,
  around: Surroundings,
  sessions: readonly WorldBuilderSession[],
  page = 0,
): QuestionRow[] {
  const all = curatedQuestions(start, around, sessions);
  // With five questions, page 1 takes places 3, 4 and 0. The slice sets the length of the page, so
  // two questions give a page of two without repeats, and an empty list does not reach the
  // division by zero.
  return all.slice(0, A_PAGE).map((_, place) => all[(page * A_PAGE + place) % all.length]!);
}
