/** Tells screens that the world's game system has changed, so that they read its rules again. */

let listeners: readonly (() => void)[] = [];

export function onGameSystemChanged(listener: () => void): () => void {
  // An entry of its own: the same function may listen twice, and each undo takes one away.
  const entry = () => listener();
  listeners = [...listeners, entry];
  return () => {
    listeners = listeners.filter((other) => other !== entry);
  };
}

export function notifyGameSystemChanged(): void {
  for (const listener of listeners) {
    try {
      listener();
    } catch (error) {
      console.warn("[devadidov] game-system change listener threw:", error);
    }
  }
}
