/** The two checks that keep a world in its owner's hands. */
import { ANOTHER_OWNER, type WorldRole } from "../../../common/collab/roles.ts";
import {
  COLLABORATOR_MAY_NOT_ACTIVATE,
  collaboratorWithCopy,
} from "../../history/activation/history-authority.ts";
import type { LiveSessionAuthority } from "./session-authority.ts";
import { worldUidFor } from "./world-uid.ts";

export const ACCEPTING_ROLE = "owner";

export const OWNER_UNVERIFIED_MESSAGE =
  "Owner permission could not be verified. Reconnect and try again. Nothing was written, and the change is still here to accept.";

export type OwnerRefusalCode =
  | "world-unidentified"
  | "no-membership"
  | "owner-unverified"
  | "world-mismatch"
  | "account-changed"
  | "not-owner";

export type OwnerAcceptanceResult =
  | { readonly ok: true; readonly worldUid: string; readonly accountId: string }
  | { readonly ok: false; readonly code: OwnerRefusalCode; readonly reason: string };

/** Proves, by the service's answer at this moment, that the signed-in account owns the world in `root`. Never throws. */
export async function checkOwnerAcceptance(
  session: LiveSessionAuthority,
  root: string,
): Promise<OwnerAcceptanceResult> {
  const worldUid = await worldUidFor(root);
  if (worldUid === null) {
    return refuse(
      "world-unidentified",
      "this world has no identity file, so Tavro cannot confirm you own it.",
    );
  }
  const heldRole = session.currentActivation()?.role;
  const now = await session.readMembershipNow();
  if (now.outcome === "signed-out" || now.outcome === "no-world") {
    return refuse(
      "no-membership",
      "only the world’s owner, signed in to its Vodeziz’ Eviz, can accept a proposal.",
    );
  }
  if (now.outcome === "unreachable") {
    return { ok: false, code: "owner-unverified", reason: OWNER_UNVERIFIED_MESSAGE };
  }
  if (now.worldUid !== worldUid) {
    return refuse(
      "world-mismatch",
      "your Vodeziz’ Eviz membership is for a different world than the one open.",
    );
  }
  if (now.outcome === "not-a-member") {
    return refuse(
      "no-membership",
      "the Vodeziz’ Eviz says this account is no longer a member of this world, so it cannot accept changes into it.",
    );
  }
  if (now.heldAccountId !== undefined && now.heldAccountId !== now.accountId) {
    return refuse(
      "account-changed",
      "a different account is signed in than the one this review was opened under.",
    );
  }
  if (now.role !== ACCEPTING_ROLE) {
    return refuse("not-owner", whyNotOwner(heldRole));
  }
  return { ok: true, worldUid, accountId: now.accountId };
}

/** `heldRole` is what this account was known to be before the service was asked. */
export function whyNotOwner(heldRole: WorldRole | undefined): string {
  return heldRole === ACCEPTING_ROLE
    ? ANOTHER_OWNER
    : "only the world’s owner can accept a proposal into the world, and the Vodeziz’ Eviz says this account is not its owner.";
}

function refuse(code: OwnerRefusalCode, why: string): OwnerAcceptanceResult {
  return { ok: false, code, reason: `${why} Nothing was written.` };
}

/** The account that this folder is a collaborator's copy for; null for any other folder. Needs no network. */
export async function collaboratorIn(
  session: LiveSessionAuthority,
  root: string,
  dataFolder: string,
): Promise<string | null> {
  const worldUid = await worldUidFor(root);
  const held = session.currentActivation();
  if (held && held.worldUid === worldUid && held.role !== "owner") return held.accountId;
  return collaboratorWithCopy(root, dataFolder);
}

/** The refusal to turn history on in a collaborator's copy; null for any other folder. */
export async function historyActivationAuthority(
  ...place: Parameters<typeof collaboratorIn>
): Promise<string | null> {
  return (await collaboratorIn(...place)) === null ? null : COLLABORATOR_MAY_NOT_ACTIVATE;
}
