/** A session as its file holds it. One that cannot be read whole is not opened, and so never written over. */
import {
  flag,
  keyed,
  list,
  mapping,
  nullable,
  number,
  object,
  type Reader,
  text,
  where,
  whole,
  word,
} from "../../../common/strict-readers.ts";
import { SPOILER_THRESHOLDS } from "../../../common/settings.ts";
import { isOneOf } from "../../../common/unknown-values.ts";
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
  type EntryAddress,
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
  const ai = session.ai.map((run) => ({
    at: run.at,
    scope: run.scope,
    ...(run.spoilerThreshold && { spoiler_threshold: run.spoilerThreshold }),
    read: run.read,
    left_out: run.leftOut,
    trimmed: run.trimmed,
    unreadable: run.unreadable,
    dropped: run.dropped,
    suggestions: run.suggestions.map(({ key, status, kind, question, why, entries, followUps, answer }) => ({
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

const texts = list(text);
const count = where(whole, (number) => number >= 0, "is below zero");
/** Another program may have written the time without quotes. */
const time: Reader<string> = (value) => (value instanceof Date ? value.toISOString() : text(value));
const namedEntry = object<NamedEntry>({ type: text, id: text, name: text });

const ANSWER_PARTS = new Map<string, Reader<unknown>>([
  ["text", text],
  ["number", number],
  ["yes", flag],
  ["choices", texts],
  ["newEntries", texts],
  ["entries", list(object<EntryAddress>({ type: text, id: text }))],
]);
const answerPart = word([...ANSWER_PARTS.keys()]);

function parseAnswerValue(value: unknown): AnswerValue {
  const parts = Object.entries(mapping(value)).map(([key, part]) => [
    key,
    ANSWER_PARTS.get(answerPart(key))!(part),
  ]);
  return Object.fromEntries(parts) as AnswerValue;
}

function parseThread(value: unknown): WorldBuilderThread {
  const { subject, current, order, statuses, answers, saved = [] } = mapping(value);
  const kind = word(["world", "entry"])(mapping(subject)["kind"]);
  return {
    subject:
      kind === "world" ? { kind, name: text(mapping(subject)["name"]) } : { kind, ...namedEntry(subject) },
    current: nullable(text)(current),
    order: texts(order),
    statuses: keyed(word(QUESTION_STATUSES))(statuses),
    answers: keyed(parseAnswerValue)(answers),
    saved: texts(saved),
  };
}

function parseSuggestion(value: unknown): AiSuggestion {
  const { key, status, kind, question, why, entries, follow_ups, answer } = mapping(value);
  return {
    key: where(text, (one) => AI_KEY_RE.test(one), "is no key")(key),
    status: word(AI_SUGGESTION_STATUSES)(status),
    kind: word(AI_SUGGESTION_KINDS)(kind),
    question: text(question),
    why: text(why),
    entries: list(namedEntry)(entries),
    followUps: texts(follow_ups),
    ...(answer !== undefined && { answer: text(answer) }),
  };
}

function parseAiRun(value: unknown): AiSuggestionRun {
  const { at, scope, spoiler_threshold, read, left_out, ...others } = mapping(value);
  const { trimmed, unreadable, dropped, suggestions } = others;
  return {
    at: time(at),
    scope: text(scope),
    ...(isOneOf(SPOILER_THRESHOLDS, spoiler_threshold) && { spoilerThreshold: spoiler_threshold }),
    read: count(read),
    leftOut: texts(left_out),
    trimmed: texts(trimmed),
    unreadable: count(unreadable),
    dropped: count(dropped),
    suggestions: list(parseSuggestion)(suggestions),
  };
}

export function parseSession(id: string, source: string): WorldBuilderSession | undefined {
  try {
    const { world_builder_session, id: ownId, world_uid, mode, state, ...rest } = mapping(load(source));
    const { started, updated, library_versions, stack: places, threads: threadList, ai, ...others } = rest;
    const threads = list(parseThread)(threadList);
    const stack = list(where(count, (position) => position < threads.length, "is no thread"))(places);
    if (world_builder_session !== 1 || ownId !== id || stack.length === 0 || stack.length > DEEPEST_STACK)
      return undefined;
    return {
      id,
      worldUid: text(world_uid),
      mode: word(["build", "develop"])(mode),
      state: word(["active", "ended"])(state),
      started: time(started),
      updated: time(updated),
      libraryVersions: keyed(count)(library_versions),
      stack,
      threads,
      ai: list(parseAiRun)(ai ?? []),
      ...(Object.keys(others).length > 0 && { others }),
    };
  } catch {
    return undefined;
  }
}
