/*
 * Makes the writing of a campaign fail as a full disk would, and checks that the page gets a
 * sentence in plain words in place of the system's code.
 */
import { expect, onTestFinished, test, vi } from "vitest";

import { campaignCalls } from "../../common/bridge/campaigns.ts";
import type { Dialogs } from "../../runtime/index.ts";
import { worldOnDisk } from "../../test/world-on-disk.ts";
import * as campaignFiles from "../campaign/campaign-files.ts";
import { setActiveWorld } from "../world/world-lease.ts";
import { createManifest } from "../world/world-manifest.ts";
import { registerCampaignIpc } from "./campaign-channels.ts";
import { createTestBridge } from "./registry-testing.ts";

test("a campaign that finds no room on the disk says so", async () => {
  await using home = await worldOnDisk({});
  // Without a valid manifest the handler answers before it tries to write.
  await createManifest(home.world);
  setActiveWorld(home.world);
  // Registered before the spy is set, so that the real function returns even when an expectation
  // fails.
  onTestFinished(() => {
    vi.restoreAllMocks();
    setActiveWorld(null);
  });
  const { registry, ask } = createTestBridge();
  registerCampaignIpc(registry, { showOpen: vi.fn<Dialogs["showOpen"]>() });
  const refusal = { code: "ENOSPC", syscall: "write" };
  vi.spyOn(campaignFiles, "writeCampaignBytes").mockRejectedValue(
    Object.assign(new Error("ENOSPC"), refusal),
  );
  // The expectation must be a readable one, or the save is refused before it reaches the disk.
  const answer = await ask(campaignCalls.campaignWrite, "days", "{}", { kind: "absent" });
  expect(answer).toMatchObject({ outcome: "failed", detail: "The disk is full." });
});
