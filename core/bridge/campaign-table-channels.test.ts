import { expect, onTestFinished, test, vi } from "vitest";

import { campaignTableCalls as calls } from "../../common/bridge/campaign-table.ts";
import { pingTopic, type RealtimeClient } from "../../common/campaign/hosted/ping-channel.ts";
import { campaignStandIn } from "../../test/services/campaign.ts";
import { PEOPLE } from "../../test/services/frame/accounts.ts";
import { startStandIns } from "../../test/services/frame/stand-ins.ts";
import { campaignActivationSource } from "../campaign/hosted/campaign-activation.ts";
import { campaignHttpWire } from "../campaign/hosted/campaign-wire.ts";
import { createLiveTable } from "../campaign/hosted/live-table.ts";
import { registerCampaignTableChannels } from "./campaign-table-channels.ts";
import { createTestBridge } from "./registry-testing.ts";

test("a guest's window speaks to the table that it visits, and a host's to its own while that is in sight", async () => {
  const standIns = await startStandIns();
  onTestFinished(() => standIns[Symbol.asyncDispose]());
  const service = await standIns.use(campaignStandIn);
  const [ada, bram] = [service.deviceOf(PEOPLE.ada), service.deviceOf(PEOPLE.bram)];
  await ada.openSession();
  const { uid } = service.table();
  await ada.admitParticipant(uid, { accountUid: bram.accountUid, role: "player", playerUid: "bram" });

  // Topic and payload are kept together, so that one check covers both where a ping went and what
  // it said.
  const sent: unknown[] = [];
  const realtime: RealtimeClient = {
    channel: (topic) => ({
      on() {},
      subscribe: (report) => report("SUBSCRIBED"),
      async send({ payload }) {
        sent.push([topic, payload]);
        return "ok";
      },
    }),
    removeChannel: async () => null,
  };

  // Read anew through the closure by `worldUidFor`, so assigning it later moves the host to
  // another world without building a new table.
  let world = "W";
  const wire = campaignHttpWire({ baseUrl: service.server.url, accessToken: async () => bram.token });
  const table = createLiveTable({
    serviceConfigured: true,
    wire,
    memory: { read: async () => [], keep() {} },
    activation: campaignActivationSource({
      account: async () => bram.accountUid,
      worldRoot: () => "/",
      worldUidFor: async () => world,
    }),
    realtime: async () => realtime,
    push: { liveState() {}, ping() {}, pingReadiness() {} },
  });
  const { registry, ask } = createTestBridge();
  registerCampaignTableChannels(registry, table, wire);
  const seat = () => ask(calls.campaignSessionParticipantState);

  expect(await seat()).toMatchObject({ because: "no-session" });
  await ask(calls.campaignSessionVisit, uid);
  expect(await seat()).toMatchObject({ value: { audienceKey: "player:bram" } });
  expect(await ask(calls.campaignSessionPing, 1, 2)).toBe(false);

  await ada.startSession(uid);
  await ask(calls.campaignSessionAskKeepOpen);
  const expiresAtIso = expect.any(String);
  expect(await seat()).toMatchObject({ value: { closing: { expiresAtIso, asked: true } } });
  // The seat's answer does not wait for the ping channel to be joined, so the first tries may
  // still answer false.
  await vi.waitFor(async () => expect(await ask(calls.campaignSessionPing, 1, 2)).toBe(true));
  // Exactly one entry: the pings that were answered with false sent nothing.
  expect(sent).toMatchObject([[pingTopic(uid, 2), { fromChair: "player:bram", col: 1, row: 2 }]]);

  await ask(calls.campaignSessionOpen, "c");
  expect(await seat()).toMatchObject({ value: { audienceKey: "dm" } });
  // The campaign was opened in world W. In world V it is out of sight, and the earlier visit,
  // which was never ended, answers again.
  world = "V";
  expect(await seat()).toMatchObject({ value: { audienceKey: "player:bram" } });
  await ask(calls.campaignSessionVisit, null);
  expect(await seat()).toMatchObject({ because: "no-session" });
});
