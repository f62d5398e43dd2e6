import { useNotificationStore } from "../../services/notifications.ts";

/** A change that could not be kept jumps back on the screen; this says why it did. */
export function sayIfNotKept(what: string, saving: Promise<unknown>): void {
  saving.catch((error: unknown) => {
    console.warn(`[devadidov] ${what} could not be saved:`, error);
    useNotificationStore.getState().push({
      kind: "problem",
      message: `${what} was not changed: the setting could not be saved.`,
    });
  });
}
