/** Everything that sends a mail, and the two ways to use one: typing its code, or following its link. */
import { createHash, randomInt, randomUUID } from "node:crypto";

import { isMapping, isText } from "../../common/unknown-values.ts";
import { type AccountService, authRefusal, type Mail, type MailType } from "./account-state.ts";
import type { Account } from "./frame/accounts.ts";
import type { ServiceRequest } from "./frame/server.ts";

/** A mail that has not been used or replaced yet. */
interface OpenMail {
  readonly mail: Mail;
  readonly account: Account;
  /**
   * The `code_challenge` of the request that caused the mail; the "pkce" grant compares the
   * verifier with it.
   */
  readonly challenge: unknown;
  readonly redirect: string;
  /** For a change of address. */
  readonly newEmail: string | undefined;
}

const SHORTEST_PASSWORD = 8;
const HALF_CONFIRMED = "Confirmation link accepted. Please proceed to confirm link sent to the other email";

/**
 * A mail waits in `open` until it is used or replaced. Its typed code leads straight to a session,
 * while its link leads to a one-time code that waits in `exchanges` for the "pkce" grant. Both
 * ways go through `use`, so they confirm an address by the same rules.
 */
export function addMailRoutes(service: AccountService): void {
  const { server, accounts } = service;
  /** By the token of the link. */
  const open = new Map<string, OpenMail>();
  // By the one-time code that `follow` adds to the redirect.
  const exchanges = new Map<string, OpenMail>();

  function send(request: ServiceRequest, account: Account, type: MailType, newEmail?: string): void {
    // A new mail makes earlier ones of the same type for this account useless. This runs before
    // the loop below, so the two mails of one address change do not remove each other.
    for (const [token, earlier] of open) {
      if (earlier.account === account && earlier.mail.type === type) open.delete(token);
    }
    const challenge = service.admit(request).code_challenge;
    const redirect = request.query.get("redirect_to") ?? server.url;
    // A change of address writes to the old and the new address, each mail with its own token and
    // code.
    for (const to of newEmail ? [account.email, newEmail] : [account.email]) {
      const token = randomUUID();
      const query = new URLSearchParams({ token, redirect_to: redirect });
      // The code has eight digits and never starts with zero, as the range runs from 10,000,000 to
      // 99,999,999.
      const mail: Mail = {
        to,
        type,
        code: String(randomInt(10_000_000, 100_000_000)),
        link: type === "email" ? null : `${server.url}/auth/v1/verify?${query.toString()}`,
        // Does in this process what opening the link does through the GET route.
        follow: () => follow(token, redirect),
      };
      // Stored before `onMail` is called, so a listener that follows the mail at once finds it
      // open.
      open.set(token, { mail, account, challenge, redirect, newEmail });
      service.secrets.push(mail.code);
      service.mails.push(mail);
      service.onMail(mail);
    }
  }

  /** Whether the person is now signed in; a change of address waits for its other mail. */
  function use(token: string, { account, newEmail }: OpenMail): boolean {
    // Removed first, so that the search below can find only the other mail of the pair.
    open.delete(token);
    if (newEmail !== undefined) {
      // After the first of the two mails the other is still open, so the address stays as it was.
      // After the second none is left, and the new address takes effect.
      if ([...open.values()].some((other) => other.account === account && other.newEmail)) return false;
      account.email = newEmail;
    }
    account.emailConfirmed = true;
    return true;
  }

  function follow(token: string, redirect: string): string {
    const opened = open.get(token);
    // With no open mail there is no stored redirect, so the one from the link is used.
    if (!opened) return `${redirect}?error=access_denied&error_code=otp_expired`;
    if (!use(token, opened)) {
      const message = new URLSearchParams({ message: HALF_CONFIRMED }).toString();
      return `${opened.redirect}?${message}#${message}&sb=`;
    }
    const code = randomUUID();
    // No session is opened yet: whoever follows the link must still prove, with the verifier, that
    // they started the flow.
    exchanges.set(code, opened);
    service.secrets.push(code);
    return `${opened.redirect}?code=${code}`;
  }

  server.route("GET /auth/v1/verify", ({ query }) => ({
    status: 303,
    headers: { location: follow(query.get("token") ?? "", query.get("redirect_to") ?? server.url) },
  }));

  // The code is removed only after the verifier has matched, so a wrong verifier does not use it
  // up, but a second exchange finds nothing.
  service.grantTypes.set("pkce", ({ auth_code, code_verifier }) => {
    const exchange = exchanges.get(String(auth_code));
    if (!exchange) throw authRefusal(404, "flow_state_not_found");
    // The challenge must be the unpadded base64url SHA-256 of the verifier. A mail requested
    // without a challenge cannot match here.
    const proof = createHash("sha256").update(String(code_verifier)).digest("base64url");
    if (proof !== exchange.challenge) throw authRefusal(400, "bad_code_verifier");
    exchanges.delete(String(auth_code));
    return service.grant(accounts.openSession(exchange.account));
  });

  server.route("POST /auth/v1/verify", (request) => {
    const { email, token, type } = service.admit(request);
    // Address, code and type must all fit the same mail, so a recovery code does not pass as a
    // signup code. The address is lower-cased because `checkedAddress` does the same before a mail
    // is sent.
    const found = [...open].find(
      ([, { mail }]) => mail.to === String(email).toLowerCase() && mail.code === token && mail.type === type,
    );
    if (!found) throw authRefusal(403, "otp_expired", "Token has expired or is invalid");
    // `use` runs before a session is opened; the first half of an address change answers with the
    // notice alone.
    return use(...found)
      ? service.grant(accounts.openSession(found[1].account))
      : { json: { msg: HALF_CONFIRMED } };
  });

  server.route("POST /auth/v1/signup", (request) => {
    const body = service.admit(request);
    const email = checkedAddress(body.email);
    const password = checkedPassword(body.password);
    const existing = accounts.byEmail(email);
    if (existing && !service.confirmsAddresses) throw authRefusal(422, "user_already_exists");
    if (existing) {
      // A confirmed account gets a sign-in code, any other a fresh signup mail. The password sent
      // with this request is not stored.
      send(request, existing, existing.emailConfirmed ? "email" : "signup");
      // It looks like any new user, so that nobody learns that the address is taken.
      return { json: { id: randomUUID(), email } };
    }
    const account = accounts.add({ email, password, emailConfirmed: false });
    // Consent is recorded even when the body carries no `data`: it then counts as not given, with
    // no version.
    const choice = isMapping(body.data) ? body.data : {};
    const opted_in = choice.marketing_opt_in === true;
    const consented_at = opted_in ? new Date().toISOString() : null;
    service.detailsOf(account).consent = {
      opted_in,
      version: choice.marketing_consent_version,
      consented_at,
      withdrawn_at: null,
    };
    // The mail goes out even when addresses need no confirmation; only the reply differs.
    send(request, account, "signup");
    return service.confirmsAddresses
      ? { json: service.userOf(account) }
      : service.grant(accounts.openSession(account));
  });

  // Throws for a malformed address, but answers nothing for a well-formed one without an account.
  const addressee = (request: ServiceRequest) =>
    accounts.byEmail(checkedAddress(service.admit(request).email));

  server.route("POST /auth/v1/resend", (request) => {
    const account = addressee(request);
    // The reply is the same whether or not a mail was sent, so it does not tell if the address has
    // an account.
    if (account && !account.emailConfirmed) send(request, account, "signup");
    return { json: {} };
  });

  server.route("POST /auth/v1/recover", (request) => {
    const account = addressee(request);
    if (account) send(request, account, "recovery");
    return { json: {} };
  });

  server.route("POST /auth/v1/otp", (request) => {
    // Only an explicit false forbids a new account; a missing field allows it.
    const mayCreate = service.admit(request).create_user !== false;
    const email = checkedAddress(service.admit(request).email);
    // A new account gets a random password, so its owner signs in by mail until they set one.
    const account = addressee(request) ?? (mayCreate && accounts.add({ email, password: randomUUID() }));
    if (!account) throw authRefusal(422, "otp_disabled", "Signups not allowed for otp");
    send(request, account, "email");
    return { json: {} };
  });

  server.route("PUT /auth/v1/user", (request) => {
    const { account } = service.signInOf(request);
    const { email, password } = service.admit(request);
    if (password === account.password) throw authRefusal(422, "same_password");
    if (password !== undefined) account.password = checkedPassword(password);
    if (email !== undefined) {
      if (accounts.byEmail(checkedAddress(email))) throw authRefusal(422, "email_exists");
      // Only sends the two mails. The reply still shows the old address, which `use` replaces once
      // both are confirmed.
      send(request, account, "email_change", checkedAddress(email));
    }
    return { json: service.userOf(account) };
  });
}

function checkedAddress(email: unknown): string {
  if (!isText(email) || !/^[^\s@]+@[^\s@]+\.[^\s@]+$/.test(email))
    throw authRefusal(400, "validation_failed");
  // One spelling for each address, so that lookups and comparisons do not depend on capitals.
  return email.toLowerCase();
}

function checkedPassword(password: unknown): string {
  if (!isText(password) || password.length < SHORTEST_PASSWORD) throw authRefusal(422, "weak_password");
  return password;
}
