/** The standing and the platform roles of the signed-in account. It decides what is drawn, and grants nothing. */
import { ACCOUNT_STATUSES, type AccountSnapshot, SIGNED_OUT_SNAPSHOT } from "../../common/account/account.ts";
import { isOneOf } from "../../common/unknown-values.ts";
import { getCurrentAccount, getPlatformRoles, NO_ACCOUNT_ROW } from "./account-records.ts";
import { readLocalAccountId } from "./sessions.ts";

let running: { readonly userId: string; readonly answer: Promise<AccountSnapshot> } | null = null;

/** Whoever asks while a check of the same account runs shares its answer. What cannot be told reads as signed out. */
export async function resolveAccountSnapshot(): Promise<AccountSnapshot> {
  const userId = await readLocalAccountId();
  if (userId === null) return SIGNED_OUT_SNAPSHOT;
  if (running?.userId === userId) return running.answer;
  const answer = checkAccount(userId).finally(() => {
    if (running?.answer === answer) running = null;
  });
  running = { userId, answer };
  return answer;
}

async function checkAccount(userId: string): Promise<AccountSnapshot> {
  const [account, roles] = await Promise.all([getCurrentAccount(), getPlatformRoles()]);
  // Somebody else may have signed in while we asked.
  if (!roles.ok || (await readLocalAccountId()) !== userId) return SIGNED_OUT_SNAPSHOT;
  if (!account.ok) {
    return account.detail === NO_ACCOUNT_ROW
      ? { userId, accountStatus: "missing", platformRoles: [] }
      : SIGNED_OUT_SNAPSHOT;
  }
  const { status } = account.value;
  return {
    userId,
    accountStatus: isOneOf(ACCOUNT_STATUSES, status) ? status : "missing",
    platformRoles: roles.value,
  };
}
