import { expect, onTestFinished, test } from "vitest";

import { campaignTableCalls as calls } from "../../common/bridge/campaign-table.ts";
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

  let world = "W";
  const wire = campaignHttpWire({ baseUrl: service.server.url, accessToken: async () => bram.token });
  const table = createLiveTable({
    serviceConfigured: true,
    wire,
    memory: { read: async () => null, keep() {} },
    activation: campaignActivationSource({
      account: async () => bram.accountUid,
      worldRoot: () => "/",
      worldUidFor: async () => world,
    }),
    realtime: async () => null,
    push: { liveState() {}, ping() {}, pingReadiness() {} },
  });
  const { registry, ask } = createTestBridge();
  registerCampaignTableChannels(registry, table, wire);
  const seat = () => ask(calls.campaignSessionParticipantState);

  expect(await seat()).toMatchObject({ because: "no-session" });
  await ask(calls.campaignSessionVisit, uid);
  expect(await seat()).toMatchObject({ value: { audienceKey: "player:bram" } });
  await ask(calls.campaignSessionOpen, "c");
  expect(await seat()).toMatchObject({ value: { audienceKey: "dm" } });
  world = "V";
  expect(await seat()).toMatchObject({ value: { audienceKey: "player:bram" } });
  await ask(calls.campaignSessionVisit, null);
  expect(await seat()).toMatchObject({ because: "no-session" });
});
