/** What the database keeps about the signed-in account. It shows a session its own rows only, so no id is ever sent. */
import type { AccountRecord, OwnedWorld } from "../../common/account/account.ts";
import { type AuthAnswer, authFailure } from "../../common/account/auth-errors.ts";
import { MARKETING_CONSENT_VERSION, type MarketingConsentState } from "../../common/account/news-consent.ts";
import { isFilledText, isMapping, shown } from "../../common/unknown-values.ts";
import { askServiceSignedIn, logAuthDetail, loggedFailure, succeeded } from "./client-check.ts";

/**
 * checkAccount in the snapshot compares a failure's detail with this text to tell a missing
 * account from other failures, so both must use the constant.
 */
export const NO_ACCOUNT_ROW = "no visible account row";

export function getCurrentAccount(): Promise<AuthAnswer<AccountRecord>> {
  return askServiceSignedIn("getCurrentAccount", async (client) => {
    const query = client.from("accounts").select("user_id, status, created_at, updated_at");
    // maybeSingle answers null data when there is no row, which keeps that case apart from an
    // error. With retry(false) a failing request is not repeated.
    const { data, error } = await query.maybeSingle().retry(false);
    if (error) return loggedFailure("getCurrentAccount", { message: error.message, code: error.code });
    // The session was there, yet no row is visible to it. The code is the one for a lost session;
    // the detail alone tells the two apart.
    if (!data) return authFailure("session-revoked", NO_ACCOUNT_ROW);
    return succeeded({
      userId: shown(data.user_id),
      status: shown(data.status),
      createdAt: shown(data.created_at),
      updatedAt: shown(data.updated_at),
    });
  });
}

export function getPlatformRoles(): Promise<AuthAnswer<string[]>> {
  // An answer that is not a list counts as no roles, and entries that are not filled text are
  // dropped.
  return callFunction("getPlatformRoles", "my_platform_roles", {}, (roles) =>
    Array.isArray(roles) ? roles.filter(isFilledText) : [],
  );
}

export function getOwnedWorlds(): Promise<AuthAnswer<OwnedWorld[]>> {
  // toOwnedWorld gives a list of one or none, so flatMap leaves out unusable rows without failing
  // the others.
  return callFunction("getOwnedWorlds", "my_owned_worlds", {}, (rows) =>
    (Array.isArray(rows) ? rows : []).flatMap(toOwnedWorld),
  );
}

export function getMarketingConsent(): Promise<AuthAnswer<MarketingConsentState>> {
  return callFunction("getMarketingConsent", "my_marketing_consent", {}, toConsentState);
}

export function setMarketingConsent(optIn: boolean): Promise<AuthAnswer<MarketingConsentState>> {
  // The version goes along with the choice, so the service is told which wording the person
  // answered.
  const choice = { p_opt_in: optIn, p_version: MARKETING_CONSENT_VERSION };
  return callFunction("setMarketingConsent", "set_my_marketing_consent", choice, toConsentState);
}

/** A database function answers one row, or a list with one. */
export function firstRow(answer: unknown): Record<string, unknown> | null {
  // An empty list gives undefined here and so null below, the same as no answer.
  const row: unknown = Array.isArray(answer) ? answer[0] : answer;
  return isMapping(row) ? row : null;
}

export function filledOrNull(value: unknown): string | null {
  return isFilledText(value) ? value : null;
}

/**
 * `read` runs only when there was no error, and has to cope with any shape of data. The service's
 * message goes to the log; the caller gets "server-error" whatever the cause.
 */
function callFunction<Value>(
  operation: string,
  name: string,
  parameters: object,
  read: (answer: unknown) => Value,
): Promise<AuthAnswer<Value>> {
  return askServiceSignedIn<Value>(operation, async (client) => {
    const { data, error } = await client.rpc(name, parameters);
    if (!error) return { ok: true, value: read(data) };
    logAuthDetail(operation, error.message);
    return authFailure("server-error");
  });
}

function toOwnedWorld(row: unknown): OwnedWorld[] {
  // Without a text id the world could not be referred to, so the row is dropped.
  if (!isMapping(row) || typeof row.world_uid !== "string") return [];
  // Odd values fall back instead of failing: a missing label becomes "Untitled world", a count of
  // "3" becomes 3, and an undefined count gives NaN and so 0.
  return [
    {
      worldUid: row.world_uid,
      label: filledOrNull(row.label) ?? "Untitled world",
      otherMembers: Number(row.other_members) || 0,
      pendingOffer: row.pending_offer === true,
    },
  ];
}

/**
 * Without a row the result is not opted in, with three nulls. Only a literal true counts as
 * consent; "true" as text or 1 does not.
 */
function toConsentState(answer: unknown): MarketingConsentState {
  const row = firstRow(answer);
  return {
    optedIn: row?.opted_in === true,
    version: filledOrNull(row?.version),
    consentedAt: filledOrNull(row?.consented_at),
    withdrawnAt: filledOrNull(row?.withdrawn_at),
  };
}
