/** Who exists and whose a token is. Every stand-in asks here, so a sign-out or a suspension holds for all of them. */
import { randomBytes, randomUUID } from "node:crypto";

export interface Account {
  id: string;
  email: string;
  password: string;
  /** `owner` is the owner of the platform, not of a world. */
  role: "owner" | "person";
  displayName: string;
  emailConfirmed: boolean;
  standing: "active" | "suspended" | "pending_deletion";
}

/** One sign-in on one computer. It outlives its access tokens. */
export interface Session {
  id: string;
  account: Account;
  /** `aal2` after the second step. */
  level: "aal1" | "aal2";
  ended: boolean;
}

export interface Accounts {
  readonly all: Account[];
  /** Of the tokens that are issued from now on. */
  tokenSeconds: number;
  add(account: Pick<Account, "email" | "password"> & Partial<Account>): Account;
  byEmail(email: string): Account | undefined;
  openSession(account: Account, level?: Session["level"]): Session;
  /** In the shape of a JSON web token, because clients read the claims; only this list knows whether one is real. */
  issueToken(session: Session, claims?: Record<string, unknown>): string;
  /** Undefined for no token, an unknown or expired one, or one whose session has ended. */
  sessionOf(token: string | undefined): Session | undefined;
  endSessionsOf(account: Account): void;
}

const PASSWORD = "tide-lantern-42";

/** They exist from the start. */
export const PEOPLE = {
  owner: { email: "owner@tavro.test", password: PASSWORD, displayName: "Odile Maker", role: "owner" },
  ada: { email: "ada@tavro.test", password: PASSWORD, displayName: "Ada Fenwick", role: "person" },
  bram: { email: "bram@tavro.test", password: PASSWORD, displayName: "Bram Oster", role: "person" },
  cleo: { email: "cleo@tavro.test", password: PASSWORD, displayName: "Cléo Marsh", role: "person" },
} as const;

export function createAccounts(): Accounts {
  const sessions: Session[] = [];
  const tokens = new Map<string, { session: Session; expiresAt: number }>();
  const accounts: Accounts = {
    all: [],
    tokenSeconds: 3600,
    add(given) {
      const account: Account = {
        id: randomUUID(),
        role: "person",
        displayName: "",
        emailConfirmed: true,
        standing: "active",
        ...given,
      };
      accounts.all.push(account);
      return account;
    },
    byEmail: (email) => accounts.all.find((account) => account.email.toLowerCase() === email.toLowerCase()),
    openSession(account, level = "aal1") {
      const session = { id: randomUUID(), account, level, ended: false };
      sessions.push(session);
      return session;
    },
    issueToken(session, claims) {
      const { id, account, level } = session;
      const iat = Math.floor(Date.now() / 1000);
      const exp = iat + accounts.tokenSeconds;
      const said = {
        sub: account.id,
        email: account.email,
        role: "authenticated",
        aal: level,
        session_id: id,
        iat,
        exp,
        ...claims,
      };
      const parts = [{ alg: "HS256", typ: "JWT" }, said].map((part) => Buffer.from(JSON.stringify(part)));
      const token = [...parts, randomBytes(32)].map((part) => part.toString("base64url")).join(".");
      tokens.set(token, { session, expiresAt: exp * 1000 });
      return token;
    },
    sessionOf(token = "") {
      const known = tokens.get(token);
      return known && !known.session.ended && known.expiresAt > Date.now() ? known.session : undefined;
    },
    endSessionsOf(account) {
      for (const session of sessions) if (session.account === account) session.ended = true;
    },
  };
  for (const person of Object.values(PEOPLE)) accounts.add(person);
  return accounts;
}
