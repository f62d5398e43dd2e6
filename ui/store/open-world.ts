import { useWorldStore } from "./world-store.ts";

/** For work that outlives its screen: the answer tells whether the world that is open now is open still. */
export function markOpenWorld(): () => boolean {
  const { path } = useWorldStore.getState();
  return () => useWorldStore.getState().path === path;
}
