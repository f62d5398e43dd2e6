import { useCallback, useState } from "react";

interface EditStep<Value> {
  before: Value;
  after: Value;
  name: string | undefined;
}

const MOST_STEPS = 100;

/**
 * What can be taken back and done again in an editor whose work is `present`. A step is offered only while the work is
 * as that step left it: what came from elsewhere since, such as a change of the file, is not this editor's to take back.
 */
export function useEditHistory<Value extends object>(present: Value, put: (value: Value) => void) {
  const [{ past, future }, setSteps] = useState<Record<"past" | "future", readonly EditStep<Value>[]>>({
    past: [],
    future: [],
  });
  const [last, next] = [past.at(-1), future[0]];
  const canUndo = last !== undefined && isSame(last.after, present);
  const canRedo = next !== undefined && isSame(next.before, present);
  /** Edits of one name that follow each other, as typing does, are taken back together. */
  const record = useCallback((before: Value, after: Value, name?: string): void => {
    setSteps(({ past: steps }) => {
      const previous = steps.at(-1);
      const isMore = name !== undefined && previous?.name === name && isSame(previous.after, before);
      return {
        past: isMore
          ? steps.with(-1, { ...previous, after })
          : [...steps.slice(1 - MOST_STEPS), { before, after, name }],
        future: [],
      };
    });
  }, []);
  return {
    record,
    canUndo,
    canRedo,
    undo(): void {
      if (!canUndo) return;
      put(last.before);
      setSteps({ past: past.slice(0, -1), future: [last, ...future] });
    },
    redo(): void {
      if (!canRedo) return;
      put(next.after);
      setSteps({ past: [...past, next], future: future.slice(1) });
    },
  };
}

function isSame<Value extends object>(one: Value, other: Value): boolean {
  return (Object.keys(one) as (keyof Value)[]).every(
    (key) => one[key] === other[key] || JSON.stringify(one[key]) === JSON.stringify(other[key]),
  );
}
