/**
 * Keeps an answer for as long as everything that it was made from is the very same. A campaign is replaced at every
 * key, but only in the part that changed, and what walks a whole world must not run again for a hit point.
 */
export function lastAnswer<Answer>(): (madeFrom: readonly unknown[], make: () => Answer) => Answer {
  let last: { madeFrom: readonly unknown[]; answer: Answer } | null = null;
  return (madeFrom, make) => {
    if (!last || !isSameSource(last.madeFrom, madeFrom)) last = { madeFrom, answer: make() };
    return last.answer;
  };
}

export const isSameSource = (one: readonly unknown[], other: readonly unknown[]): boolean =>
  one.length === other.length && one.every((part, at) => part === other[at]);
