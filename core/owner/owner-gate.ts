/**
 * Whether the account that is signed in is the platform's owner, with two-step sign-in. Only the owner service's yes
 * opens the gate; it is remembered for a minute, and for that very token.
 */
import type { OwnerOperationResult } from "../../common/owner/answers.ts";
import type { OwnerErrorCode } from "../../common/owner/failures.ts";
import type { OwnerGateDecision, OwnerGateRefusal } from "../../common/owner/vocabulary.ts";
import { testSwitch } from "../base/development-switches.ts";
import { sha256OfBytes } from "../disk/file-content-hash.ts";
import { performOwnerOperation } from "./owner-service.ts";

const OWNER_GATE_TTL_MS = 60_000;

/** The failures that say something about the account. Every other is `unavailable`. */
const REFUSALS: Partial<Record<OwnerErrorCode, OwnerGateRefusal>> = {
  unauthenticated: "signed-out",
  forbidden: "not-owner",
  "two-step-required": "two-step-required",
};

export interface OwnerGate {
  ownerGateDecision: () => Promise<OwnerGateDecision>;
  clearOwnerGate: () => void;
  /** An operation that the service refused to this account ends the remembered yes at once. */
  noteOwnerResult: (result: OwnerOperationResult) => void;
}

export function createOwnerGate(
  readToken: () => Promise<string | null>,
  now = () => performance.now(),
): OwnerGate {
  let yes: { digest: string; until: number } | undefined;
  const clearOwnerGate = () => void (yes = undefined);

  async function ownerGateDecision(): Promise<OwnerGateDecision> {
    const stub = testSwitch("HALVEK_OWNER_GATE_STUB");
    if (stub === "owner") return { ok: true };
    if (stub === "refuse") return { ok: false, reason: "not-owner" };

    const accessToken = await readToken().catch(() => undefined);
    if (!accessToken) {
      clearOwnerGate();
      return { ok: false, reason: accessToken === null ? "signed-out" : "unavailable" };
    }
    const asked = now();
    const digest = sha256OfBytes(Buffer.from(accessToken));
    if (yes?.digest === digest && asked < yes.until) return { ok: true };

    clearOwnerGate();
    const check = await performOwnerOperation({ op: "owner-check" }, { accessToken });
    if (!check.ok) return { ok: false, reason: REFUSALS[check.code] ?? "unavailable" };
    yes = { digest, until: asked + OWNER_GATE_TTL_MS };
    return { ok: true };
  }

  return {
    ownerGateDecision,
    clearOwnerGate,
    noteOwnerResult(result) {
      if (!result.ok && result.code in REFUSALS) clearOwnerGate();
    },
  };
}
