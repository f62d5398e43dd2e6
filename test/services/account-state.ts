/** What the stand-in of the sign-in service keeps beside the shared accounts, and the checks that all its routes make. */
import { randomBytes } from "node:crypto";

import { isMapping } from "../../common/unknown-values.ts";
import type { Account, Accounts, Session } from "./frame/accounts.ts";
import { Refusal, type Reply, type ServiceRequest, type StandInServer } from "./frame/server.ts";

export const PUBLISHABLE_KEY = "sb_publishable_stand_in";

export type MailType = "signup" | "recovery" | "email_change" | "email";

export interface Mail {
  readonly to: string;
  readonly type: MailType;
  readonly code: string;
  /** A web address that sends the browser on to the application. A sign-in code comes without one. */
  readonly link: string | null;
  /** What a click on the link does: answers the `halvek://` address to which the browser is sent. */
  readonly follow: () => string;
}

export interface Factor {
  readonly id: string;
  readonly name: string;
  readonly secret: string;
  status: "unverified" | "verified";
}

export interface AccountDetails {
  readonly createdAt: string;
  handle: string | null;
  factors: Factor[];
  consent: {
    opted_in: boolean;
    version: unknown;
    consented_at: string | null;
    withdrawn_at: string | null;
  } | null;
}

export interface OwnedWorldRow {
  world_uid: string;
  label: string;
  other_members: number;
  pending_offer: boolean;
}

export interface AccountService {
  readonly server: StandInServer;
  readonly accounts: Accounts;
  /** Oldest first. */
  readonly mails: Mail[];
  /** Every token and code that was handed out, for a test that looks for leaks. */
  readonly secrets: string[];
  /** Off: a new account is signed in at once. */
  confirmsAddresses: boolean;
  /** In seconds, beside the clock of this computer. */
  clockIsBehindBy: number;
  /** The stand-in that hosts worlds puts its own answer here. */
  ownedWorlds: (account: Account) => OwnedWorldRow[];
  onMail: (mail: Mail) => void;
  /** The newest mail to that address; throws when there is none. */
  lastMail(to: string): Mail;
  detailsOf(account: Account): AccountDetails;
  /** Refuses a request without the project's key. Answers its JSON body. */
  admit(request: ServiceRequest): Record<string, unknown>;
  /** Who is calling the database. Refuses anybody who is not signed in, as the database does. */
  sessionOf(request: ServiceRequest): Session;
  /** The same for the sign-in routes, which refuse in other words. */
  signInOf(request: ServiceRequest): Session;
  userOf(account: Account): Record<string, unknown>;
  /** New tokens for the session. */
  grant(session: Session): Reply;
  readonly refreshTokens: Map<string, { session: Session; spent: boolean }>;
  /** The ways to a session that the token route knows. */
  readonly grantTypes: Map<string, (body: Record<string, unknown>) => Reply>;
}

export function authRefusal(status: number, code: string, message = code.replaceAll("_", " ")): Refusal {
  return new Refusal(status, { code: status, error_code: code, msg: message });
}

export function createAccountService(accounts: Accounts, server: StandInServer): AccountService {
  const details = new Map<Account, AccountDetails>();
  const service: AccountService = {
    server,
    accounts,
    mails: [],
    secrets: [],
    refreshTokens: new Map(),
    grantTypes: new Map(),
    confirmsAddresses: true,
    clockIsBehindBy: 0,
    ownedWorlds: () => [],
    onMail: () => {},
    lastMail(to) {
      const mail = service.mails.findLast((sent) => sent.to === to);
      if (!mail) throw new Error(`No mail was sent to ${to}.`);
      return mail;
    },
    detailsOf(account) {
      const known = details.get(account) ?? {
        createdAt: new Date().toISOString(),
        handle: null,
        factors: [],
        consent: null,
      };
      details.set(account, known);
      return known;
    },
    admit({ headers, json }) {
      if (headers["apikey"] !== PUBLISHABLE_KEY) throw new Refusal(401, { message: "Invalid API key" });
      return isMapping(json) ? json : {};
    },
    sessionOf(request) {
      service.admit(request);
      const session = accounts.sessionOf(request.bearer);
      if (session) return session;
      throw request.bearer === PUBLISHABLE_KEY
        ? new Refusal(401, { code: "42501", message: "permission denied" })
        : new Refusal(401, { code: "PGRST301", message: "JWT expired" });
    },
    signInOf(request) {
      service.admit(request);
      const session = accounts.sessionOf(request.bearer);
      if (!session) throw authRefusal(403, "bad_jwt");
      return session;
    },
    userOf(account) {
      const { createdAt, factors } = service.detailsOf(account);
      return {
        id: account.id,
        aud: "authenticated",
        email: account.email,
        created_at: createdAt,
        ...(account.emailConfirmed && { email_confirmed_at: createdAt }),
        factors: factors.map(({ id, name, status }) => ({
          id,
          friendly_name: name,
          factor_type: "totp",
          status,
        })),
      };
    },
    grant(session) {
      const access_token = accounts.issueToken(session);
      const refresh_token = randomBytes(12).toString("hex");
      service.refreshTokens.set(refresh_token, { session, spent: false });
      service.secrets.push(access_token, refresh_token);
      const user = service.userOf(session.account);
      const expires_in = accounts.tokenSeconds;
      const expires_at = Math.round(Date.now() / 1000) - service.clockIsBehindBy + expires_in;
      return { json: { access_token, refresh_token, token_type: "bearer", expires_in, expires_at, user } };
    },
  };
  return service;
}
