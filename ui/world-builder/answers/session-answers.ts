/** What became of the questions of a session, subject by subject. */
import { slugify } from "../../../common/new-ids.ts";
import { questionText } from "../../../common/world-builder/question.ts";
import type { Surroundings } from "../offers.ts";
import { conditionHolds, withRecordedFields } from "../question-engine.ts";
import { isKeptForLater, type AnswerValue, type WorldBuilderSession } from "../session/session.ts";
import type { WorldBuilderSnapshot } from "../snapshot.ts";

/** What was said of an entry when it was named is as secret as the entry has since become. */
export function namesHiddenEntry(
  { entries = [], newEntries = [] }: AnswerValue,
  { rows, isHidden }: WorldBuilderSnapshot,
): boolean {
  // A new name was typed without an id, so it is matched by exact name or by slug, and against
  // entries of every type.
  const isHiddenName = (name: string, slug = slugify(name)) =>
    rows.some(
      ({ type, entry }) => (entry.name === name || entry.id === slug) && isHidden({ type, id: entry.id }),
    );
  return entries.some(isHidden) || newEntries.some((name) => isHiddenName(name));
}

export type ThreadAnswers = ReturnType<typeof threadAnswerGroups>[number];

/**
 * Gives one group per thread, in thread order. The position is the thread's index, which
 * proposeChanges passes on as the source of each change.
 */
export function threadAnswerGroups(
  { threads }: WorldBuilderSession,
  { library, context, snapshot }: Surroundings,
) {
  return threads.map((thread, position) => {
    const { order, statuses, answers, saved } = thread;
    // An entry that is still in the world is spoken of by its present name, so a rename since the
    // session shows in the question texts.
    const entry = thread.subject.kind === "entry" ? snapshot.find(thread.subject) : undefined;
    const subject = entry ? { ...thread.subject, name: entry.name } : thread.subject;
    const known = withRecordedFields(library, context, entry ?? "world", thread);
    // A question that has left the library is shown by its key.
    const textOf = (key: string) => questionText(library.byId.get(key) ?? { text: key }, subject.name);
    const answered = order.flatMap((key) => {
      const [question, answer] = [library.byId.get(key), answers[key]];
      if (!question || !answer || statuses[key] !== "answered") return [];
      // A question without conditions passes, as every() holds for an empty list.
      const stillApplies = question.when.every((condition) => conditionHolds(condition, known));
      return { question, text: textOf(key), answer, stillApplies, isSaved: saved.includes(key) };
    });
    const savedForLater = order.filter((key) => isKeptForLater(statuses[key]));
    // Set aside is what was neither answered nor kept for later: of five keys with two answered
    // and one kept, 3 - 1 = 2.
    return {
      position,
      subject,
      answered,
      savedForLater: savedForLater.map(textOf),
      setAside: order.filter((key) => statuses[key] !== "answered").length - savedForLater.length,
      noLongerAvailable: order.filter((key) => !library.byId.has(key)),
    };
  });
}
