/** What somebody may do in a hosted world. The service alone says who holds which. */
import { oneOf } from "../readers.ts";
import { isOneOf } from "../unknown-values.ts";

export const WORLD_ROLES = ["owner", "admin", "editor", "commenter", "viewer"] as const;
export type WorldRole = (typeof WORLD_ROLES)[number];

/** Never `owner`: a world changes hands only by an offer that the new owner accepts. */
export const GRANTABLE_ROLES: readonly WorldRole[] = ["admin", "editor", "commenter", "viewer"];
export const ROLES_THAT_MAY_PROPOSE: readonly WorldRole[] = ["owner", "admin", "editor"];
/** Only for drawing the controls. The service decides again at every request. */
export const ROLES_THAT_MAY_MANAGE_MEMBERS: readonly WorldRole[] = ["owner", "admin"];

export function isWorldRole(value: unknown): value is WorldRole {
  return isOneOf(WORLD_ROLES, value);
}

export const worldRole = oneOf(...WORLD_ROLES);

/** Nobody is told that a world has changed hands, so a refusal is often how somebody hears of it. */
export const ANOTHER_OWNER = "this world has another owner now, and only they decide what enters it.";
