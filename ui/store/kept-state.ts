import { create } from "zustand";

import { resetWithWorld } from "./world-reset.ts";

type Change<State> = State | ((before: State) => State);

/**
 * Like `useState`, for work that goes on when its screen is left: how far it is, and what became of it, is there when the
 * person comes back. Another world begins anew, and what work of the one before still says is not heard.
 */
export function keptState<State extends object>(
  initial: State,
): () => readonly [State, (change: Change<State>) => void] {
  const begin = () => {
    const change = (next: Change<State>): void => {
      const { value, change: current } = useKept.getState();
      if (change === current) useKept.setState({ value: typeof next === "function" ? next(value) : next });
    };
    return { value: initial, change };
  };
  const useKept = create<{ value: State; change: (next: Change<State>) => void }>()(begin);
  resetWithWorld(() => useKept.setState(begin()));
  return () => {
    const { value, change } = useKept();
    return [value, change];
  };
}
