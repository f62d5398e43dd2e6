import { sayIfElsewhere } from "../../services/notifications.ts";
import { showSameForm } from "../../widgets/routes.ts";
import { MY_LIBRARY_ROUTE, packRoute } from "../pack-routes.ts";

/** How the work for a pack has ended. Its own page and the library say so themselves. */
export function sayOutsidePackNews(packUid: string, isDone: boolean, message: string): void {
  if (showSameForm(MY_LIBRARY_ROUTE, location.hash.slice(1))) return;
  sayIfElsewhere({ kind: isDone ? "product" : "problem", message, to: packRoute(packUid) });
}
