/** One guided run of questions, and every way it changes. Each change gives a new session. */
import type { SpoilerThreshold } from "../../../common/settings.ts";

export type WorldBuilderSubject = { kind: "world"; name: string } | ({ kind: "entry" } & NamedEntry);

export interface EntryAddress {
  type: string;
  id: string;
}
export interface NamedEntry extends EntryAddress {
  name: string;
}

export const QUESTION_STATUSES = [
  "answered",
  "skipped",
  "deferred",
  "undecided",
  "dismissed",
  "not-applicable",
] as const;
export type QuestionStatus = (typeof QUESTION_STATUSES)[number];

export interface AnswerValue {
  text?: string;
  number?: number;
  yes?: boolean;
  choices?: string[];
  /** The names of entries that the answer asks to create. */
  newEntries?: string[];
  entries?: EntryAddress[];
}

export interface WorldBuilderThread {
  subject: WorldBuilderSubject;
  current: string | null;
  /** The keys of the questions met, in that order. */
  order: string[];
  statuses: Record<string, QuestionStatus>;
  answers: Record<string, AnswerValue>;
  /** The keys whose answers are in the world. */
  saved: string[];
}

export const AI_SUGGESTION_KINDS = ["gap", "consequence", "connection", "tension", "detail"] as const;
export const AI_SUGGESTION_STATUSES = ["open", "saved", "dismissed"] as const;

export interface SuggestedQuestion {
  kind: (typeof AI_SUGGESTION_KINDS)[number];
  question: string;
  why: string;
  entries: NamedEntry[];
  followUps: string[];
}

export interface AiSuggestion extends SuggestedQuestion {
  key: string;
  status: (typeof AI_SUGGESTION_STATUSES)[number];
  answer?: string | undefined;
}

export interface AiRunResult<Suggestion = SuggestedQuestion> {
  scope: string;
  /** The filter under which the model read. Older runs have none. */
  spoilerThreshold?: SpoilerThreshold;
  read: number;
  leftOut: string[];
  trimmed: string[];
  unreadable: number;
  dropped: number;
  suggestions: Suggestion[];
}

export interface AiSuggestionRun extends AiRunResult<AiSuggestion> {
  at: string;
}

export interface WorldBuilderSession {
  id: string;
  worldUid: string;
  mode: "build" | "develop";
  state: "active" | "ended";
  started: string;
  updated: string;
  libraryVersions: Record<string, number>;
  /** Positions in `threads`: the first subject, and last the one being asked about. */
  stack: number[];
  threads: WorldBuilderThread[];
  ai: AiSuggestionRun[];
  /** What else its file holds, from a newer Tavro. */
  others?: Record<string, unknown>;
}

export const WORLD_SUBJECT: WorldBuilderSubject = { kind: "world", name: "your world" };
export const DEEPEST_STACK = 6;
export const AI_KEY_RE = /^ai-\d+-\d+$/;

export const entrySubject = ({ type, id, name }: NamedEntry): WorldBuilderSubject => ({
  kind: "entry",
  type,
  id,
  name,
});
export const subjectLabel = (subject: WorldBuilderSubject): string =>
  subject.kind === "world" ? "Your world" : subject.name;
export const isKeptForLater = (status: QuestionStatus | undefined): boolean =>
  status === "deferred" || status === "undecided";
export const isSameEntry = (one: EntryAddress, other: EntryAddress): boolean =>
  one.type === other.type && one.id === other.id;

/** An entry that has been given another name is still the same subject. */
export function isSameSubject(one: WorldBuilderSubject, other: WorldBuilderSubject): boolean {
  return one.kind === "entry" && other.kind === "entry" ? isSameEntry(one, other) : one.kind === other.kind;
}

export const emptyThread = (subject: WorldBuilderSubject): WorldBuilderThread => ({
  subject,
  current: null,
  order: [],
  statuses: {},
  answers: {},
  saved: [],
});

export const currentThread = ({ threads, stack }: WorldBuilderSession): WorldBuilderThread =>
  threads[stack.at(-1)!]!;

export function newSessionId(now = new Date(), random = Math.random): string {
  const [day, time] = now.toISOString().replace(/[-:]/g, "").split(/[T.]/);
  const letters = Array.from(
    { length: 6 },
    () => "abcdefghijklmnopqrstuvwxyz0123456789"[Math.floor(random() * 36) % 36],
  );
  return `wb-${day}-${time}-${letters.join("")}`;
}

export function newSession(
  subject: WorldBuilderSubject,
  of: Pick<WorldBuilderSession, "worldUid" | "libraryVersions">,
  now = new Date(),
): WorldBuilderSession {
  const started = now.toISOString();
  const mode = subject.kind === "world" ? "build" : "develop";
  return {
    ...of,
    id: newSessionId(now),
    mode,
    state: "active",
    started,
    updated: started,
    stack: [0],
    threads: [emptyThread(subject)],
    ai: [],
  };
}

