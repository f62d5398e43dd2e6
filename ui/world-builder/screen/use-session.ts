import { useMemo, useState } from "react";
import { useSearchParams } from "react-router";

import { confirmLeave, hasLeaveGuard } from "../../services/close-guard.ts";
import { useAttempt } from "../../widgets/use-attempt.ts";
import type { Surroundings } from "../offers.ts";
import {
  availableQuestions,
  questionToAsk,
  withRecordedFields,
  withSettledBefore,
} from "../question-engine.ts";
import {
  currentThread,
  standingLike,
  withCurrentQuestion,
  type WorldBuilderSession,
} from "../session/session.ts";
import { useSessionsStore } from "../session/sessions-store.ts";
import { categoriesOf } from "./parts.tsx";

type SessionChange = (session: WorldBuilderSession) => WorldBuilderSession | undefined;

export type RunningSession = ReturnType<typeof useSession>;

/** The question that a session stands at, and the way to change the session. Every change is saved at once. */
export function useSession(
  stored: WorldBuilderSession,
  sessions: readonly WorldBuilderSession[],
  { library, context, snapshot }: Surroundings,
) {
  const [search, setSearch] = useSearchParams();
  const topic = search.get("topic") ?? "";
  const { isBusy, problem, attempt } = useAttempt();
  /** As it was while an answer was typed. Elsewhere the session may have moved on, and the answer would go. */
  const [typedIn, setTypedIn] = useState<WorldBuilderSession | null>(null);
  const session = useMemo(() => (typedIn ? standingLike(typedIn, stored) : stored), [typedIn, stored]);

  function asking(of: WorldBuilderSession, within: string) {
    const thread = currentThread(of);
    const about = thread.subject.kind === "world" ? "world" : snapshot.find(thread.subject);
    const categories = about === "world" ? categoriesOf(within) : undefined;
    return (
      about &&
      ([
        library,
        context,
        about,
        withRecordedFields(library, context, about, withSettledBefore(library, sessions, thread)),
        { categories },
      ] as const)
    );
  }
  function questionOf(of: WorldBuilderSession, within: string) {
    const now = asking(of, within);
    return now && (library.byId.get(currentThread(of).current ?? "") ?? questionToAsk(...now));
  }
  /** Whether it was saved. */
  async function change(make: SessionChange, within = topic): Promise<boolean> {
    const withQuestion: SessionChange = (before) => {
      const after = make(typedIn ? standingLike(typedIn, before) : before);
      return after && withCurrentQuestion(after, questionOf(after, within)?.id ?? null);
    };
    const isSaved = await attempt(
      () => useSessionsStore.getState().change(session.id, withQuestion),
      "The session was not saved:",
    );
    if (isSaved) setTypedIn(null);
    return isSaved;
  }
  /** For what puts another question on the screen: what was typed for this one is asked about first. */
  const moveOn = async (make: SessionChange, within = topic) =>
    (await confirmLeave()) && change(make, within);

  /** For one that changed elsewhere. */
  async function openAgain(): Promise<void> {
    const current = questionOf(session, topic)?.id ?? null;
    if (hasLeaveGuard() && session.state === "active") setTypedIn(withCurrentQuestion(session, current));
    await useSessionsStore.getState().refresh();
  }

  const now = asking(session, topic);
  const entry = useMemo(() => {
    const { subject } = currentThread(session);
    return subject.kind === "entry" ? snapshot.find(subject) : undefined;
  }, [session, snapshot]);
  return {
    session,
    isBusy,
    problem,
    topic,
    entry,
    /** False for an entry that has left the world. */
    hasSubject: now !== undefined,
    question: questionOf(session, topic),
    left: now ? availableQuestions(...now).length : 0,
    firstSkipped: now && questionToAsk(now[0], now[1], now[2], now[3], { ...now[4], includeSkipped: true }),
    change,
    moveOn,
    openAgain,
    async chooseTopic(next: string): Promise<void> {
      if (!(await moveOn((before) => withCurrentQuestion(before, null), next))) return;
      setSearch({ mode: "continue", session: session.id, ...(next && { topic: next }) }, { replace: true });
    },
  };
}
