/**
 * The conversations as the core last gave them, the text in the composer, and the question that is on its way. An answer
 * is stored first and shown then; no stored message is edited here.
 */
import { create } from "zustand";

import {
  type AskChoices,
  type AssistantAnswer,
  type AssistantAskRequest,
  type AssistantConversation,
  type AssistantErrorKind,
  type AssistantMessage,
  type AssistantResponse,
  CONTEXT_BUDGET_MODES,
  type ContextBudgetMode,
  DEFAULT_CONTEXT_BUDGET_MODE,
  type NewAssistantMessage,
} from "../../../common/ai/assistant.ts";
import { groupBy } from "../../../common/groups.ts";
import type { SpoilerThreshold } from "../../../common/settings.ts";
import { isOneOf, messageOf } from "../../../common/unknown-values.ts";
import { bridge } from "../../bridge/devadidov.ts";
import { findEntryById } from "../../store/entry-index.ts";
import { useSettingsStore } from "../../store/settings-store.ts";
import { manifestOf, useWorldManifestStore } from "../../store/world-identity-store.ts";
import { resetWithWorld } from "../../store/world-reset.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { wasSaidBeforeCloning } from "./cloned-worlds.ts";
import { heldBackMessages, isQuestionHeldBack } from "./held-back-messages.ts";
import {
  keepWritten,
  loadWritten,
  questionInBox,
  withoutEmptied,
  withPrepared,
  withPutBack,
  withTyped,
  type WrittenQuestion,
  type WrittenQuestions,
} from "./written-questions.ts";

const HISTORY_MESSAGES = 12;
/** Words come quicker than the window can draw a long answer, and nobody reads faster than this. */
const SHOW_WORDS_EVERY_MS = 50;

export interface AssistantState {
  conversations: readonly AssistantConversation[];
  /** Null for a conversation that begins with the next question. */
  activeConversationId: string | null;
  /** For that conversation. */
  nextBudgetMode: ContextBudgetMode;
  written: WrittenQuestions;
  inFlight: boolean;
  /** Where the running question, or the failed one, was asked. */
  askedConversationId: string | null;
  streamingAnswer: string | null;
  /** The person watched this message grow, so it does not arrive a second time. */
  streamedMessageId: string | null;
  lastError: string | null;
  /** Null also when the call itself failed. */
  lastErrorKind: AssistantErrorKind | null;
  /** Of the running question. Aborted, it no longer changes what the screen says is under way. */
  abortController: AbortController | null;
}

const IDLE = { inFlight: false, streamingAnswer: null, abortController: null } as const;
const NO_ERROR = { lastError: null, lastErrorKind: null } as const;

export const useAssistantStore = create<AssistantState>()(() => ({
  ...IDLE,
  ...NO_ERROR,
  conversations: [],
  activeConversationId: null,
  nextBudgetMode: DEFAULT_CONTEXT_BUDGET_MODE,
  written: [],
  askedConversationId: null,
  streamedMessageId: null,
}));
const { getState, setState } = useAssistantStore;

/** What "Try again" does. */
let repeatFailedAsk: (() => Promise<void>) | null = null;

// Conversations belong to the person and stay in the rail, but the next world does not go on with the open one.
resetWithWorld(() => {
  cancelAsk();
  setState({ ...NO_ERROR, activeConversationId: null });
});

const currentThreshold = () => useSettingsStore.getState().view.spoilerThreshold;

// The answer that is being written may draw on what is hidden now. It still goes to its conversation. "Try again" would
// send a question that may tell it.
useSettingsStore.subscribe(({ view }, before) => {
  if (view.spoilerThreshold === before.view.spoilerThreshold) return;
  cancelAsk();
  setState(NO_ERROR);
});

export function activeConversationOf(state: AssistantState): AssistantConversation | undefined {
  return state.conversations.find(({ id }) => id === state.activeConversationId);
}

export function contextBudgetModeOf({ contextBudgetMode: mode }: AssistantConversation): ContextBudgetMode {
  return isOneOf(CONTEXT_BUDGET_MODES, mode) ? mode : DEFAULT_CONTEXT_BUDGET_MODE;
}

