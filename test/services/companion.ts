/** The web server of the companion: its static files, built for these stand-ins, and the session service beside them. */
import { randomUUID } from "node:crypto";
import { readdir, readFile } from "node:fs/promises";
import { extname, join } from "node:path";

import { isMapping } from "../../common/unknown-values.ts";
import { buildCompanion } from "../../tools/build-companion.mjs";
import { SESSION_ROUTES } from "../../ui/campaign/companion/account/session-service.ts";
import type { AccountService } from "./account-state.ts";
import { accountStandIn } from "./account.ts";
import { campaignStandIn } from "./campaign.ts";
import type { Session } from "./frame/accounts.ts";
import { Refusal, type Reply, type ServiceRequest, type StandInServer } from "./frame/server.ts";
import type { StandIn } from "./frame/stand-ins.ts";

const TYPES: Record<string, string> = {
  ".html": "text/html; charset=utf-8",
  ".js": "text/javascript",
  ".css": "text/css",
};

export const companionStandIn: StandIn<StandInServer> = async (standIns) => {
  const account = await standIns.use(accountStandIn);
  await standIns.use(campaignStandIn);
  const server = await standIns.server("companion");
  // Must precede the build, which is handed this environment.
  standIns.env["HALVEK_COMPANION_URL"] = server.url;

  const folder = join(standIns.folder, "companion");
  await buildCompanion(folder, standIns.env);
  for (const name of await readdir(folder, { recursive: true })) {
    // The recursive listing names folders too. Skipping names without an extension keeps those
    // from becoming routes that fail when read.
    if (extname(name) === "") continue;
    const headers = { "content-type": TYPES[extname(name)] ?? "application/octet-stream" };
    // The index page answers at the root, and Windows separators become URL ones: "assets\app.js"
    // is served at "/assets/app.js".
    const path = name === "index.html" ? "" : name.replaceAll("\\", "/");
    // The file is read on each request, not held in memory.
    server.route(`GET /${path}`, async () => ({ headers, body: await readFile(join(folder, name)) }));
  }
  addSessionService(server, account);
  letBrowsersIn(account.server);
  return server;
};

function letBrowsersIn(server: StandInServer): void {
  // Runs ahead of the listeners already there, so the headers are set before a route can send its
  // reply. Refusals carry them too, which lets a page on another origin read the error.
  server.http.prependListener("request", ({ headers }, response) => {
    response.setHeader("access-control-allow-origin", "*");
    response.setHeader("access-control-allow-headers", headers["access-control-request-headers"] ?? "");
  });
  server.route("OPTIONS /auth/v1/:action", () => ({ status: 204 }));
}

function addSessionService(server: StandInServer, { accounts, refreshTokens }: AccountService): void {
  const byCookie = new Map<string, Session>();

  // Throws before looking at the cookie when the header is missing. Without a cookie it returns an
  // empty text, which matches no entry because the keys are random UUIDs. The start of the pattern
  // rejects a longer cookie name that merely ends the same way.
  function cookieOf({ headers }: ServiceRequest): string {
    // Another site's form cannot send this header, so it cannot borrow the cookie.
    if (headers["x-halvek-session"] !== "1") throw new Refusal(403, { error: "forbidden" });
    return /(?:^|; )halvek_session=([\w-]+)/.exec(headers.cookie ?? "")?.[1] ?? "";
  }

  // A Max-Age of 0 makes the browser drop the cookie, which is how signing out clears it.
  const setCookie = (value: string, seconds: number) => ({
    "set-cookie": `halvek_session=${value}; HttpOnly; SameSite=Strict; Max-Age=${seconds}`,
  });

  function granted(session: Session): Reply {
    const { id, email, emailConfirmed: emailVerified } = session.account;
    // Counted in seconds, not milliseconds, hence the division.
    const expiresAt = Date.now() / 1000 + accounts.tokenSeconds;
    return {
      json: {
        session: { accessToken: accounts.issueToken(session), expiresAt, user: { id, email, emailVerified } },
      },
    };
  }

  server.route(`POST /${SESSION_ROUTES.establish}`, (request) => {
    // The old cookie is forgotten before the token is checked, so a failed attempt also leaves the
    // browser without its earlier session here.
    byCookie.delete(cookieOf(request));
    const known = refreshTokens.get(isMapping(request.json) ? String(request.json["refreshToken"]) : "");
    if (!known || known.spent || known.session.ended) throw new Refusal(401, { error: "session-ended" });
    // Makes the refresh token single-use: presenting it again gives 401, and the cookie is the way
    // to continue.
    known.spent = true;
    const cookie = randomUUID();
    byCookie.set(cookie, known.session);
    return { ...granted(known.session), headers: setCookie(cookie, 30 * 24 * 3600) };
  });
  server.route(`POST /${SESSION_ROUTES.refresh}`, (request) => {
    const session = byCookie.get(cookieOf(request));
    // An ended session answers ended: true, while an unknown cookie leaves the field undefined and
    // so out of the JSON. Neither case is an error status.
    return session && !session.ended ? granted(session) : { json: { session: null, ended: session?.ended } };
  });
  server.route(`POST /${SESSION_ROUTES.signOut}`, (request) => {
    const session = byCookie.get(cookieOf(request));
    byCookie.delete(cookieOf(request));
    // Marks the shared session object, so other cookies that lead to the same session stop working
    // as well.
    if (session) session.ended = true;
    return { json: { signedOut: true, revoked: session !== undefined }, headers: setCookie("", 0) };
  });
}
