import { createListeners } from "../../common/listeners.ts";

/** Tells screens that the world's game system has changed, so that they read its rules again. */
export const { add: onGameSystemChanged, tell: notifyGameSystemChanged } = createListeners((error) =>
  console.warn("[devadidov] game-system change listener threw:", error),
);