// ---- Conversations. Each throws what the core refused. ---------------------------------------------------------

export async function loadConversations(): Promise<void> {
  const { conversations: shown } = getState();
  const conversations = await bridge().assistantConversationsList();
  // What has been asked, answered or removed meanwhile may be missing from this list.
  if (getState().conversations === shown) setState({ conversations });
  else await loadConversations();
}

export function setActive(id: string | null): void {
  setState({ activeConversationId: id });
}

export const draftOf = ({ written }: AssistantState, threshold: SpoilerThreshold): string =>
  questionInBox(written, threshold)?.text ?? "";

export function setDraft(text: string): void {
  setState(({ written }) => ({ written: withTyped(written, currentThreshold(), text) }));
}

/** Not at each letter: a key that is held would go on to what returns. */
export function leaveDraft(): void {
  setState(({ written }) => ({ written: withoutEmptied(written) }));
}

/** Puts a question into the composer. What was being typed returns once that question has been asked or taken out. */
export function prepareQuestion(question: string): void {
  setState(({ written }) => ({ written: withPrepared(written, currentThreshold(), question) }));
}

let restoring: Promise<void> | undefined;

/** What was being written when Tavro was closed returns beneath what has been written since. */
export function restoreWritten(): Promise<void> {
  restoring ??= loadWritten().then((kept) => {
    if (kept.length > 0) setState(({ written }) => ({ written: [...kept, ...written] }));
  });
  return restoring;
}

useAssistantStore.subscribe(({ written }, before) => {
  if (written !== before.written) void restoreWritten().then(() => keepWritten(getState().written));
});

export async function newFocusedConversation(
  entryId: string,
  entryName: string,
  entryType?: string,
): Promise<void> {
  const unused = getState().conversations.find(
    ({ focusedEntryId, focusedEntryType, messages }) =>
      focusedEntryId === entryId && focusedEntryType === entryType && messages.length === 0,
  );
  const input = {
    initialQuestion: `About ${entryName}`,
    focusedEntryId: entryId,
    focusedEntryType: entryType,
  };
  setActive((unused ?? adopt(await bridge().assistantConversationsCreate(input))).id);
}

export async function renameConversation(id: string, title: string): Promise<void> {
  adopt(await bridge().assistantConversationsRename(id, title));
}

export async function deleteConversation(id: string): Promise<void> {
  await bridge().assistantConversationsDelete(id);
  if (getState().askedConversationId === id) cancelAsk();
  setState(({ conversations, activeConversationId }) => ({
    conversations: conversations.filter((conversation) => conversation.id !== id),
    activeConversationId: activeConversationId === id ? null : activeConversationId,
  }));
}

export async function setContextBudgetMode(mode: ContextBudgetMode): Promise<void> {
  const conversation = activeConversationOf(getState());
  if (conversation) adopt(await bridge().assistantConversationsSetContextBudgetMode(conversation.id, mode));
  else setState({ nextBudgetMode: mode });
}

export async function resolveMissingEntity(messageId: string, name: string, entryId: string): Promise<void> {
  adopt(
    await bridge().assistantConversationsResolveEntity(conversationIdOf(messageId), messageId, name, entryId),
  );
}

export async function recordSavedProposal(messageId: string, entryId: string): Promise<void> {
  adopt(
    await bridge().assistantConversationsMarkProposalSaved(conversationIdOf(messageId), messageId, entryId),
  );
}

/** Not simply the open one: another may have been opened while the entry was saved. */
function conversationIdOf(messageId: string): string {
  return (
    getState().conversations.find(({ messages }) => messages.some(({ id }) => id === messageId))?.id ?? ""
  );
}

function adopt(conversation: AssistantConversation): AssistantConversation {
  setState({ conversations: withConversation(conversation) });
  return conversation;
}

/** Every change makes a conversation the newest. */
function withConversation(changed: AssistantConversation): AssistantConversation[] {
  return [changed, ...getState().conversations.filter(({ id }) => id !== changed.id)];
}

// ---- Asking. None throws: a failure is `lastError`. -------------------------------------------------------------

