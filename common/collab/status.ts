import type { WorldRole } from "./roles.ts";

/** All that the page is told about collaboration in the open world. It grants nothing, and names no world or account. */
export type CollaborationStatus =
  /** `refused`: the service says that this account is no member. `continuity-unavailable`: trying again will not help. */
  | { readonly state: "not-configured" | "no-world" | "signed-out" | "refused" | "continuity-unavailable" }
  | { readonly state: "unreachable"; readonly reason: string }
  /** `reportsPending` is null when the count is not known, which is not the same as none. */
  | { readonly state: "active"; readonly role: WorldRole; readonly reportsPending: number | null };
