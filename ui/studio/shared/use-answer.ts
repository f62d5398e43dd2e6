import { useCallback, useEffect, useState } from "react";

import { messageOf } from "../../../common/unknown-values.ts";
import { bridge } from "../../bridge/devadidov.ts";
import { useNewestQuestion } from "../../services/newest-question.ts";

export interface Answer<Value> {
  /** Undefined until the first answer. It stays while the next is on its way. */
  value: Value | undefined;
  problem: string | null;
  reload: () => void;
  /** Takes over what a change has answered. */
  take: (value: Value) => void;
}

/** Asks again whenever `ask` or `changesWith` is another. An answer that comes too late is dropped. */
export function useAnswer<Value>(ask: () => Promise<Value>, changesWith?: unknown): Answer<Value> {
  const [state, setState] = useState<Pick<Answer<Value>, "value" | "problem">>({
    value: undefined,
    problem: null,
  });
  const [round, setRound] = useState(0);
  const question = useNewestQuestion();
  useEffect(() => {
    const isWanted = question();
    ask().then(
      (value) => isWanted() && setState({ value, problem: null }),
      (error: unknown) => isWanted() && setState(({ value }) => ({ value, problem: messageOf(error) })),
    );
  }, [ask, changesWith, round, question]);
  const reload = useCallback(() => setRound((count) => count + 1), []);
  const take = useCallback(
    (value: Value) => {
      question();
      setState({ value, problem: null });
    },
    [question],
  );
  return { ...state, reload, take };
}

type PackReading =
  | "writingRead"
  | "entryFactsRead"
  | "briefsList"
  | "reviewQueueList"
  | "runLogList"
  | "entityListRead"
  | "wizardStateRead"
  | "artworkImportsList"
  | "artworkApprovalsList"
  | "artworkReport"
  | "packEntryChecks";

type AnswerOf<Member extends PackReading> = Awaited<ReturnType<ReturnType<typeof bridge>[Member]>>;

/** One of a pack's files or reports. */
export function usePackAnswer<Member extends PackReading>(
  member: Member,
  packId: string,
  changesWith?: unknown,
) {
  const ask = useCallback(() => bridge()[member](packId) as Promise<AnswerOf<Member>>, [member, packId]);
  return useAnswer(ask, changesWith);
}
