import { expect, test } from "vitest";

import { accountStandIn } from "../../test/services/account.ts";
import { brokerStandIn } from "../../test/services/broker.ts";
import { campaignStandIn } from "../../test/services/campaign.ts";
import { communityStandIn } from "../../test/services/community.ts";
import { startStandIns } from "../../test/services/frame/stand-ins.ts";
import { ownerStandIn } from "../../test/services/owner.ts";
import { storeStandIn } from "../../test/services/store.ts";
import { signIn } from "../../test/signed-in.ts";
import { startWindowlessCore } from "../../test/windowless-core.ts";
import { worldOnDisk } from "../../test/world-on-disk.ts";

test("somebody whose token ran out during an outage is told of the outage, and nowhere to sign in", async () => {
  await using standIns = await startStandIns();
  for (const service of [brokerStandIn, campaignStandIn, communityStandIn, ownerStandIn, storeStandIn])
    await standIns.use<unknown>(service);
  const { server } = await standIns.use(accountStandIn);
  await using home = await worldOnDisk({});
  await using core = await startWindowlessCore({ dataFolder: home.dataFolder, env: standIns.env });
  const { bridge } = core;
  // Both lines must come before the sign-in. A lifetime of -1 seconds means that the token is
  // expired as soon as it is issued, so the first call already needs the renewal that is dropped.
  standIns.accounts.tokenSeconds = -1;
  server.fault({ kind: "drop", on: "refresh_token" });
  await signIn(bridge);

  const unreachable = { kind: "unreachable" };
  const refused = { kind: "refused", refusal: "unreachable" };
  // Building this object starts all the calls at once, so they meet the failed renewal together
  // and not one after the other.
  const answers = {
    ai: [bridge.halvekAiStatus(), unreachable],
    profile: [bridge.accountProfileGet(), unreachable],
    export: [bridge.accountExportData(), unreachable],
    pack: [bridge.marketplaceDownloadPack("11111111-1111-4111-8111-111111111111", "1.0.0"), unreachable],
    score: [bridge.communityScore(), unreachable],
    vote: [bridge.communityCastVote("next", "maps"), unreachable],
    badges: [bridge.communitySetBadgeShowcase([]), refused],
    support: [bridge.communitySupportOpen("Hello", "Anybody there?"), refused],
    owner: [bridge.ownerGateCheck(), { reason: "unavailable" }],
    "play-test": [bridge.provingGroundLiveOpen("Tide"), { error: "offline" }],
    table: [
      bridge.campaignSessionOpen("11111111-1111-4111-8111-111111111111"),
      { outcome: "unreachable", possiblyOrphaned: false },
    ],
  };
  // The client's name stands on both sides only so that a failure shows which client answered
  // wrongly.
  for (const [client, [answer, expected]] of Object.entries(answers))
    expect([client, await answer]).toMatchObject([client, expected]);
}, 60_000);
