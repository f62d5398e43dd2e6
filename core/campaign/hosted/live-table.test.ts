import { mkdtemp, readFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";

import { createClient } from "@supabase/supabase-js";
import { expect, onTestFinished, test, vi } from "vitest";
import { WebSocket } from "ws";

import { subscribeToPings } from "../../../common/campaign/hosted/ping-channel.ts";
import type { CampaignLiveState } from "../../../common/campaign/hosted/table-calls.ts";
import type { CampaignPing } from "../../../common/campaign/hosted/wire-types.ts";
import { removeFolder } from "../../../test/remove-folder.ts";
import { PUBLISHABLE_KEY } from "../../../test/services/account-state.ts";
import { accountStandIn } from "../../../test/services/account.ts";
import { campaignStandIn } from "../../../test/services/campaign.ts";
import { PEOPLE } from "../../../test/services/frame/accounts.ts";
import { startStandIns } from "../../../test/services/frame/stand-ins.ts";
import { liveTableRefusal, setLiveCampaignSource } from "../live-guard.ts";
import { campaignActivationSource } from "./campaign-activation.ts";
import { campaignHttpWire } from "./campaign-wire.ts";
import { createLiveTable } from "./live-table.ts";
import { createTableMemory } from "./table-memory.ts";

/** Without it a check is given a second, which a busy machine can need. */
const PATIENTLY = { timeout: 60_000 };

async function hosting({ withPings = false } = {}) {
  const standIns = await startStandIns();
  onTestFinished(() => standIns[Symbol.asyncDispose]());
  const service = await standIns.use(campaignStandIn);
  const { server } = service;
  const accountUrl = (await standIns.use(accountStandIn)).server.url;
  async function realtimeOf(token: string) {
    const ca = await readFile(standIns.env["NODE_EXTRA_CA_CERTS"]!);
    class TrustingSocket extends WebSocket {
      constructor(address: string) {
        super(address, { ca });
      }
    }
    const client = createClient(accountUrl, PUBLISHABLE_KEY, {
      accessToken: async () => token,
      realtime: { transport: TrustingSocket as never },
    });
    onTestFinished(() => void client.realtime.disconnect());
    await client.realtime.setAuth(token);
    return client;
  }

  const gm = service.deviceOf(PEOPLE.ada);
  // The account has three cases: a uid is signed in, null is signed out, and an `Error` is thrown
  // by the source below, as when the account service cannot be asked.
  const host: { account: string | null | Error; world: string } = { account: gm.accountUid, world: "W" };
  const pushed: CampaignLiveState[] = [];
  const pings: CampaignPing[] = [];
  const realtime = withPings ? await realtimeOf(gm.token) : null;
  const dataFolder = await mkdtemp(join(tmpdir(), "tavro-table-"));
  onTestFinished(async () => {
    // Its last write may be under way.
    await createTableMemory(dataFolder).read();
    await removeFolder(dataFolder);
  });
  /** Every call is a start of the program. */
  const start = () =>
    createLiveTable({
      serviceConfigured: true,
      wire: campaignHttpWire({ baseUrl: server.url, accessToken: async () => gm.token }),
      memory: createTableMemory(dataFolder),
      activation: campaignActivationSource({
        async account() {
          if (host.account instanceof Error) throw host.account;
          return host.account;
        },
        worldRoot: () => "/",
        worldUidFor: async () => host.world,
      }),
      realtime: async () => realtime,
      push: {
        liveState: (state) => pushed.push(state),
        ping: (ping) => pings.push(ping),
        pingReadiness: () => {},
      },
    });
  const table = start();
  await table.refresh();
  function become(change: Partial<typeof host>) {
    // Changed in place, because the activation source of every table from `start` reads this same
    // object.
    Object.assign(host, change);
    return table.refresh();
  }

  /** Makes `meanwhile` happen between a call's arrival at the service and its answer. */
  async function across<Answer>(on: string, call: () => Promise<Answer>, meanwhile: () => Promise<unknown>) {
    const before = server.received.length;
    const lift = server.fault({ kind: "stall", on, times: 1 });
    const answer = call();
    // Once the request has arrived, the guard has noted the old account, world and people. A
    // change made sooner would be noted as the starting point, and the answer would pass.
    await vi.waitFor(() => expect(server.received.length).toBeGreaterThan(before), PATIENTLY);
    await meanwhile();
    lift();
    return answer;
  }
  return { service, server, gm, table, start, pushed, pings, become, across, realtimeOf };
}

test("opens one table for two presses, announces it once, and keeps it when play does not start", async () => {
  const { service, server, table, pushed, become } = await hosting();
  server.fault({ kind: "refuse", status: 503, on: "/start", times: 1 });
  // All three are pressed before any answer is in. The two for "c" share one result, and the one
  // for "d" is refused.
  const [first, second, other] = await Promise.all([table.open("c"), table.open("c"), table.open("d")]);
  expect(first).toMatchObject({ outcome: "ok", started: false, startRefusal: { outcome: "unreachable" } });
  expect([second, other]).toMatchObject([first, { code: "already-open" }]);
  expect(service.tables.size).toBe(1);
  // `toMatchObject` also compares the length of an array, so a second announcement would fail
  // here.
  expect(pushed).toMatchObject([{ live: true, playing: false, campaignUid: "c" }]);

  await table.start();
  // A dropped line is no sign-out.
  await become({ account: new Error("no answer") });
  expect(table.liveState().playing).toBe(true);
  await table.end();
  expect(pushed.at(-1)).toMatchObject({ live: false, playing: false, sessionUid: null, expiresAtIso: null });
  // The first end left the binding in place with `live` false, so the guard withholds this call
  // without asking the service.
  expect(await table.end()).toMatchObject({ outcome: "withheld", because: "session-ended" });
});

test("binds no table whose opening was lost or outlived its sign-in", async () => {
  const { server, table, become, across } = await hosting();
  server.fault({ kind: "lose-answer", times: 1 });
  expect(await table.open("c")).toMatchObject({ outcome: "unreachable", possiblyOrphaned: true });
  // The service does open this table, but the sign-out changes the generation before the answer
  // arrives, so the registry leaves it unbound.
  expect(
    await across(
      "/open",
      () => table.open("c"),
      () => become({ account: null }),
    ),
  ).toMatchObject({
    reason: "The account or world changed while the table was being opened.",
  });
  expect(await table.open("c")).toMatchObject({ outcome: "refused", code: "not-signed-in" });
  await become({ account: new Error("no answer") });
  // Nothing was sent this time, so no table can have been orphaned, unlike after the lost answer
  // above.
  expect(await table.open("c")).toMatchObject({ outcome: "unreachable", possiblyOrphaned: false });
  expect(table.registry.holdsLiveTable()).toBe(false);
});

test("keeps back an answer that comes after the people, the world or the sign-in changed", async () => {
  const { service, gm, table, pushed, become, across } = await hosting();
  await table.open("c");
  const tilesAcross = (meanwhile: () => Promise<unknown>) =>
    across("/tiles", table.registry.client.listTiles, meanwhile);
  const heard: string[] = [];
  table.observers.push(
    {
      // The first observer throws, so the second hears of the change only if one failure does not
      // stop the rest.
      rosterChanged() {
        throw new Error("a faulty observer");
      },
    },
    { rosterChanged: (change) => heard.push(change) },
  );
  vi.spyOn(console, "warn").mockImplementation(() => {});

  const bram = {
    accountUid: service.deviceOf(PEOPLE.bram).accountUid,
    role: "player",
    playerUid: "b",
  } as const;
  expect(await tilesAcross(() => table.admit(bram))).toMatchObject({ because: "membership-changed" });
  // Bram is at the table already. Admitting him again must not raise the participant count, or
  // this answer would be withheld too.
  expect(await tilesAcross(() => table.admit(bram))).toMatchObject({ outcome: "ok" });
  expect(heard).toEqual(["admitted"]);

  // The same account returns to the same world, so neither uid differs. The generation alone gives
  // the tile list away as older than the sign-in.
  const signInAgain = () => become({ account: null }).then(() => become({ account: gm.accountUid }));
  expect(await tilesAcross(signInAgain)).toMatchObject({ because: "account-changed" });
  // The registry hides a table from any world but its own. The guard therefore finds no session at
  // all, and never gets as far as comparing the worlds.
  expect(await tilesAcross(() => become({ world: "V" }))).toMatchObject({ because: "no-session" });
  expect(pushed.at(-1)).toMatchObject({ live: false, isLiveElsewhere: true });
  await become({ world: "W" });
  expect(pushed.at(-1)).toMatchObject({ live: true, playing: true });
  expect(pushed.at(-1)).not.toHaveProperty("isLiveElsewhere");
});

test("follows the close only forward, and lets go of a table only when the service says that it ended", async () => {
  const { service, server, table } = await hosting();
  await table.open("c");
  const close = service.table().expiresAt;
  // The service's close moves to one minute after the original, then to one minute before it. The
  // table follows the first step and ignores the second, so both rounds expect the later time.
  for (const shift of [60_000, -120_000]) {
    service.table().expiresAt += shift;
    await table.recoverAfterWake();
    expect(table.liveState().expiresAtIso).toBe(new Date(close + 60_000).toISOString());
  }
  server.fault({ kind: "lose-answer", times: 1 });
  // The service has ended the table, but its answer is lost, so the table still counts as live.
  // The second end is refused with `session-not-live`, which the registry takes as the end, and a
  // new table can be opened.
  await table.end();
  expect([table.liveState().live, table.pings.state().wanted]).toEqual([true, true]);
  expect(await table.end()).toMatchObject({ code: "session-not-live" });
  expect(await table.open("c")).toMatchObject({ outcome: "ok" });
});

test("takes its table up again after a restart, and no table that is over", async () => {
  const { service, server, table, start, pushed, become } = await hosting();
  await table.open("c");
  const { sessionUid } = table.liveState();

  await become({ world: "V" });
  const elsewhere = start();
  // The table is taken up under its own world "W" although "V" is open, so it is live but out of
  // sight.
  expect(await elsewhere.recall()).toBe(true);
  expect(elsewhere.liveState()).toMatchObject({ live: false, isLiveElsewhere: true });

  await become({ world: "W" });
  // `become` refreshes the first table alone; this one has to be told separately.
  await elsewhere.refresh();
  expect(elsewhere.liveState()).toMatchObject({ live: true, playing: true, sessionUid });
  const restarted = start();
  setLiveCampaignSource(restarted.isLiveFor);
  // Every reading is refused while this fault lasts, so the restarted program cannot learn whether
  // its table still exists.
  const lift = server.fault({ kind: "refuse", status: 429, on: /^GET/ });
  expect(await restarted.recall()).toBe(false);
  expect(pushed.at(-1)).toMatchObject({ live: false, unansweredCampaignUid: "c" });
  // Or there would be a second one, without the players.
  expect(await restarted.open("c")).toMatchObject({ outcome: "unreachable", possiblyOrphaned: false });
  expect(await liveTableRefusal("c")).toContain("could not check");
  expect(await liveTableRefusal("another")).toBeNull();
  lift();
  // The same `sessionUid` shows that opening took up the old table instead of making a new one.
  expect(await restarted.open("c")).toEqual({ outcome: "ok", sessionUid, started: true });
  expect(await liveTableRefusal("c")).toContain("is live");
  expect(pushed.at(-1)).toMatchObject({ live: true, playing: true, campaignUid: "c", sessionUid });
  expect(pushed.at(-1)).not.toHaveProperty("unansweredCampaignUid");
  expect(service.tables.size).toBe(1);

  await restarted.end();
  expect(await liveTableRefusal("c")).toBeNull();
  const afterTheEnd = start();
  await afterTheEnd.recall();
  expect(afterTheEnd.liveState().live).toBe(false);
});

test("finds its table again after somebody else has hosted on this computer", async () => {
  const { gm, table, start, pushed, become } = await hosting();
  await table.open("c");
  const { sessionUid } = table.liveState();
  await become({ account: "somebody else" });
  // The first table belongs to another account, so it does not stand in the way of this one.
  expect(await table.open("theirs")).toMatchObject({ outcome: "ok", started: true });
  await become({ account: gm.accountUid });
  expect(await table.recall()).toBe(true);
  expect(table.liveState()).toMatchObject({ live: true, campaignUid: "c", sessionUid });
  // Without a line, a restart cannot ask who has signed in.
  await become({ account: new Error("no answer") });
  expect(await start().recall()).toBe(false);
  expect(pushed.at(-1)).toMatchObject({ live: false, unansweredCampaignUid: "c" });
});

test("pings reach those at the table, and nobody who was removed", async () => {
  const { service, server, table, pings, realtimeOf } = await hosting({ withPings: true });
  await table.open("c");
  const bram = service.deviceOf(PEOPLE.bram);
  await table.admit({ accountUid: bram.accountUid, role: "player", playerUid: "b" });
  const client = await realtimeOf(bram.token);
  const heard: unknown[] = [];
  const join = () =>
    subscribeToPings(client, {
      sessionUid: service.table().uid,
      rosterEpoch: service.table().rosterEpoch,
      fromChair: "player:b",
      onPing: ({ fromChair, col }) => heard.push([fromChair, col]),
      onClosed: (reason) => heard.push(reason),
    });
  const channel = join();
  // The channel has not joined yet, so the ping is not sent.
  expect(await channel.send(0, 0)).toBe(false);
  await vi.waitFor(() => expect(channel.ready() && table.pings.state().joined).toBe(true), PATIENTLY);

  // True does not mean that a ping was accepted: the one at column -1 is missing from the lists
  // below.
  expect([await channel.send(-1, 2), await channel.send(1, 2), await table.pings.send(3, 4)]).toEqual([
    true,
    true,
    true,
  ]);
  await vi.waitFor(
    () => expect([pings, heard]).toMatchObject([[{ fromChair: "player:b", col: 1, row: 2 }], [["dm", 3]]]),
    PATIENTLY,
  );

  await table.remove(bram.accountUid);
  join();
  // Skipping the game master's ping leaves two closings: the channel Bram held when he was
  // removed, and his attempt to join with the new epoch.
  await vi.waitFor(() => expect(heard.slice(1)).toEqual(["not-authorised", "not-authorised"]), PATIENTLY);
  await vi.waitFor(
    () => expect(table.pings.state()).toMatchObject({ joined: true, rosterEpoch: 3 }),
    PATIENTLY,
  );

  // The line is away while the channel closes, and nothing but the table's next answer tells that it is back.
  const connect = server.fault({ kind: "drop" });
  service.table().rosterEpoch = 4;
  void table.pings.send(0, 0);
  await vi.waitFor(() => expect(table.pings.state().because).toBe("no-session"), PATIENTLY);
  connect();
  await table.participantState();
  await vi.waitFor(() => expect(table.pings.state().joined).toBe(true), PATIENTLY);
  await table.end();
  expect(await table.pings.reopen()).toBe(false);
});
