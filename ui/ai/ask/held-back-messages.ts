import type { AssistantConversation, AssistantMessage } from "../../../common/ai/assistant.ts";
import type { SpoilerThreshold } from "../../../common/settings.ts";
import { showsNoMore } from "../../../common/spoiler-levels.ts";
import { entryIndexOf } from "../../store/entry-index.ts";
import type { AnyEntry } from "../../store/loaded-entry.ts";
import { isEntryHidden } from "../../store/rules/visible-entries.ts";

/** What the model was given. Where an older answer tells no type, an id can stand for several entries. */
export function entriesReadFor<Row extends AnyEntry>(
  { retrievedEntryIds = [], retrievedEntryTypes = [] }: AssistantMessage,
  entries: readonly Row[],
): Row[] {
  return retrievedEntryIds.flatMap((id, place) => {
    const type = retrievedEntryTypes[place];
    return (entryIndexOf(entries).byId.get(id) ?? []).filter(
      (row) => type === undefined || row.type === type,
    );
  });
}

/**
 * Whether the question may tell what the filter hides: whoever saw more may have quoted it. One from before this was noted
 * was asked under the filter of its answer.
 */
export function isQuestionHeldBack(
  messages: readonly AssistantMessage[],
  place: number,
  threshold: SpoilerThreshold,
): boolean {
  const [question, answer] = messages.slice(place, place + 2);
  const askedUnder =
    question?.spoilerThreshold ?? (answer?.role === "assistant" ? answer.spoilerThreshold : undefined);
  return !showsNoMore(askedUnder, threshold);
}

/** It begins with the first question, unless the conversation is about an entry. */
export const isTitleHeldBack = (
  { messages, focusedEntryId }: AssistantConversation,
  threshold: SpoilerThreshold,
): boolean =>
  focusedEntryId === undefined && messages[0]?.role === "user" && isQuestionHeldBack(messages, 0, threshold);

/**
 * The ids of the messages that may tell what the filter hides: all that was asked or answered under a wider one, for the
 * answers repeat the questions, and each later message goes on from both.
 */
export function heldBackMessages(
  messages: readonly AssistantMessage[],
  entries: readonly AnyEntry[],
  threshold: SpoilerThreshold,
): Set<string> {
  const isHeldBack = (message: AssistantMessage, place: number): boolean =>
    message.role === "user"
      ? isQuestionHeldBack(messages, place, threshold)
      : !showsNoMore(message.spoilerThreshold, threshold) ||
        // An entry can have been hidden since.
        entriesReadFor(message, entries).some((row) => isEntryHidden(row, threshold));
  return new Set(messages.filter(isHeldBack).map(({ id }) => id));
}
