/*
 * Condenses the service address, the open world, the sign-in and the confirmed role into one
 * status. The local checks come first and each can end the walk, so the session is asked only when
 * all three are there. An inactive answer is translated into a status, while an active one gains
 * the count of verdict reports still owed. What is thrown on the way ends as unreachable.
 */
import type { CollaborationStatus } from "../../../common/collab/status.ts";
import { readAuthActivation } from "../../account/access-token.ts";
import { activeWorldRoot } from "../../world/world-lease.ts";
import { pendingVerdictReports } from "../verdicts/pending-verdicts.ts";
import { resolveVodezizEvizEndpoint } from "./service-address.ts";
import type { EnsuredActivation, LiveSessionAuthority } from "./session-authority.ts";
import { worldUidFor } from "./world-uid.ts";

const MOVED = unreachable("collaboration state changed while it was being read");

/** Sends nothing that is owed and changes no file. Never throws. */
export async function describeCollaboration(session: LiveSessionAuthority): Promise<CollaborationStatus> {
  try {
    if (!resolveVodezizEvizEndpoint().ok) return { state: "not-configured" };
    const root = activeWorldRoot();
    if (root === null) return { state: "no-world" };
    if (!(await readAuthActivation())) return { state: "signed-out" };
    // The screens decide by this role what they offer, and nobody announces that it has changed.
    const ensured = await session.confirmActivation();
    if (ensured.outcome === "inactive") return statusWithout(ensured);
    // Read again after the wait, because the activation just confirmed may already have been
    // dropped.
    const activation = session.currentActivation();
    if (!activation) return MOVED;
    return {
      state: "active",
      role: activation.role,
      reportsPending: await owedCount(root, activation.worldUid),
    };
  } catch (error) {
    return unreachable((error instanceof Error && error.message) || "unknown");
  }
}

function statusWithout(inactive: Extract<EnsuredActivation, { outcome: "inactive" }>): CollaborationStatus {
  // The default fills in only for an absent detail.
  const { because, detail = "the server could not be asked", isSignInUnwatched } = inactive;
  switch (because) {
    case "no-world":
    case "signed-out":
      return { state: because };
    case "not-a-member":
      return { state: "refused" };
    case "superseded":
      return MOVED;
    case "unreachable":
      return isSignInUnwatched ? { state: "continuity-unavailable" } : unreachable(detail);
  }
}

async function owedCount(root: string, worldUid: string): Promise<number | null> {
  // The root was taken before the waits and the activation after them. If they name different
  // worlds, the count would mix the two, so it is null.
  if ((await worldUidFor(root)) !== worldUid) return null;
  const reports = await pendingVerdictReports(root, worldUid);
  // Null means that the count is unknown, which differs from 0, where nothing is owed.
  return reports.state === "ok" ? reports.owed.length : null;
}

function unreachable(reason: string): CollaborationStatus {
  return { state: "unreachable", reason };
}