interface Question {
  conversation: AssistantConversation;
  question: string;
  earlier: readonly AssistantMessage[];
  choices?: AskChoices;
}

/** Asks what stands in the composer. When that fails, it stands there again. */
export async function askDraft(): Promise<void> {
  const question = draftOf(getState(), currentThreshold()).trim();
  if (question !== "" && !getState().inFlight) await askTyped(question);
}

/** Whether the conversation ends with a question that was stopped, or that waited when Tavro was closed. */
export function awaitsAnswer({ messages }: AssistantConversation, heldBack: ReadonlySet<string>): boolean {
  const last = messages.at(-1);
  if (last && heldBack.has(last.id)) return false;
  return (
    last?.role === "user" ||
    last?.missingEntities?.some(({ resolvedToEntryId }) => resolvedToEntryId !== undefined) === true
  );
}

export async function askUnanswered(): Promise<void> {
  const last = activeConversationOf(getState())?.messages.at(-1);
  if (!last || getState().inFlight) return;
  await (last.role === "user" ? askTyped(last.content) : reaskAfterResolve(last.id));
}

async function askTyped(question: string): Promise<void> {
  const spoilerThreshold = currentThreshold();
  const inBox = questionInBox(getState().written, spoilerThreshold);
  const asked: WrittenQuestion =
    inBox?.text.trim() === question ? inBox : { text: question, typedUnder: spoilerThreshold };
  setState(({ written }) => ({ written: written.filter((one) => one !== asked) }));
  const putBack = () =>
    draftOf(getState(), currentThreshold()) === "" &&
    setState(({ written }) => ({ written: withPutBack(written, asked) }));
  const hasFailed = await runAsk(
    async (signal) => {
      try {
        const begun = activeConversationOf(getState()) ?? (await beginConversation(question, signal));
        const conversation = await endingWith(question, begun, spoilerThreshold);
        return { conversation, question, earlier: conversation.messages };
      } catch (error) {
        // It stands in no conversation yet.
        putBack();
        throw error;
      }
    },
    () => askTyped(question),
  );
  const { activeConversationId, askedConversationId } = getState();
  if (hasFailed && activeConversationId === askedConversationId) putBack();
}

/** A question that got no answer is asked again, not written down again, unless the filter holds back the earlier one. */
async function endingWith(
  question: string,
  conversation: AssistantConversation,
  spoilerThreshold = currentThreshold(),
): Promise<AssistantConversation> {
  const { messages } = conversation;
  const last = messages.at(-1);
  const isThere = last?.role === "user" && last.content === question;
  if (isThere && !isQuestionHeldBack(messages, messages.length - 1, spoilerThreshold)) return conversation;
  const message = { role: "user", content: question, spoilerThreshold, ...saidHere() } as const;
  return adopt(await bridge().assistantConversationsAppendMessage(conversation.id, message));
}

async function beginConversation(
  initialQuestion: string,
  signal: AbortSignal,
): Promise<AssistantConversation> {
  const { nextBudgetMode } = getState();
  const created = adopt(await bridge().assistantConversationsCreate({ initialQuestion }));
  if (!signal.aborted) {
    setState({
      askedConversationId: created.id,
      activeConversationId: getState().activeConversationId ?? created.id,
    });
  }
  if (nextBudgetMode === DEFAULT_CONTEXT_BUDGET_MODE) return created;
  return adopt(await bridge().assistantConversationsSetContextBudgetMode(created.id, nextBudgetMode));
}

/** Asks the question behind a breadth warning again, and this time has it answered. */
export async function proceedWithBreadth(
  messageId: string,
  choice?: Pick<AskChoices, "excludeEntryIds" | "excludeEntryTypes">,
): Promise<void> {
  const found = questionBehind(messageId);
  if (!found?.message.breadthWarning) return;
  await runAsk(
    async () => ({
      ...found,
      conversation: await withQuestionAtEnd(found),
      choices: { ...choice, forceProceed: true },
    }),
    () => proceedWithBreadth(messageId, choice),
  );
}

