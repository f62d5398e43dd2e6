/** Where "Back to Tavro" leads: the last place outside the console, if it was in the world that is open. */
import { ACCOUNT_ROUTES } from "../account/account-routes.ts";
import { OWNER_ROUTES } from "./owner-routes.ts";

let last: { route: string; world: string | null } | undefined;

export function noteVisitForConsole(route: string, world: string | null): void {
  if (!route.startsWith(OWNER_ROUTES.lookup)) last = { route, world };
}

export function leaveTarget(world: string | null): string {
  return last?.world === world ? last.route : ACCOUNT_ROUTES.home;
}
