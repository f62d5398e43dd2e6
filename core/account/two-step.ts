/** Raises the session to the second level with an authenticator app. The owner's services ask for that. */
import type { MfaAnswer, MfaFailureCode, MfaState, TotpEnrolment } from "../../common/account/account.ts";
import { normaliseTotpCode } from "../../common/account/typed-codes.ts";
import { isFilledText } from "../../common/unknown-values.ts";
import { loggedFailure, succeeded } from "./client-check.ts";
import { type AuthClient, createAuthClient, readSession } from "./sign-in-client.ts";

type Factors = AuthClient["auth"]["mfa"];

const LONGEST_FACTOR_ID = 200;

export function mfaStatus(): Promise<MfaAnswer<MfaState>> {
  return withFactors("status", async (factors) => {
    const levels = await factors.getAuthenticatorAssuranceLevel();
    if (levels.error) throw levels.error;
    return succeeded({
      currentLevel: knownLevel(levels.data.currentLevel),
      nextLevel: knownLevel(levels.data.nextLevel),
      hasVerifiedFactor: (await firstVerifiedFactor(factors)) !== undefined,
    });
  });
}

/** The secret crosses to the page once, in this answer, and is kept nowhere. */
export function mfaEnrolTotp(now = new Date()): Promise<MfaAnswer<TotpEnrolment>> {
  return withFactors("enrol", async (factors) => {
    // A set-up that was abandoned would make the service refuse the new one.
    for (const factor of (await factors.listFactors()).data?.all ?? []) {
      if (factor.factor_type === "totp" && factor.status === "unverified") {
        await factors.unenroll({ factorId: factor.id });
      }
    }
    const friendlyName = `Tavro authenticator ${now.toISOString().slice(0, 10)}`;
    const { data, error } = await factors.enroll({ factorType: "totp", issuer: "Tavro", friendlyName });
    if (error) throw error;
    if (data.type !== "totp") return failed("failed");
    return succeeded({
      factorId: data.id,
      qrCodeDataUrl: qrCodeToDataUrl(data.totp.qr_code),
      secret: data.totp.secret,
    });
  });
}

/** The factor is named when a set-up is being finished; otherwise the account's first verified one is meant. */
export async function mfaVerifyCode(typed: unknown, named?: unknown): Promise<MfaAnswer<{ level: "aal2" }>> {
  const code = normaliseTotpCode(typed);
  if (code === null) return failed("invalid-code");
  return withFactors("verify", async (factors) => {
    const isNamed = isFilledText(named) && named.length <= LONGEST_FACTOR_ID;
    // The library puts it into the path of a request as it stands.
    const factorId = isNamed
      ? encodeURIComponent(named).replaceAll(".", "%252E")
      : await firstVerifiedFactor(factors);
    if (factorId === undefined) return failed("no-factor");
    const challenge = await factors.challenge({ factorId });
    if (challenge.error) throw challenge.error;
    const { error } = await factors.verify({ factorId, challengeId: challenge.data.id, code });
    if (!error) return succeeded({ level: "aal2" });
    if (error.status === 400 || error.status === 422 || /invalid|expired|code/i.test(error.message)) {
      return failed("wrong-code");
    }
    throw error;
  });
}

function qrCodeToDataUrl(qrCode: string): string {
  return qrCode.startsWith("data:") ? qrCode : `data:image/svg+xml;utf-8,${encodeURIComponent(qrCode)}`;
}

async function withFactors<Value>(
  operation: string,
  work: (factors: Factors) => Promise<MfaAnswer<Value>>,
): Promise<MfaAnswer<Value>> {
  try {
    const made = await createAuthClient();
    if (!made.ok) return failed(made.reason);
    return (await readSession(made.client)) ? await work(made.client.auth.mfa) : failed("not-signed-in");
  } catch (error) {
    loggedFailure(`mfa ${operation}`, error);
    return failed("failed");
  }
}

async function firstVerifiedFactor(factors: Factors): Promise<string | undefined> {
  const { data, error } = await factors.listFactors();
  if (error) throw error;
  return data.totp[0]?.id;
}

function knownLevel(level: string | null): MfaState["currentLevel"] {
  return level === "aal1" || level === "aal2" ? level : null;
}

function failed(code: MfaFailureCode): MfaAnswer<never> {
  return { ok: false, code };
}
