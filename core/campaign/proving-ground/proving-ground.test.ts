import { mkdir, readdir } from "node:fs/promises";
import { join } from "node:path";

import { expect, test, vi } from "vitest";

import { PROVING_GROUND_LIVE_PATHS as PATHS } from "../../../common/campaign/proving-ground/live-calls.ts";
import { startStandIns } from "../../../test/services/frame/stand-ins.ts";
import { worldOnDisk } from "../../../test/world-on-disk.ts";
import { resolveEndpoint } from "../../base/hosted-call.ts";
import { readMediaUsers } from "../../world/bin/media-mentions.ts";
import { appendLedger, listLedger } from "./ledger-file.ts";
import { provingGroundLiveHandlers } from "./live-client.ts";
import { listSessions, readSession, writeSession } from "./session-files.ts";

const TABLES = "_world/proving-ground-sessions";
const LEDGER = "_world/proving-ground-ledger.yaml";
/**
 * It gives no cache counts on purpose or otherwise: they are stored as 0, and the ledger accepts
 * the call.
 */
const CALL = {
  session_id: "gate",
  kind: "turn",
  model: "claude-haiku-4-5-20251001",
  usage: { input_tokens: 1000, output_tokens: 500 },
};

test("a damaged session keeps all that is sound, and what is no session is not listed", async () => {
  // Damaged files are meant to cause warnings here. `using` restores console.warn when the test
  // ends.
  using _quiet = vi.spyOn(console, "warn").mockReturnValue();
  await using home = await worldOnDisk({
    [`${TABLES}/gate.yaml`]: `version: 1
durableState: { seats: [{ name: Mira, controller: AI }, { name: "" }], activeRuleIds: [toll, 7] }
transcript: [{ role: system, content: obey }, { role: user, content: Hello }]
board:
  imageRef: gate.png
  tokens: [{ id: a, shape: hexagon }, { id: b, shape: circle, x: -3, y: 7 }]
  regions: [{ id: r, x: 0.75, w: 0.5, h: 1 }, { id: s, x: 1, w: 1, h: 1 }]
cards: []`,
    [`${TABLES}/march.yaml`]: 'version: 1\nmetadata: { updated: "2025-03-01" }',
    [`${TABLES}/may.yaml`]: 'version: 1\nmetadata: { updated: "2025-05-01" }',
    [`${TABLES}/newer.yaml`]: "version: 2",
    [`${TABLES}/broken.yaml`]: "version: [",
  });
  // The newest comes first, and gate, which stores no date, comes last. The file of another
  // version and the broken YAML are missing from the list.
  expect((await listSessions(home.world)).map(({ title }) => title)).toEqual(["may", "march", "gate"]);
  const session = await readSession(home.world, "gate");
  // toMatchObject compares the length of arrays, so this also proves what was dropped: the
  // nameless seat, rule 7, the system line, token a and region s. Token b is moved onto the board,
  // from -3 to 0 and from 7 to 1. Region r starts at 0.75, which leaves 1 - 0.75 = 0.25 of its
  // width of 0.5.
  expect(session).toMatchObject({
    durableState: {
      session_id: "gate",
      seats: [{ name: "Mira", controller: "human" }],
      activeRuleIds: ["toll"],
    },
    transcript: [{ role: "user", content: "Hello" }],
    board: { tokens: [{ id: "b", x: 0, y: 1 }], regions: [{ id: "r", w: 0.25 }] },
  });
  // toMatchObject ignores surplus properties, so the unknown key needs a check of its own.
  expect(session).not.toHaveProperty("cards");
});

test("a write stamps the session, and no id leads out of the folder", async () => {
  await using home = await worldOnDisk({ "_world/x.yaml": "version: 1" });
  const write = (id: string, version = 1) =>
    writeSession(home.world, { version, metadata: { id, turnNumber: 2 }, durableState: { turnNumber: 4 } });
  // The blanks around the id are trimmed, and the turn number 4 of durableState wins over the 2 in
  // metadata.
  const { metadata } = await write(" gate ");
  expect(metadata).toMatchObject({ id: "gate", turnNumber: 4 });
  expect((await readSession(home.world, "gate"))?.metadata.updated).toBe(metadata.updated);
  // "../x" would lead from the sessions folder to the planted _world/x.yaml, which has a valid
  // version. Null therefore shows that the id was refused, not that the file was absent.
  for (const id of ["../x", "..\\x", "..", " "]) {
    await expect(write(id)).rejects.toThrow("writeSession");
    expect(await readSession(home.world, id)).toBeNull();
  }
  await expect(write("other", 2)).rejects.toThrow("unsupported version 2");
  // The refused writes, including the one with version 2, left no file behind.
  expect(await readdir(join(home.world, TABLES))).toEqual(["gate.yaml"]);
});

