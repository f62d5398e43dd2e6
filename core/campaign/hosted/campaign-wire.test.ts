import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";

import {
  CAMPAIGN_HTTP_PATHS,
  MAX_SINGLE_REQUEST_MEDIA_BYTES,
} from "../../../common/campaign/hosted/table-routes.ts";
import { campaignStandIn } from "../../../test/services/campaign.ts";
import { PEOPLE } from "../../../test/services/frame/accounts.ts";
import type { Fault } from "../../../test/services/frame/faults.ts";
import { startStandIns } from "../../../test/services/frame/stand-ins.ts";
import { campaignHttpWire } from "./campaign-wire.ts";
import { campaignHttpTrail, previousTrailFile } from "./exchange-trail.ts";
import { scrubbed } from "./failure-summary.ts";

async function openTable() {
  const standIns = await startStandIns();
  onTestFinished(() => standIns[Symbol.asyncDispose]());
  const service = await standIns.use(campaignStandIn);
  const gm = service.deviceOf(PEOPLE.ada);
  await gm.openSession();
  const { uid } = service.table();
  await gm.startSession(uid);
  // A null playerUid seats a co-dm. With "b" the device becomes a player whose audience key is
  // "player:b", the key that shares and media are addressed to.
  const seat = async (person: { email: string }, playerUid: string | null) => {
    const device = service.deviceOf(person);
    await gm.admitParticipant(uid, {
      accountUid: device.accountUid,
      role: playerUid ? "player" : "co-dm",
      playerUid,
    });
    return device;
  };
  const calls = (path: string) => service.server.received.filter((request) => request.path === path);
  return { standIns, service, server: service.server, gm, uid, seat, calls };
}

const ok = (value: unknown) => ({ outcome: "ok", value });
const refused = (code: string) => ({ outcome: "refused", code });
const UNREADABLE = {
  outcome: "unreachable",
  reason: "The session service answered with something Tavro could not read.",
};
const SILENT = { outcome: "unreachable", reason: "The session service is not answering." };
const answering = (status: number, json?: unknown): Fault => ({ kind: "refuse", status, json });

test("tells a ruling from an outage, and repeats nothing that was answered", async () => {
  const { server, gm, uid, calls } = await openTable();
  // Status alone does not decide. A bare 501 is a refusal with the code "unknown", while a 503
  // counts as silence although it carries an error code. The code "constructor" is a name plain
  // objects inherit, so a careless lookup in a table of reasons would find something for it.
  const cases: [Fault, object][] = [
    [
      answering(409, { error: "stale-generation" }),
      { reason: "Something newer has already been shown to the table." },
    ],
    // A proxy's page, and what only says "not now", end nobody's evening.
    [answering(404, ["error"]), SILENT],
    [answering(429, { error: "rate_limited" }), SILENT],
    [
      answering(400, { error: "constructor" }),
      { reason: "The service refused, and did not say why in a way Tavro knows." },
    ],
    [answering(501), refused("unknown")],
    [
      answering(500, { error: "session_lifetime_not_configured" }),
      refused("session_lifetime_not_configured"),
    ],
    [answering(503, { error: "authority_check_failed" }), SILENT],
    [{ kind: "refuse", status: 307, headers: { location: `${server.url}/elsewhere` } }, SILENT],
    [{ kind: "refuse", status: 200, text: "<html>" }, UNREADABLE],
    [answering(200, { tiles: ["a", ""] }), UNREADABLE],
    [{ kind: "drop-after", bytes: 3 }, UNREADABLE],
  ];
  for (const [fault, expected] of cases) {
    server.fault({ ...fault, times: 1 });
    expect(await gm.listTiles(uid), JSON.stringify(fault)).toMatchObject(expected);
  }
  // One request per case, even for the answer cut off after three bytes: once an answer has begun,
  // the read is not repeated.
  expect(calls(CAMPAIGN_HTTP_PATHS.tiles)).toHaveLength(cases.length);
  // The redirect is not followed, so the request and its token go nowhere else.
  expect(calls("/elsewhere")).toEqual([]);
});

