/** How the screens of the open world were left, by each screen's key. */
import { useWorldStore } from "./world-store.ts";

let memoryOf: string | null = null;
const views = new Map<string, unknown>();

/** For the frame around all screens: another world begins without memories, also one that was open before. */
export function useViewMemoryScope(): void {
  // Not in an effect: the screens inside look up their memories while they are drawn.
  forgetUnlessOf(useWorldStore((world) => world.path));
}

function forgetUnlessOf(world: string | null): void {
  if (world === memoryOf) return;
  memoryOf = world;
  views.clear();
}

export function rememberView(key: string, state: unknown): void {
  views.set(key, state);
}

/** What the screen remembered under its key, undefined when nothing. */
export function recallView<State>(key: string): State | undefined {
  return views.get(key) as State | undefined;
}
