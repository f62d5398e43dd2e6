/** Answers that wait to be saved may be dates of the world's calendar, and follow when that changes. */
import { mergePackQuestions } from "../../../common/world-builder/assemble-library.ts";
import { useInstalledPacksStore } from "../../store/installed-packs-store.ts";
import { ownCalendarOf } from "../../store/rules/calendar.ts";
import { schemaOf, useSchemasStore } from "../../store/schemas-store.ts";
import type { CalendarChange, DatesElsewhere } from "../../views/calendar/dates-elsewhere.ts";
import { coreQuestionLibrary } from "../library/core-library.ts";
import { withFieldQuestions } from "../library/field-questions.ts";
import { changed, type WorldBuilderSession, type WorldBuilderThread } from "./session.ts";
import { useSessionsStore } from "./sessions-store.ts";

/**
 * Works the change out on the sessions held now, without saving, so that the caller knows how many
 * dates would be lost. Only `follow` writes.
 */
export async function datesInSessions({ isActive, dates }: CalendarChange): Promise<DatesElsewhere> {
  if (!isActive) return { lost: 0, follow: async () => {} };
  const sessions = useSessionsStore.getState();
  // Both have to be loaded before they are read below, or waiting dates and the packs' date
  // questions could be missed.
  await Promise.all([sessions.load(), useInstalledPacksStore.getState().load()]);
  const { schemas } = useSchemasStore.getState();
  const { packs } = useInstalledPacksStore.getState();
  const { byId } = withFieldQuestions(mergePackQuestions(coreQuestionLibrary(), packs).library, schemas);

  function isOfThisCalendar(key: string, { subject }: WorldBuilderThread): boolean {
    const question = byId.get(key);
    const fields = subject.kind === "entry" ? schemaOf(schemas, subject.type)?.fields : undefined;
    const filled = fields?.find(({ id }) => id === question?.effects.field);
    // A field with a calendar of its own does not follow the world's. A key that the library does
    // not know is no date either, and its answer is left as it is.
    return question?.answer.type === "date" && !ownCalendarOf(filled);
  }
  function followed(session: WorldBuilderSession) {
    const count = { changed: 0, lost: 0 };
    function inThread(thread: WorldBuilderThread): WorldBuilderThread {
      const answers = { ...thread.answers };
      for (const [key, answer] of Object.entries(answers)) {
        // An answer already saved is left alone, for only waiting ones are followed here.
        const waits = !thread.saved.includes(key) && isOfThisCalendar(key, thread);
        if (!waits || answer.text === undefined) continue;
        const followed = dates.text(answer.text);
        if (followed === null) count.lost += 1;
        // Of three waiting dates, one rewritten, one unchanged and one lost with a different
        // `lostText`, `changed` comes to 2 and `lost` to 1.
        const text = followed ?? dates.lostText(answer.text);
        if (text === answer.text) continue;
        answers[key] = { ...answer, text };
        count.changed += 1;
      }
      return { ...thread, answers };
    }
    // Must come before `count` is spread below, since `inThread` fills it.
    const threads = session.threads.map(inThread);
    return { ...count, session: changed(session, { threads }) };
  }

  const counts = [...useSessionsStore.getState().held].map(([id, { session }]) => ({
    id,
    ...followed(session),
  }));
  return {
    lost: counts.reduce((sum, { lost }) => sum + lost, 0),
    async follow() {
      const { status, error, change } = useSessionsStore.getState();
      if (status === "error") throw new Error(error ?? "");
      // Worked out again from the session that `change` hands over, so answers given since the
      // count are not overwritten. Sessions without a changed date are not written.
      for (const { id, changed: count } of counts)
        if (count > 0) await change(id, (session) => followed(session).session);
    },
  };
}