test("sends a lost read once more on a new connection, and a lost write never", async () => {
  const { server, gm, uid, calls } = await openTable();
  server.fault({ kind: "drop", times: 1 });
  expect(await gm.listTiles(uid)).toEqual(ok([]));
  // The repeat asks for a closing connection, so it does not depend on a kept-alive one that may
  // be dead.
  expect(calls(CAMPAIGN_HTTP_PATHS.tiles).map(({ headers }) => headers.connection)).toEqual([
    "keep-alive",
    "close",
  ]);

  // Without a times limit this fault stays in force, so the repeated read loses its answer as
  // well.
  server.fault({ kind: "lose-answer" });
  expect(await gm.snapshot(uid)).toEqual({
    outcome: "unreachable",
    reason: "Tavro could not reach the session service.",
  });
  expect(await gm.openSession()).toMatchObject({ outcome: "unreachable" });
  // The two snapshots are one read and its repeat. The two opens are the one from the setup and
  // the one just lost, so the write went out once.
  expect([calls(CAMPAIGN_HTTP_PATHS.snapshot).length, calls(CAMPAIGN_HTTP_PATHS.open).length]).toEqual([
    2, 2,
  ]);
});

test("gives up a line that went dead after half a minute, or after five if a file is on its way", async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  // This fetch settles only when its signal aborts, so whatever lands in the list below was ended
  // by the client's own time limit.
  const wire = campaignHttpWire({
    baseUrl: "http://localhost",
    accessToken: async () => "token",
    fetch: (_address, { signal }) =>
      new Promise((_, failed) => signal?.addEventListener("abort", () => failed(new Error("aborted")))),
  });
  const over: string[] = [];
  // A single byte long, yet it gets the long limit: for a film the kind of call counts, not the
  // size.
  const film = { sessionMediaUid: "film", audienceKey: "party", mediaKind: "video", body: [1] };
  void wire.uploadMedia("s", film).then(() => over.push("film"));
  void wire.setMovement("s", true).then(({ outcome }) => over.push(outcome));
  // What the players see waits for these. One of this size may take a while on a thin line.
  for (const letters of [1, 400_000])
    void wire
      .uploadShare("s", { generation: 1, audienceKey: "party", bytes: "x".repeat(letters) })
      .then(() => over.push(`a share of ${letters}`));
  // At 31 seconds the movement call and the tiny share have ended. The large share and the film
  // are still waiting.
  await vi.advanceTimersByTimeAsync(31_000);
  expect(over).toEqual(["unreachable", "a share of 1"]);
  // Now at 131 seconds. The large share has run out somewhere in between, so its limit grows with
  // its size.
  await vi.advanceTimersByTimeAsync(100_000);
  expect(over.at(-1)).toBe("a share of 400000");
  // 31, 100 and 169 seconds make 300, the five minutes a film is given.
  await vi.advanceTimersByTimeAsync(169_000);
  expect(over.at(-1)).toBe("film");
});