/** Asks the question behind an answer again, now that the world has what it lacked. */
export async function reaskAfterResolve(messageId: string): Promise<void> {
  const found = questionBehind(messageId);
  if (!found) return;
  await runAsk(
    async () => ({
      ...found,
      conversation: await withQuestionAtEnd(found),
      earlier: [...found.earlier, found.message],
    }),
    () => reaskAfterResolve(messageId),
  );
}

export async function retryFailedAsk(): Promise<void> {
  if (!getState().inFlight) await repeatFailedAsk?.();
}

/** The model cannot be called back: an answer that still comes is kept, unless the conversation has gone on. */
export function cancelAsk(): void {
  getState().abortController?.abort();
  setState(IDLE);
}

type QuestionBehind = NonNullable<ReturnType<typeof questionBehind>>;

function questionBehind(messageId: string) {
  const conversation = activeConversationOf(getState());
  const place = conversation?.messages.findIndex(({ id }) => id === messageId) ?? -1;
  const message = conversation?.messages[place];
  if (!conversation || !message) return null;
  const earlier = conversation.messages.slice(0, place);
  const question = earlier.findLast(({ role }) => role === "user")?.content;
  return question ? { conversation, message, earlier, question } : null;
}

/** When other questions came after it, it is written down once more, so that its answer does not stand under theirs. */
function withQuestionAtEnd({ conversation, message, question }: QuestionBehind) {
  return conversation.messages.at(-1) === message ? conversation : endingWith(question, conversation);
}

/** Answers whether it failed. One that was stopped did not: it can be asked again where it stands. */
async function runAsk(
  prepare: (signal: AbortSignal) => Question | Promise<Question>,
  repeat: () => Promise<void>,
): Promise<boolean> {
  getState().abortController?.abort();
  const abortController = new AbortController();
  const { signal } = abortController;
  setState({
    ...IDLE,
    ...NO_ERROR,
    inFlight: true,
    abortController,
    askedConversationId: getState().activeConversationId,
  });
  const fail = (lastError: string, lastErrorKind: AssistantErrorKind | null): boolean => {
    if (signal.aborted) return false;
    repeatFailedAsk = repeat;
    setState({ ...IDLE, lastError, lastErrorKind });
    return true;
  };

  try {
    const asked = await prepare(signal);
    // Another world may be open by now, and the question was not meant for it.
    if (signal.aborted) return false;
    const place = saidHere();
    const request = await requestFor(asked);
    if (signal.aborted) return false;
    const response = await askWithStream(request, signal);
    if (!response.ok) return fail(response.error.message, response.error.kind);
    if (signal.aborted && hasGoneOn(asked.conversation)) return false;
    const { conversation } = asked;
    const message = { ...messageFor(response), ...place };
    let notKept: string | null = null;
    const stored = await bridge()
      .assistantConversationsAppendMessage(conversation.id, message)
      .catch((error: unknown) => {
        if (signal.aborted) throw error;
        // It has been paid for, so it is shown all the same.
        notKept = `This answer could not be kept, and is only here until you ask again. ${messageOf(error)}`;
        const shown = { ...message, id: crypto.randomUUID(), timestamp: new Date().toISOString() };
        return { ...conversation, messages: [...conversation.messages, shown] };
      });
    const streamedMessageId = getState().streamingAnswer ? (stored.messages.at(-1)?.id ?? null) : null;
    setState({
      conversations: withConversation(stored),
      ...(!signal.aborted && { ...IDLE, streamedMessageId, lastError: notKept }),
    });
    return false;
  } catch (error) {
    return fail(messageOf(error), null);
  }
}

/** The late answer to a stopped question would stand under the next one, as if it answered that. */
function hasGoneOn({ id, messages }: AssistantConversation): boolean {
  const { conversations, inFlight, askedConversationId } = getState();
  const present = conversations.find((one) => one.id === id);
  return present?.messages.length !== messages.length || (inFlight && askedConversationId === id);
}

type WorldMark = Pick<AssistantMessage, "worldPath" | "worldUid">;

