/**
 * Stands for `zustand` in the tests. Files that share a worker share the page's stores as well, and what one file leaves in
 * them would be where the next begins.
 */
import type { StateCreator, StoreApi } from "zustand/vanilla";
import { create as createHook } from "zustand/react";

export * from "zustand/vanilla";
export { useStore } from "zustand/react";

const resets = new Set<() => void>();

function createAndRemember<State>(createState: StateCreator<State>) {
  const useStore = createHook(createState);
  const { setState, getInitialState }: StoreApi<State> = useStore;
  resets.add(() => setState(getInitialState(), true));
  return useStore;
}

export const create = <State>(createState?: StateCreator<State>) =>
  createState ? createAndRemember(createState) : createAndRemember;

export function resetStores(): void {
  for (const reset of resets) reset();
}
