import { afterAll, beforeAll, expect, onTestFinished, test, vi } from "vitest";

import type { Mishap } from "../../../test/services/frame/faults.ts";
import { type StandInServer, startServer } from "../../../test/services/frame/server.ts";
import { LIST_TIMEOUT_MS, listHostedProposals } from "../proposals/proposal-routes.ts";
import { hostedMembershipReader } from "../session/membership-reader.ts";
import { readAuthorDirectory } from "./author-directory.ts";
import { hostedMembershipLifecycleClient } from "./lifecycle-client.ts";

let server: StandInServer;
beforeAll(async () => void (server = await startServer()));
afterAll(() => server.close());

/**
 * A status of 200 is planted as a fault too, so a successful answer with an unusable body takes
 * the same path as a refusal.
 */
const answer = (status: number, json: unknown): Mishap => ({ kind: "refuse", status, json });
const page = (status: number): Mishap => ({ kind: "refuse", status, text: "<html>" });

async function whileServing<Result>(
  mishap: Mishap,
  ask: (config: { workerBaseUrl: string; timeoutMs?: number }) => Promise<Result>,
) {
  const lift = server.fault(mishap);
  // Lifting in `finally` keeps a rejected request from leaving its fault to the next row. Only a
  // stall gets the 30 ms limit, which is also the number in the message that its row expects.
  return ask({ workerBaseUrl: server.url, ...(mishap.kind === "stall" && { timeoutMs: 30 }) }).finally(lift);
}

// Here the status decides and not the body: a 403 with an HTML page means no member, while a 401
// whose body says "not-a-member" does not.
test.each([
  [answer(200, { role: "editor" }), { outcome: "member", role: "editor" }],
  [page(403), { outcome: "not-a-member" }],
  [answer(200, { role: "Owner" }), { reason: "the server did not say what role this account holds" }],
  [page(200), { reason: "the server answered in a way Tavro could not read" }],
  [answer(401, { error: "not-a-member" }), { reason: "the server answered 401" }],
  [{ kind: "stall" } as const, { reason: "the Vodeziz' Eviz did not answer within 30ms" }],
])("only a 403 says that somebody is no member: %j", async (mishap, expected) => {
  const read = await whileServing(mishap, (config) => hostedMembershipReader(config).readRole("w", "token"));
  expect(read).toMatchObject(expected);
});

const ADA = { userId: "a", role: "owner", grantedAt: "then" };
/**
 * A complete, readable roster. Rows below spread it and spoil one part, so that part alone
 * explains the result.
 */
const ROSTER = { role: "owner", members: [ADA], closed: false };

// For the roster a known code in the body counts even under a 500, but not under a 200.
// "constructor" is a name that plain objects inherit, so a careless lookup would take it for a
// known code. In the last row an unreadable display name becomes empty and half an offer becomes
// null, and the roster still stands.
test.each([
  [answer(500, { error: "not-a-member" }), { outcome: "refused", code: "not-a-member" }],
  [answer(403, { error: "constructor" }), { outcome: "unreachable", reason: "the server answered 403" }],
  [answer(401, {}), { reason: "Tavro’s sign-in to the Vodeziz’ Eviz was not accepted." }],
  [page(401), { reason: "the server answered in a way Tavro could not read" }],
  [answer(200, { error: "not-a-member" }), { reason: "the server did not say who is in this world" }],
  [
    answer(200, { ...ROSTER, members: [ADA, { userId: "b" }] }),
    { reason: "the server listed a member Tavro could not read" },
  ],
  [
    answer(200, { ...ROSTER, closed: undefined }),
    { reason: "the server did not say whether this world is still hosted" },
  ],
  [
    answer(200, { ...ROSTER, members: [{ ...ADA, displayName: 7 }], ownershipOffer: { toUserId: "a" } }),
    { outcome: "ok", members: [{ displayName: "" }], ownershipOffer: null },
  ],
])("an outage is no refusal, and half a roster is no roster: %j", async (mishap, expected) => {
  const roster = await whileServing(mishap, (config) =>
    hostedMembershipLifecycleClient({ ...config, accessToken: async () => "token" }).listMembers("w"),
  );
  expect(roster).toMatchObject(expected);
});

test("a long listing of proposals may take as long as it keeps coming", async () => {
  // Just these two are faked, so promises and streams run on by themselves while the clock moves
  // only where the test moves it.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  const fetching = vi.spyOn(globalThis, "fetch");
  onTestFinished(() => void vi.useRealTimers().restoreAllMocks());
  const listWithPauses = (pauseMs: number) => {
    fetching.mockImplementationOnce(async (_address, request) => {
      // Three parts and the close make four pulls, and each lets the pause pass first. With a
      // pause of one less than the limit, the whole takes almost four limits and must still
      // succeed. A pause of exactly the limit must fail.
      const parts = ['{"proposals"', ":[", "]}"];
      const pull = (stream: ReadableStreamDefaultController<Uint8Array>) => {
        vi.advanceTimersByTime(pauseMs);
        const part = parts.shift();
        // A hand-made stream does not hear the request's abort signal, so the cut has to be passed
        // on here.
        if (request?.signal?.aborted) stream.error(new Error("cut"));
        else if (part === undefined) stream.close();
        else stream.enqueue(Buffer.from(part));
      };
      // With a mark of 0 nothing is pulled ahead, so each pause falls while the reader is waiting.
      return new Response(new ReadableStream({ pull }, { highWaterMark: 0 }));
    });
    const endpoint = { ok: true, url: server.url } as const;
    return listHostedProposals("w", { endpoint, accessToken: async () => "token" });
  };
  expect(await listWithPauses(LIST_TIMEOUT_MS - 1)).toMatchObject({ outcome: "listed" });
  expect(await listWithPauses(LIST_TIMEOUT_MS)).toMatchObject({ outcome: "unreachable" });
});

test("no name is shown that the service withheld, that is an account id, or that turns round the words beside it", () => {
  const named = (accountId: string, displayName: string, more = {}) => ({
    accountId,
    outcome: "named",
    displayName,
    ...more,
  });
  // The first row for "a" is dropped for its null handle, the second gives the name, and the third
  // cannot replace it. "d" loses the character that reverses text direction and keeps the rest.
  const directory = readAuthorDirectory({
    proposals: [],
    authors: [
      named("a", "Broken", { handle: null }),
      named("a", "Ada"),
      named("a", "Impostor"),
      named("b", "Bram", { outcome: "undisclosed" }),
      named("c", "0F8FAD5B-D9CB-469F-A165-70867728950E"),
      named("d", "\u202EadA"),
    ],
  });
  expect([...(directory?.values() ?? [])].map(({ displayName }) => displayName)).toEqual([
    "Ada",
    "Unnamed collaborator",
    "Unnamed collaborator",
    "adA",
  ]);
  // Without the `proposals` list the answer is not a directory at all, which differs from one that
  // names nobody.
  expect(readAuthorDirectory({ authors: [] })).toBeNull();
});