function saidHere(): WorldMark {
  const { path } = useWorldStore.getState();
  const uid = manifestOf(useWorldManifestStore.getState().resolution)?.world_uid;
  return { ...(path !== null && { worldPath: path }), ...(uid !== undefined && { worldUid: uid }) };
}

function isSameWorld(one: WorldMark, other: WorldMark): boolean {
  if (one.worldUid !== undefined && other.worldUid !== undefined) return one.worldUid === other.worldUid;
  return one.worldPath === other.worldPath;
}

/**
 * A world without an identity is known by its folder alone. When that is gone, and everything that the answers drew on
 * there is in the open world, this is the same one in a new place.
 */
async function foldersMovedHere(messages: readonly AssistantMessage[]): Promise<ReadonlySet<string>> {
  const { entries, path } = useWorldStore.getState();
  const elsewhere = messages.filter(
    ({ worldPath, worldUid }) => worldUid === undefined && worldPath !== path,
  );
  const moved = new Set<string>();
  for (const [folder, said] of groupBy(elsewhere, ({ worldPath = "" }) => worldPath)) {
    const ids = said.flatMap(({ retrievedEntryIds = [] }) => retrievedEntryIds);
    if (ids.length === 0 || !ids.every((id) => findEntryById(entries, id))) continue;
    // Another world may lie on a drive that is not connected now.
    const left = await bridge()
      .recentFoldersWhereabouts(folder)
      .catch(() => "unknown");
    if (left === "gone") moved.add(folder);
  }
  return moved;
}

async function requestFor({
  conversation,
  question,
  earlier,
  choices,
}: Question): Promise<AssistantAskRequest> {
  const moved = await foldersMovedHere(earlier);
  const { entries } = useWorldStore.getState();
  const here = saidHere();
  const isFromHere = (one: AssistantMessage) =>
    isSameWorld(one, here) ||
    wasSaidBeforeCloning(one, here.worldUid) ||
    (one.worldUid === undefined && moved.has(one.worldPath ?? ""));
  const heldBack = heldBackMessages(earlier, entries, currentThreshold());
  return {
    question,
    conversationHistory: earlier
      .filter((one) => one.content !== "" && isFromHere(one) && !heldBack.has(one.id))
      .slice(-HISTORY_MESSAGES)
      .map(({ role, content }) => ({ role, content })),
    options: {
      focusedEntryId: conversation.focusedEntryId,
      focusedEntryType: conversation.focusedEntryType,
      contextBudgetMode: contextBudgetModeOf(conversation),
      ...choices,
    },
  };
}

async function askWithStream(request: AssistantAskRequest, signal: AbortSignal): Promise<AssistantResponse> {
  const streamId = `ask-${Date.now().toString(36)}-${Math.random().toString(36).slice(2, 8)}`;
  let latest = "";
  let timer: ReturnType<typeof setTimeout> | undefined;
  const show = () => {
    timer = undefined;
    if (!signal.aborted) setState({ streamingAnswer: latest });
  };
  const stopListening = bridge().onAssistantAskStream((update) => {
    if (update.streamId !== streamId) return;
    latest = update.text;
    timer ??= setTimeout(show, SHOW_WORDS_EVERY_MS);
  });
  try {
    return await bridge().assistantAsk({ ...request, streamId });
  } finally {
    stopListening();
    clearTimeout(timer);
  }
}

function messageFor(answer: AssistantAnswer): NewAssistantMessage {
  const { tokenUsage: usage, missingEntities, retrievedEntryIds, retrievedEntryTypes } = answer;
  const { proposedEntry, breadthWarning } = answer;
  return {
    role: "assistant",
    content: answer.answer,
    tokenUsage: {
      input: usage.input_tokens,
      output: usage.output_tokens,
      cache_read: usage.cache_read_tokens,
      cache_write: usage.cache_creation_tokens,
    },
    missingEntities,
    retrievedEntryIds,
    ...(retrievedEntryTypes && { retrievedEntryTypes }),
    ...(answer.spoilerThreshold && { spoilerThreshold: answer.spoilerThreshold }),
    ...(proposedEntry && { proposedEntry }),
    ...(breadthWarning && { breadthWarning }),
  };
}
