/**
 * The stand-in of the sign-in and database service, spoken to by the real client library. It keeps users, sends its
 * mails to a list, checks PKCE and authenticator codes, rotates refresh tokens and shows each account only its own rows.
 * Further tables add their routes to `server` and ask `sessionOf` who is calling.
 */
import { addAuthenticatorRoutes } from "./account-authenticator.ts";
import { addDatabaseRoutes } from "./account-database.ts";
import { addMailRoutes } from "./account-mails.ts";
import { addSessionRoutes } from "./account-sessions.ts";
import { type AccountService, createAccountService, PUBLISHABLE_KEY } from "./account-state.ts";
import { addSyncRoutes } from "./account-sync.ts";
import type { StandIn } from "./frame/stand-ins.ts";

export const accountStandIn: StandIn<AccountService> = async (standIns) => {
  const service = createAccountService(standIns.accounts, await standIns.server("account", { secure: true }));
  addSessionRoutes(service);
  addMailRoutes(service);
  addAuthenticatorRoutes(service);
  addDatabaseRoutes(service);
  addSyncRoutes(service);
  Object.assign(standIns.env, {
    HALVEK_SUPABASE_URL: service.server.url,
    HALVEK_SUPABASE_PUBLISHABLE_KEY: PUBLISHABLE_KEY,
    HALVEK_AUTH_REDIRECT_BASE: "halvek://auth",
  });
  return service;
};
