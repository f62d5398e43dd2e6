import { expect, test } from "vitest";

import { messageOf } from "../../../../common/unknown-values.ts";
import { type AccountFacts, createBrowserSession } from "./browser-session.ts";

const identity = { userId: "bram", email: null, emailVerified: true };
const RENEWED = { access_token: "second", refresh_token: "r2", expires_in: 3600, user: { id: "bram" } };

/** Signed in with a token that has so long to live. A route without an answer is a web server's "not found". */
async function signedIn(secondsLeft: number, answers: Record<string, () => Response>) {
  const asked: string[] = [];
  let facts: AccountFacts | undefined;
  const session = createBrowserSession(
    { url: "https://auth.test/", publishableKey: "key" },
    (known) => (facts = known),
    async (address) => {
      // The last part of the path without its query, so an address ending in “/token?x=1” is noted
      // as “token”.
      const route = (address as string).split("?")[0]!.split("/").at(-1)!;
      asked.push(route);
      return answers[route]?.() ?? new Response("Not found", { status: 404 });
    },
  );
  // Adopting asks the establish route once, which is why the lists of requests below begin with
  // it.
  await session.adopt({
    accessToken: "first",
    refreshToken: "r1",
    expiresAt: Date.now() / 1000 + secondsLeft,
    identity,
  });
  return { session, asked, facts: () => facts };
}

test("without a session service, callers that ask together spend the refresh token once", async () => {
  const { session, asked, facts } = await signedIn(30, { token: () => Response.json(RENEWED) });
  // Both calls start before either has finished, so they must share one renewal. The third call,
  // made afterwards, has to reuse its result: “token” is listed once in all.
  expect(await Promise.all([session.accessToken(), session.accessToken()])).toEqual(["second", "second"]);
  expect(await session.accessToken()).toBe("second");
  expect(asked).toEqual(["establish", "token"]);
  expect(facts()).toEqual({ accountUid: "bram", ended: false, remembers: false });
});

test("a player whose clock is hours ahead stays signed in, and renews no token that is new", async () => {
  // By this clock the new token ran out 7200 seconds ago, while expires_in still grants it 3600.
  // The second call below must not renew again, so the lifetime has to win over the absolute time.
  const renewed = { ...RENEWED, expires_at: Date.now() / 1000 - 7200 };
  const { session, asked } = await signedIn(-7200, { token: () => Response.json(renewed) });
  expect([await session.accessToken(), await session.accessToken()]).toEqual(["second", "second"]);
  expect(asked).toEqual(["establish", "token"]);
});

// Columns are status, seconds left, expected text, account and body. While the old token lives, a
// 429 keeps it in use; once it has run out, a 503 gives an error but no sign-out. A 400 ends the
// session. The 403 with a web page for a body comes from a network in between, so it must not.
test.each([
  [429, 30, "first", "bram"],
  [503, -1, "could not be renewed", "bram"],
  [400, 30, null, null],
  [403, 30, "first", "bram", "<h1>Hotel network</h1>"],
])(
  "a renewal answered %i with %i s left gives the token %s, for %s",
  async (status, left, token, accountUid, body = "{}") => {
    const { session, facts } = await signedIn(left, { token: () => new Response(body, { status }) });
    // A rejection is turned into its message, so one assertion covers tokens and errors alike. The
    // null of a signed-out session is compared as the text “null”.
    const given = await session.accessToken().catch(messageOf);
    expect(String(given)).toContain(String(token));
    expect(facts()).toMatchObject({ accountUid, ended: accountUid === null });
  },
);

test("nobody is told that they are signed out while the cookie is still there", async () => {
  const granted = {
    session: { accessToken: "kept", expiresAt: Date.now() / 1000 + 3600, user: { id: "bram" } },
  };
  // Here establish succeeds, so the session is remembered. Signing out finds no answering route
  // and gets a 404, hence the false and the unchanged facts.
  const { session, facts } = await signedIn(3600, { establish: () => Response.json(granted) });
  expect(await session.signOut()).toBe(false);
  expect(facts()).toEqual({ accountUid: "bram", ended: false, remembers: true });
});
