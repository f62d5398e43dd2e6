import { create } from "zustand";

import { LOST_WITH_IT, watchUnsavedWork } from "../services/close-guard.ts";
import { resetWithWorld } from "./world-reset.ts";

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

/** What the places belong to was moved or removed: the words go along. Answers the next place of each, or null. */
export function moveTypedTexts(nextPlaceOf: (place: string) => string | null): void {
  const texts = [...useTyped.getState()].flatMap(([place, text]) => {
    const next = nextPlaceOf(place);
    return next === null ? [] : [[next, text] as const];
  });
  useTyped.setState(new Map(texts), true);
}
