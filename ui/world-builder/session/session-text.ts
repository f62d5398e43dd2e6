/** A session as its file holds it. One that cannot be read whole is not opened, and so never written over. */
import { isFiniteNumber, isMapping, isOneOf, isText, isTextList } from "../../../common/unknown-values.ts";
import { dump, load } from "../../../common/yaml.ts";
import {
  AI_KEY_RE,
  AI_SUGGESTION_KINDS,
  AI_SUGGESTION_STATUSES,
  DEEPEST_STACK,
  QUESTION_STATUSES,
  type AiSuggestion,
  type AiSuggestionRun,
  type AnswerValue,
  type NamedEntry,
  type WorldBuilderSession,
  type WorldBuilderThread,
} from "./session.ts";

export function serialiseSession(session: WorldBuilderSession): string {
  const { id, mode, state, started, updated, stack } = session;
  const threads = session.threads.map(({ subject, current, order, statuses, answers, saved }) => ({
    subject,
    current,
    order,
    statuses,
    answers,
    ...(saved.length > 0 && { saved }),
  }));
  const ai = session.ai.map(({ at, scope, read, leftOut, trimmed, unreadable, dropped, suggestions }) => ({
    at,
    scope,
    read,
    left_out: leftOut,
    trimmed,
    unreadable,
    dropped,
    suggestions: suggestions.map(({ key, status, kind, question, why, entries, followUps, answer }) => ({
      key,
      status,
      kind,
      question,
      why,
      entries,
      follow_ups: followUps,
      ...(answer !== undefined && { answer }),
    })),
  }));
  return dump(
    {
      world_builder_session: 1,
      id,
      world_uid: session.worldUid,
      mode,
      state,
      started,
      updated,
      library_versions: session.libraryVersions,
      stack,
      threads,
      ...(ai.length > 0 && { ai }),
      ...session.others,
    },
    { lineWidth: 120, noRefs: true },
  );
}

class NotASession extends Error {}

function must<Value>(value: unknown, fits: (value: unknown) => value is Value): Value {
  if (fits(value)) return value;
  throw new NotASession();
}

const mapping = (value: unknown) => must(value, isMapping);
const text = (value: unknown) => must(value, isText);
const texts = (value: unknown) => must(value, isTextList);
const count = (value: unknown) =>
  must(value, (one): one is number => Number.isInteger(one) && (one as number) >= 0);
const word = <const Word>(words: readonly Word[], value: unknown) =>
  must(value, (one) => isOneOf(words, one));
const listOf = <Item>(value: unknown, read: (item: unknown) => Item) =>
  must(value, Array.isArray).map((item) => read(item));
const valuesOf = <Item>(value: unknown, read: (item: unknown) => Item) =>
  Object.fromEntries(Object.entries(mapping(value)).map(([key, item]) => [key, read(item)]));
/** Another program may have written the time without quotes. */
const time = (value: unknown) => (value instanceof Date ? value.toISOString() : text(value));

const address = (value: unknown) => ({ type: text(mapping(value)["type"]), id: text(mapping(value)["id"]) });
const namedEntry = (value: unknown): NamedEntry => ({
  ...address(value),
  name: text(mapping(value)["name"]),
});

const ANSWER_PARTS = new Map<string, (value: unknown) => unknown>([
  ["text", text],
  ["number", (value) => must(value, isFiniteNumber)],
  ["yes", (value) => word([true, false], value)],
  ["choices", texts],
  ["newEntries", texts],
  ["entries", (value) => listOf(value, address)],
]);

function parseAnswerValue(value: unknown): AnswerValue {
  const parts = Object.entries(mapping(value)).map(([key, part]) => [
    key,
    ANSWER_PARTS.get(word([...ANSWER_PARTS.keys()], key))!(part),
  ]);
  return Object.fromEntries(parts) as AnswerValue;
}

function parseThread(value: unknown): WorldBuilderThread {
  const { subject, current, order, statuses, answers, saved = [] } = mapping(value);
  const kind = word(["world", "entry"], mapping(subject)["kind"]);
  return {
    subject:
      kind === "world" ? { kind, name: text(mapping(subject)["name"]) } : { kind, ...namedEntry(subject) },
    current: current === null ? null : text(current),
    order: texts(order),
    statuses: valuesOf(statuses, (status) => word(QUESTION_STATUSES, status)),
    answers: valuesOf(answers, parseAnswerValue),
    saved: texts(saved),
  };
}

function parseSuggestion(value: unknown): AiSuggestion {
  const { key, status, kind, question, why, entries, follow_ups, answer } = mapping(value);
  return {
    key: must(key, (one): one is string => isText(one) && AI_KEY_RE.test(one)),
    status: word(AI_SUGGESTION_STATUSES, status),
    kind: word(AI_SUGGESTION_KINDS, kind),
    question: text(question),
    why: text(why),
    entries: listOf(entries, namedEntry),
    followUps: texts(follow_ups),
    ...(answer !== undefined && { answer: text(answer) }),
  };
}

function parseAiRun(value: unknown): AiSuggestionRun {
  const { at, scope, read, left_out, trimmed, unreadable, dropped, suggestions } = mapping(value);
  return {
    at: time(at),
    scope: text(scope),
    read: count(read),
    leftOut: texts(left_out),
    trimmed: texts(trimmed),
    unreadable: count(unreadable),
    dropped: count(dropped),
    suggestions: listOf(suggestions, parseSuggestion),
  };
}

export function parseSession(id: string, source: string): WorldBuilderSession | undefined {
  try {
    const { world_builder_session, id: ownId, world_uid, mode, state, ...rest } = mapping(load(source));
    const { started, updated, library_versions, stack: places, threads: list, ai, ...others } = rest;
    const threads = listOf(list, parseThread);
    const stack = listOf(places, (position) => word([...threads.keys()], position));
    if (world_builder_session !== 1 || ownId !== id || stack.length === 0 || stack.length > DEEPEST_STACK)
      return undefined;
    return {
      id,
      worldUid: text(world_uid),
      mode: word(["build", "develop"], mode),
      state: word(["active", "ended"], state),
      started: time(started),
      updated: time(updated),
      libraryVersions: valuesOf(library_versions, count),
      stack,
      threads,
      ai: listOf(ai ?? [], parseAiRun),
      ...(Object.keys(others).length > 0 && { others }),
    };
  } catch {
    return undefined;
  }
}
