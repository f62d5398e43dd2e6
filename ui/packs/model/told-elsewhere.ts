import { sayIfElsewhere } from "../../services/notifications.ts";
import { MARKETPLACE_ROUTE, packRoute } from "../pack-routes.ts";

/** How the work for a pack has ended, for whoever has left the Marketplace meanwhile. */
export function sayOutsideMarketplace(packUid: string, isDone: boolean, message: string): void {
  if (location.hash.startsWith(`#${MARKETPLACE_ROUTE}`)) return;
  sayIfElsewhere({ kind: isDone ? "product" : "problem", message, to: packRoute(packUid) });
}
