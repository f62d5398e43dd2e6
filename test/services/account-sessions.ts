/** Signing in with a password, renewing, asking who one is, and signing out. */
import { type AccountService, authRefusal } from "./account-state.ts";
import type { Reply } from "./frame/server.ts";

export function addSessionRoutes(service: AccountService): void {
  const { server, accounts } = service;

  service.grantTypes.set("password", ({ email, password }): Reply => {
    const account = accounts.byEmail(String(email));
    // An unknown address and a wrong password get the same refusal; that an address is unconfirmed
    // is told only after the right password.
    if (!account || account.password !== password) throw authRefusal(400, "invalid_credentials");
    if (!account.emailConfirmed && service.confirmsAddresses) throw authRefusal(400, "email_not_confirmed");
    return service.grant(accounts.openSession(account));
  });

  service.grantTypes.set("refresh_token", ({ refresh_token }): Reply => {
    const known = service.refreshTokens.get(String(refresh_token));
    if (!known || known.session.ended) throw authRefusal(400, "refresh_token_not_found");
    if (known.spent) throw authRefusal(400, "refresh_token_already_used");
    // Kept and marked instead of deleted, so that a second use is told apart from an unknown
    // token. The grant then adds a fresh token for the same session.
    known.spent = true;
    return service.grant(known.session);
  });

  server.route("POST /auth/v1/token", (request) => {
    const body = service.admit(request);
    // Looked up at each request, so grants registered after this route, such as "pkce", work too.
    const grant = service.grantTypes.get(request.query.get("grant_type") ?? "");
    if (!grant) throw authRefusal(400, "validation_failed");
    return grant(body);
  });

  server.route("GET /auth/v1/user", (request) => ({
    json: service.userOf(service.signInOf(request).account),
  }));

  server.route("POST /auth/v1/logout", (request) => {
    const own = service.signInOf(request);
    const scope = request.query.get("scope") ?? "global";
    if (scope !== "local") accounts.endSessionsOf(own.account);
    // "local" ends just this session and "global" this one as well, while "others" leaves the
    // caller signed in.
    own.ended = scope !== "others";
    return { status: 204 };
  });
}
