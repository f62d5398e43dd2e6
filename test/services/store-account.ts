/** The store service's routes for deleting an account and exporting what it holds. */
import { accountStandIn } from "./account.ts";
import type { Account } from "./frame/accounts.ts";
import { Refusal, type ServiceRequest, type StandInServer } from "./frame/server.ts";
import type { StandIn } from "./frame/stand-ins.ts";

/**
 * Serves both the reply of the lifecycle route and the date a new deletion gets, so the two always
 * agree.
 */
const GRACE_DAYS = 30;
const DAY_MS = 86_400_000;

export interface StoreAccountService {
  readonly server: StandInServer;
  /** A deletion whose date has come can no longer be cancelled. */
  readonly deletions: Map<Account, { requestedAt: string; scheduledFor: string }>;
}

/**
 * Asks for the server named `store` and sets the same variable as `storeStandIn`, so an app finds
 * account and shop routes under one address setting.
 */
export const storeAccountStandIn: StandIn<StoreAccountService> = async (standIns) => {
  const service = await standIns.use(accountStandIn);
  const server = await standIns.server("store");
  const deletions: StoreAccountService["deletions"] = new Map();
  standIns.env["HALVEK_COMMERCE_URL"] = server.url;

  // Each route calls this first: a request without a session ends in a 401 before any deletion is
  // read or changed. The account is also the key of `deletions`, compared by identity.
  function accountOf({ bearer }: ServiceRequest): Account {
    const session = standIns.accounts.sessionOf(bearer);
    if (!session) throw new Refusal(401, { error: "unauthenticated" });
    return session.account;
  }

  server.route("GET /commerce/account/lifecycle", (request) => {
    const account = accountOf(request);
    const deletion = deletions.get(account);
    return {
      json: {
        accountStatus: account.standing,
        deletionRequestedAt: deletion?.requestedAt ?? null,
        deletionScheduledFor: deletion?.scheduledFor ?? null,
        graceDays: GRACE_DAYS,
      },
    };
  });

  server.route("POST /commerce/account/deletion/request", (request) => {
    const account = accountOf(request);
    // Comes before the other checks, so asking twice returns the first dates and does not push the
    // deletion further away.
    if (deletions.has(account)) return { json: { outcome: "already_scheduled", ...deletions.get(account) } };
    if (!account.emailConfirmed) throw new Refusal(403, { error: "email_unverified" });
    if (account.standing === "suspended") throw new Refusal(403, { error: "account_not_active" });
    if (account.role === "owner") throw new Refusal(409, { error: "platform_owner" });
    // A world with no other members is no obstacle; one shared world is enough to refuse.
    if (service.ownedWorlds(account).some((world) => world.other_members > 0)) {
      throw new Refusal(409, { error: "owns_shared_worlds" });
    }
    // Thirty days are 2,592,000,000 ms, so a request at noon UTC on 1 March is scheduled for noon
    // UTC on 31 March.
    const deletion = {
      requestedAt: new Date().toISOString(),
      scheduledFor: new Date(Date.now() + GRACE_DAYS * DAY_MS).toISOString(),
    };
    deletions.set(account, deletion);
    account.standing = "pending_deletion";
    return { json: { outcome: "scheduled", ...deletion } };
  });

  server.route("POST /commerce/account/deletion/cancel", (request) => {
    const account = accountOf(request);
    const deletion = deletions.get(account);
    // The exact moment counts as too late. Without a deletion this check passes, and the reply
    // below says `not_pending`.
    if (deletion && Date.parse(deletion.scheduledFor) <= Date.now())
      throw new Refusal(409, { error: "too_late" });
    // `delete` is true only if there was an entry, so a suspended account with nothing to cancel
    // is not made active by asking.
    if (deletions.delete(account)) account.standing = "active";
    return {
      json: { outcome: deletion ? "cancelled" : "not_pending", accountStatus: account.standing },
    };
  });

  server.route("GET /commerce/account/export", (request) => {
    const account = accountOf(request);
    const { createdAt, handle, consent } = service.detailsOf(account);
    return {
      json: {
        schemaVersion: 1,
        account: { id: account.id, email: account.email, createdAt },
        profile: { displayName: account.displayName, handle },
        newsConsent: consent,
        hostedWorlds: service.ownedWorlds(account),
      },
    };
  });

  return { server, deletions };
};