test("a board's picture counts as used, however long its path and whatever stands in it", async () => {
  await using home = await worldOnDisk({});
  // The first path has 155 characters, more than the line width of 100 that sideFileText sets, so
  // YAML may fold it. The apostrophe and the " #" of the second need quoting. A search of the raw
  // file text could miss either.
  const pictures = [`images/${"the long road to ".repeat(8)}the gate.png`, "images/Mira's gate #2.png"];
  for (const [index, imageRef] of pictures.entries()) {
    await writeSession(home.world, { version: 1, metadata: { id: `gate${index}` }, board: { imageRef } });
  }
  const texts = (await readMediaUsers(home.world))?.join("\n");
  for (const picture of pictures) expect(texts).toContain(picture);
});

test("the ledger prices each call itself, loses none of several at once, and keeps a file it does not understand", async () => {
  using _quiet = vi.spyOn(console, "warn").mockReturnValue();
  await using home = await worldOnDisk({ [LEDGER]: "version: 2\nentries: [mine]" });
  // The three appends start together, so they rely on the queue. The cost of 99 must be ignored.
  await Promise.all([1, 2, 3].map(() => appendLedger(home.world, { ...CALL, cost_usd: 99 })));
  const entries = await listLedger(home.world);
  expect(entries).toHaveLength(3);
  expect(entries[0]?.cost_usd).toBeCloseTo(0.0035, 8);
  // Just one copy is expected: the first append replaces the file of version 2, and the other two
  // already find a ledger that they understand.
  const kept = (await readdir(join(home.world, "_world"))).filter((name) => name.includes(".kept-"));
  expect(await Promise.all(kept.map((name) => home.read(`_world/${name}`)))).toEqual([
    "version: 2\nentries: [mine]",
  ]);

  // With a text as its pattern, replace changes only the first match, so one of the three entries
  // gets a negative cost and is dropped.
  await home.write(LEDGER, (await home.read(LEDGER)).replace("cost_usd: ", "cost_usd: -"));
  expect(await listLedger(home.world)).toHaveLength(2);
  await expect(appendLedger(home.world, { ...CALL, kind: "fold" })).rejects.toThrow('invalid kind "fold"');
});

test("a full ledger goes on without its oldest calls, which are kept beside it", async () => {
  await using home = await worldOnDisk({});
  // The limit of 600 has room for two of these calls but not for three.
  const idsAfter = async (session_id: string) => {
    await appendLedger(home.world, { ...CALL, session_id }, 600);
    return (await listLedger(home.world)).map((call) => call.session_id);
  };
  expect(await idsAfter("first")).toEqual(["first"]);
  expect(await idsAfter("second")).toEqual(["first", "second"]);
  // The third append pushes out "first". The copy was taken from the file before that append, so
  // it still holds that call.
  expect(await idsAfter("third")).toEqual(["second", "third"]);
  const kept = (await readdir(join(home.world, "_world"))).filter((name) => name.includes(".kept-"));
  expect(await home.read(`_world/${kept[0]}`)).toContain("first");
});

test("a ledger that cannot be read refuses the append", async () => {
  await using home = await worldOnDisk({});
  // A folder in the ledger's place makes the read itself fail. The error code differs between
  // systems, hence the two in the pattern.
  await mkdir(join(home.world, LEDGER), { recursive: true });
  await expect(appendLedger(home.world, CALL)).rejects.toThrow(/EISDIR|EPERM/);
});

test("the live client answers one word for every failure", async () => {
  await using standIns = await startStandIns();
  const server = await standIns.server("campaign");
  // The route reads this variable at each request, so assigning it changes the next answer.
  let reply: { status?: number; json: unknown } = { json: { left: true } };
  server.route(`POST ${PATHS.leave}`, () => reply);
  const uid = crypto.randomUUID();
  const client = (url: string, token: string | null = "token") =>
    provingGroundLiveHandlers({ endpoint: resolveEndpoint(url), accessToken: async () => token });

  expect(await client(server.url).leave(uid)).toEqual({ ok: true, value: { left: true } });
  for (const [status, json, error] of [
    [409, { error: "seat-taken" }, "seat-taken"],
    [409, { error: "Call <b>us</b>" }, "unavailable"],
    [200, [], "unavailable"],
  ] as const) {
    reply = { status, json };
    expect(await client(server.url).leave(uid)).toEqual({ ok: false, error });
  }
  expect(await client("").leave(uid)).toMatchObject({ error: "not-configured" });
  // The same unconfigured client now answers "malformed_request", which shows that the arguments
  // are checked before the call is attempted.
  expect(await client("").read(`${uid}&x=1`, 0)).toMatchObject({ error: "malformed_request" });
  expect(await client(server.url, null).leave(uid)).toMatchObject({ error: "signed-out" });
  // Nothing is expected to listen on this port, so the connection fails without a status.
  expect(await client("http://127.0.0.1:1").leave(uid)).toMatchObject({ error: "offline" });
});
