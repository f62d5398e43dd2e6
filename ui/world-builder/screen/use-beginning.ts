/*
 * Opens a session and takes the user to it. A new one is made, prepared and stored before the
 * route changes, while a question that already belongs to a session is reopened in that session.
 * Starting and answering run as attempts that report busy and problem, but a beginning with an AI
 * run leaves its failure to the caller.
 */
import { useNavigate } from "react-router";

import { manifestOf, useWorldManifestStore } from "../../store/world-identity-store.ts";
import { useAttempt } from "../../widgets/use-attempt.ts";
import type { QuestionLibrary } from "../../../common/world-builder/question.ts";
import type { QuestionRow } from "../offers.ts";
import { sessionRoute } from "../route.ts";
import {
  newSession,
  recordAiRun,
  reopenQuestion,
  withCurrentQuestion,
  type AiRunResult,
  type WorldBuilderSession,
  type WorldBuilderSubject,
} from "../session/session.ts";
import { useSessionsStore } from "../session/sessions-store.ts";

export type Beginning = ReturnType<typeof useBeginning>;

/** The ways into a session. */
export function useBeginning({ versions }: QuestionLibrary) {
  const navigate = useNavigate();
  const { isBusy, problem, attempt } = useAttempt();
  const sessions = useSessionsStore.getState();

  async function begin(
    subject: WorldBuilderSubject,
    prepare = (session: WorldBuilderSession) => session,
    topic = "",
  ): Promise<void> {
    const worldUid = manifestOf(useWorldManifestStore.getState().resolution)?.world_uid ?? "";
    // The versions are copied, so the session does not share the library's own object.
    const session = prepare(newSession(subject, { worldUid, libraryVersions: { ...versions } }));
    // Must be done before navigating: the screen looks the session up by id among those held, and
    // would otherwise say that it cannot be shown.
    await sessions.begin(session);
    await navigate(sessionRoute(session.id) + (topic && `&topic=${topic}`));
  }
  async function answer({ key, subject, sessionId }: QuestionRow, topic?: string): Promise<void> {
    // No session holds this question yet, so a new one starts at it.
    if (!sessionId) return begin(subject, (session) => withCurrentQuestion(session, key), topic);
    await sessions.change(sessionId, (session) => reopenQuestion(session, subject, key));
    await navigate(sessionRoute(sessionId));
  }
  const tried = (work: () => Promise<void>) => void attempt(work, "The session was not opened:");
  return {
    isBusy,
    problem,
    begin: (subject: WorldBuilderSubject) => tried(() => begin(subject)),
    answer: (row: QuestionRow, topic?: string) => tried(() => answer(row, topic)),
    /** Throws, so that the dialog can keep what was paid for. */
    beginWithRun: (subject: WorldBuilderSubject, run: AiRunResult) =>
      begin(subject, (session) => recordAiRun(session, run)),
  };
}
