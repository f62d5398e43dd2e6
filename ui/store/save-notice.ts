import { useNotificationStore } from "../services/notifications.ts";

/**
 * Tells what is left over from a save that landed. Every further save of the world is refused until it has been opened
 * again, so a person must hear of it before they write on.
 */
export function tellSaveNotice({ notice }: { notice?: string | undefined }): void {
  if (notice) {
    useNotificationStore.getState().push({ kind: "problem", message: notice, dedupeKey: notice });
  }
}