export function changed(
  session: WorldBuilderSession,
  part: Partial<WorldBuilderSession>,
): WorldBuilderSession {
  return { ...session, ...part, updated: new Date().toISOString() };
}

function withThread(
  session: WorldBuilderSession,
  position: number,
  part: Partial<WorldBuilderThread>,
): WorldBuilderSession {
  return changed(session, {
    threads: session.threads.with(position, { ...session.threads[position]!, ...part }),
  });
}

export const withCurrentQuestion = (session: WorldBuilderSession, key: string | null): WorldBuilderSession =>
  withThread(session, session.stack.at(-1)!, { current: key });

/** Records what became of a question of the current subject. An answer that has changed is to be saved again. */
export function settleQuestion(
  session: WorldBuilderSession,
  key: string,
  outcome: Exclude<QuestionStatus, "answered"> | AnswerValue,
): WorldBuilderSession {
  const { order, statuses, answers, saved } = currentThread(session);
  const isAnswer = typeof outcome === "object";
  // Whoever goes back to an answer and passes on has not taken it back.
  const passesOn =
    statuses[key] === "answered" &&
    (outcome === "skipped" || JSON.stringify(outcome) === JSON.stringify(answers[key]));
  if (passesOn) return withCurrentQuestion(session, null);
  return withThread(session, session.stack.at(-1)!, {
    current: null,
    order: order.includes(key) ? order : [...order, key],
    statuses: { ...statuses, [key]: isAnswer ? "answered" : outcome },
    answers: isAnswer ? { ...answers, [key]: outcome } : answers,
    saved: isAnswer ? saved.filter((other) => other !== key) : saved,
  });
}

/** Nothing when the stack is full. */
export function openSubject(
  session: WorldBuilderSession,
  subject: WorldBuilderSubject,
): WorldBuilderSession | undefined {
  const { stack, threads } = session;
  if (stack.length >= DEEPEST_STACK) return undefined;
  const position = threads.findIndex((thread) => isSameSubject(thread.subject, subject));
  if (position < 0)
    return changed(session, {
      stack: [...stack, threads.length],
      threads: [...threads, emptyThread(subject)],
    });
  return changed(session, {
    stack: stack.includes(position) ? stack.slice(0, stack.indexOf(position) + 1) : [...stack, position],
  });
}

/** Nothing when that subject never met the question. */
export function reopenQuestion(
  session: WorldBuilderSession,
  subject: WorldBuilderSubject,
  key: string,
): WorldBuilderSession | undefined {
  const position = session.threads.findIndex(
    (thread) => isSameSubject(thread.subject, subject) && Object.hasOwn(thread.statuses, key),
  );
  return position < 0 ? undefined : askAgain(session, position, key);
}

function askAgain(session: WorldBuilderSession, position: number, key: string): WorldBuilderSession {
  const depth = session.stack.indexOf(position);
  const stack = depth < 0 ? [session.stack[0]!, position] : session.stack.slice(0, depth + 1);
  return withCurrentQuestion({ ...session, stack, state: "active" }, key);
}

/** The session as another program left it, at the question that `shown` stands at. */
export function standingLike(shown: WorldBuilderSession, session: WorldBuilderSession): WorldBuilderSession {
  const { subject, current } = currentThread(shown);
  if (current === null) return session;
  const isAboutIt = (thread: WorldBuilderThread) => isSameSubject(thread.subject, subject);
  const threads = session.threads.some(isAboutIt)
    ? session.threads
    : [...session.threads, emptyThread(subject)];
  return askAgain({ ...session, threads }, threads.findIndex(isAboutIt), current);
}

export function changeSuggestions(
  session: WorldBuilderSession,
  keys: readonly string[],
  part: Partial<Pick<AiSuggestion, "status" | "answer">>,
): WorldBuilderSession {
  const ai = session.ai.map((run) => ({
    ...run,
    suggestions: run.suggestions.map((one) => (keys.includes(one.key) ? { ...one, ...part } : one)),
  }));
  return changed(session, { ai });
}

export function markSaved(
  session: WorldBuilderSession,
  position: number,
  keys: readonly string[],
): WorldBuilderSession {
  const saved = new Set([...session.threads[position]!.saved, ...keys.filter((key) => !AI_KEY_RE.test(key))]);
  return changeSuggestions(withThread(session, position, { saved: [...saved] }), keys, { status: "saved" });
}

export function recordAiRun(session: WorldBuilderSession, run: AiRunResult): WorldBuilderSession {
  const suggestions = run.suggestions.map((one, place): AiSuggestion => ({
    ...one,
    key: `ai-${session.ai.length}-${place}`,
    status: "open",
  }));
  return changed(session, { ai: [...session.ai, { ...run, at: new Date().toISOString(), suggestions }] });
}