test("reads the sign-in at every attempt, and keeps a trail that names nobody", async () => {
  const { standIns, server, gm, uid } = await openTable();
  const file = join(standIns.folder, "trail");
  // One entry is used up per attempt. The first call sends a token, is dropped, and finds null on
  // its repeat, so it ends unauthenticated. The second call takes the last token and succeeds.
  const tokens = [gm.token, null, gm.token];
  // The path in the base address is not kept: the trail shows requests going to
  // /campaign/session/tiles.
  const wire = campaignHttpWire({
    baseUrl: `${server.url}/a/path`,
    accessToken: async () => tokens.shift() ?? null,
    observe: campaignHttpTrail(file, 2),
  });
  server.fault({ kind: "drop", times: 1 });
  expect(await wire.listTiles(uid)).toMatchObject(refused("unauthenticated"));
  expect(await wire.listTiles(uid)).toEqual(ok([]));

  // The older file comes first to keep the order of time. It holds a runtime line and two
  // attempts; the third attempt opened a new file, which starts with a runtime line of its own.
  const text = (await readFile(previousTrailFile(file), "utf8")) + (await readFile(file, "utf8"));
  expect(
    text
      .trim()
      .split("\n")
      .map((line) => JSON.parse(line) as unknown),
  ).toMatchObject([
    { runtime: {} },
    {
      path: "/campaign/session/tiles",
      result: "thrown",
      attempt: 1,
      retrying: true,
      status: null,
      error: { name: "TypeError" },
    },
    { result: "no-token", attempt: 2 },
    { runtime: {} },
    { result: "ok", status: 200 },
  ]);
  // The port goes with the address and the path with the URL. A token is caught after the word
  // Bearer and also when it stands alone.
  expect(
    scrubbed(`GET ${server.url}/x with Bearer abc for ada@tavro.test at 10.0.0.1:443, ${uid} ${gm.token}`),
  ).toBe("GET <url> with Bearer <redacted> for <email> at <ip>, <uid> <jwt>");
});

test("streams a large film in order, gives up a broken upload, and fetches ranges at the service's offsets", async () => {
  const { service, server, gm, uid, calls } = await openTable();
  // The view starts two bytes into its buffer and is one byte longer than a single request may
  // carry. That forces an upload in chunks, and sending the underlying buffer instead of the view
  // would give a wrong length.
  const body = new Uint8Array(MAX_SINGLE_REQUEST_MEDIA_BYTES + 3).subarray(2);
  // All other bytes are zero, so these three show later that the end of the film arrived in its
  // place.
  body.set([7, 8, 9], body.length - 3);
  const film = { sessionMediaUid: "film", audienceKey: "party", mediaKind: "video", body };

  server.fault({ ...answering(410, { error: "upload_expired" }), on: "media-upload-chunk", times: 1 });
  expect(await gm.uploadMedia(uid, film)).toMatchObject(refused("upload_expired"));
  // Giving up is told to the service: the finish call carries abort, and no media remains in the
  // table.
  expect(calls(CAMPAIGN_HTTP_PATHS.mediaUploadFinish).map(({ json }) => json)).toMatchObject([
    { abort: true },
  ]);
  expect(service.table().media.size).toBe(0);

  expect(await gm.uploadMedia(uid, film)).toEqual(ok({ byteLength: body.length }));
  // The end is inclusive and lies past the film. The service answers up to body.length - 1, and
  // the result must report that offset, not the requested one.
  const tail = { start: body.length - 3, end: body.length + 50 };
  expect(await gm.fetchMedia(uid, "film", tail)).toEqual(
    ok({
      sessionMediaUid: "film",
      start: tail.start,
      end: body.length - 1,
      totalBytes: body.length,
      body: Uint8Array.of(7, 8, 9),
    }),
  );
  // The header promises bytes 0 to 3, which is four, but the body has three. Such a short answer
  // must not pass for the whole range.
  server.fault({
    kind: "refuse",
    status: 206,
    text: "abc",
    headers: { "content-range": "bytes 0-3/10" },
    times: 1,
  });
  expect(await gm.fetchMedia(uid, "film", tail)).toMatchObject({
    reason: "The session service stopped mid-answer.",
  });
  // The cast gets a string past the type check; at run time it counts as no media at all.
  expect(await gm.uploadMedia(uid, { ...film, body: "text" as never })).toMatchObject(refused("media_empty"));
});

