/** Tells the rest of the core what the service has just confirmed. Account ids in here never reach the page. */
import { createListeners } from "../../../common/listeners.ts";

export type MembershipEvent = { readonly worldUid: string } & (
  | { readonly event: "hosting-stopped" | "hosting-reopened" | "joined" | "role-changed" | "left" }
  | { readonly event: "member-removed"; readonly removedAccountId: string }
);

/** No observer can change or fail the answer that the person waits for. */
export const { add: onMembershipEvent, tell: announce } = createListeners<[MembershipEvent]>((error) =>
  console.warn("[devadidov] membership observer threw:", error),
);
