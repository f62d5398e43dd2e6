/** Tells the rest of the core what the service has just confirmed. Account ids in here never reach the page. */
import { ROLES_THAT_MAY_PROPOSE } from "../../../common/collab/roles.ts";
import { createListeners } from "../../../common/listeners.ts";
import { createObservers } from "../../account/observers.ts";
import { currentActivation, sessionAuthorityIfStarted } from "../session/authority-startup.ts";

export type MembershipEvent = { readonly worldUid: string } & (
  | { readonly event: "hosting-stopped" | "hosting-reopened" | "joined" | "role-changed" | "left" }
  | { readonly event: "member-removed"; readonly removedAccountId: string }
);

/** No observer can change or fail the answer that the person waits for. */
export const { add: onMembershipEvent, tell: announce } = createListeners<[MembershipEvent]>((error) =>
  console.warn("[devadidov] membership observer threw:", error),
);

const ownRole = createObservers("own-role");

export const onOwnRoleChanged = ownRole.add;

/**
 * The service announces no change of role. When one of its answers shows the held role to be gone, that role is let
 * go, or somebody who has just been handed the world would be treated as an admin until the next start.
 */
export function noteOwnRole(worldUid: string, role: string | null): void {
  const held = currentActivation();
  const isKnown = held ? held.worldUid !== worldUid || held.role === role : role === null;
  if (isKnown) return;
  sessionAuthorityIfStarted()?.invalidate();
  ownRole.tell();
}

/**
 * A refusal can be the first sign that the held role has ended. Only for those who have written down what became of
 * their request: whatever the old role had under way stops here.
 */
export function noteRefusal(code: string): void {
  const held = currentActivation();
  if (!held) return;
  const hasEnded =
    code === "not-a-member" ||
    (code === "role-may-not-propose" && ROLES_THAT_MAY_PROPOSE.includes(held.role));
  if (hasEnded) noteOwnRole(held.worldUid, null);
}