test("a chair is served its own share, media and pieces, and nothing once it is empty", async () => {
  const { server, service, gm, uid, seat } = await openTable();
  const [bram, cleo] = [await seat(PEOPLE.bram, "b"), await seat(PEOPLE.cleo, "c")];
  await gm.uploadMedia(uid, {
    sessionMediaUid: "tile",
    audienceKey: "player:b",
    mediaKind: "tile",
    body: [1],
  });
  await gm.syncTiles(uid, "player:b", ["tile"]);
  await gm.uploadShare(uid, {
    generation: 1,
    audienceKey: "player:b",
    bytes: "for Bram",
    tileUids: ["tile"],
  });
  // Uploading a share does not show it. Players see no generation until the game master advances
  // to it.
  expect(await bram.currentGeneration(uid)).toEqual(ok({ generation: null }));
  expect(await bram.advanceGeneration(uid, 1)).toMatchObject(refused("not-authorised"));
  await gm.advanceGeneration(uid, 1);

  expect(await bram.currentGeneration(uid)).toEqual(
    ok({ generation: 1, audienceKey: "player:b", bytes: "for Bram" }),
  );
  // The other player learns that generation 1 is out, but bytes is null because the share was
  // addressed to someone else.
  expect(await cleo.currentGeneration(uid)).toEqual(
    ok({ generation: 1, audienceKey: "player:c", bytes: null }),
  );
  expect([await bram.listTiles(uid), await cleo.listTiles(uid)]).toEqual([ok(["tile"]), ok([])]);
  expect(await cleo.fetchMedia(uid, "tile")).toMatchObject(refused("not-authorised"));
  expect(await cleo.participantState(uid)).toEqual(
    ok({ participantUid: "c", audienceKey: "player:c", state: "playing", rosterEpoch: 3 }),
  );

  // One piece, shown to each player under a separate token uid.
  const projections = [
    { tokenUid: "mine", audienceKey: "player:b" },
    { tokenUid: "his", audienceKey: "player:c" },
  ];
  const piece = {
    logicalUid: "piece",
    ownerAudienceKey: "player:b",
    col: 0,
    row: 0,
    projections,
    name: "not for the wire",
  };
  await gm.declareRuntimeBoard(uid, { generation: 1, cols: 4, rows: 4, tokens: [piece] });
  const move = { tokenProjectionUid: "mine", toCol: 2, toRow: 1 };
  expect(await bram.moveToken(uid, move)).toMatchObject(refused("movement-disabled"));
  await gm.setMovement(uid, true);
  // Movement is on and "his" is this player's own view of the piece, but the piece belongs to
  // "player:b", so the move is refused.
  expect(await cleo.moveToken(uid, { ...move, tokenProjectionUid: "his" })).toMatchObject(
    refused("not-authorised"),
  );
  await bram.moveToken(uid, move);
  // The owner moved "mine", and the other view follows, because both projections share one
  // position.
  expect(await cleo.snapshot(uid)).toMatchObject(ok({ tokens: [{ tokenUid: "his", col: 2, row: 1 }] }));

  // The note names "c" as its sender but comes from the device of "b". It is stored under "b", and
  // the same contributionUid sent twice at once yields one entry.
  const note = { contributionUid: "once", participantUid: "c", kind: "note", body: "" };
  await Promise.all([bram.postContribution(uid, note), bram.postContribution(uid, note)]);
  expect(await gm.pullContributions(uid, null)).toMatchObject(ok([{ participantUid: "b", body: "" }]));

  await gm.removeParticipant(uid, bram.accountUid);
  expect(await bram.fetchMedia(uid, "tile")).toMatchObject(refused("not-authorised"));
  service.table().expiresAt = 0;
  // A plain fetch, since the wire would hide the headers a browser depends on.
  const fromBrowser = await fetch(`${server.url}${CAMPAIGN_HTTP_PATHS.read}?session=${uid}`, {
    headers: { authorization: `Bearer ${cleo.token}` },
  });
  expect(fromBrowser.headers.get("access-control-allow-origin")).toBe("*");
  expect(await fromBrowser.json()).toEqual({ error: "session-not-live", ending: "expired" });
  // Preflight requests carry no sign-in, so every path has to answer them without one.
  for (const path of Object.values(CAMPAIGN_HTTP_PATHS))
    expect((await fetch(server.url + path, { method: "OPTIONS" })).status, path).toBe(204);
});
