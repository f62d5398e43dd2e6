import { useCallback, useEffect, useState } from "react";

import { ABSENT } from "../../../common/persistence.ts";
import { discardKeptDraft, keepDraft, loadKeptDraft, recoveryDraftKey } from "../../store/kept-drafts.ts";
import { useWorldStore } from "../../store/world-store.ts";
import type { AnswerDraft } from "../answers/answer-values.ts";

/**
 * What is being typed in answer to a question. After a crash or a power cut it stands in the form again, until `letGo`.
 * `place` names the question and what it is about.
 */
export function useAnswerDraft(place: string, earlier: AnswerDraft) {
  const world = useWorldStore((state) => state.path) ?? "";
  const key = recoveryDraftKey(world, "world-builder answer", place);
  const [typed, setTyped] = useState<AnswerDraft | null>(null);
  useEffect(() => {
    let isOpen = true;
    void loadKeptDraft(key).then((kept) => {
      const draft = kept?.entry as AnswerDraft | undefined;
      // Whoever erased an answer and left has kept the one they gave.
      if (isOpen && draft && saysSomething(draft)) setTyped((now) => now ?? draft);
    });
    return () => void (isOpen = false);
  }, [key]);
  const draft = typed ?? earlier;
  return {
    draft,
    change(part: Partial<AnswerDraft>): void {
      const next = { ...draft, ...part };
      setTyped(next);
      keepDraft(key, { loadedAs: ABSENT, entry: next, body: "" });
    },
    letGo: useCallback(() => {
      setTyped(null);
      return discardKeptDraft(key);
    }, [key]),
  };
}

const saysSomething = (draft: AnswerDraft): boolean => Object.values(draft).flat().join("").trim() !== "";
