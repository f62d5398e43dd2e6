import { useEffect, useState } from "react";
import { create } from "zustand";

import { ABSENT } from "../../common/persistence.ts";
import { LOST_WITH_IT, watchUnsavedWork } from "../services/close-guard.ts";
import { discardKeptDraft, keepDraft, loadKeptDraft, recoveryDraftKey } from "./kept-drafts.ts";
import { resetWithWorld } from "./world-reset.ts";
import { useWorldStore } from "./world-store.ts";

/** By the place where they were typed. */
const useTyped = create<ReadonlyMap<string, string>>()(() => new Map());
resetWithWorld(() => useTyped.setState(new Map(), true));

const noteTyped = watchUnsavedWork(LOST_WITH_IT);
useTyped.subscribe((texts) => noteTyped([...texts.values()].some((text) => text.trim() !== "")));

/**
 * Like `useState`, for what a person types into a screen before they send it off. It is there when they come back from
 * another screen, and the window does not close over it. With the text that was `found` there, nothing is typed.
 */
export function useTypedText(
  place: string,
  found = "",
): readonly [text: string, change: (text: string) => void] {
  const text = useTyped((texts) => texts.get(place)) ?? found;
  const change = (next: string): void => {
    const texts = new Map(useTyped.getState());
    if (next === found) texts.delete(place);
    else texts.set(place, next);
    useTyped.setState(texts, true);
  };
  return [text, change];
}

/** The same for a line that belongs to no form. It is there again at the next start, also after a crash, so nobody is asked about it. */
export function useKeptLine(place: string): readonly [text: string, change: (text: string) => void] {
  const world = useWorldStore(({ path }) => path) ?? "";
  const key = recoveryDraftKey(world, "typed line", place);
  const [typed, setTyped] = useState<{ key: string; text: string } | null>(null);
  useEffect(() => {
    let isOpen = true;
    void loadKeptDraft(key).then((kept) => {
      if (isOpen && kept) setTyped((now) => (now?.key === key ? now : { key, text: kept.body }));
    });
    return () => void (isOpen = false);
  }, [key]);
  const change = (text: string): void => {
    setTyped({ key, text });
    if (text.trim() === "") void discardKeptDraft(key);
    else keepDraft(key, { loadedAs: ABSENT, entry: {}, body: text });
  };
  return [typed?.key === key ? typed.text : "", change];
}

/** What the places belong to was moved or removed: the words go along. Answers the next place of each, or null. */
export function moveTypedTexts(nextPlaceOf: (place: string) => string | null): void {
  const texts = [...useTyped.getState()].flatMap(([place, text]) => {
    const next = nextPlaceOf(place);
    return next === null ? [] : [[next, text] as const];
  });
  useTyped.setState(new Map(texts), true);
}
