// @vitest-environment happy-dom
import { screen } from "@testing-library/react";
import { expect, test } from "vitest";

import { pageOnCore, press } from "../../../test/page-on-core.ts";
import { captureConsentStandIn } from "../../../test/services/capture-consent.ts";
import { collaborationStandIn } from "../../../test/services/collaboration.ts";
import { PEOPLE } from "../../../test/services/frame/accounts.ts";
import { startStandIns } from "../../../test/services/frame/stand-ins.ts";
import { signIn } from "../../../test/signed-in.ts";

const WORLD_UID = "0b7e2a3c-1111-4222-8333-444455556666";

test("a host whose capture a crash has left on is told so, and can end it", async () => {
  await using standIns = await startStandIns();
  const authority = await standIns.use(captureConsentStandIn);
  const ada = standIns.accounts.byEmail(PEOPLE.ada.email)!;
  (await standIns.use(collaborationStandIn)).host(WORLD_UID, ada);
  authority.open(ada.id, WORLD_UID, "left-behind");
  await using _tavro = await pageOnCore({
    files: { "_world/world.yaml": `world_uid: ${WORLD_UID}\nmanifest_version: 1\n` },
    env: standIns.env,
    prepare: signIn,
    route: "/vodeziz-eviz?tab=voice",
  });
  await screen.findByText("Your earlier capture is still on");
  await press("Start capturing");
  await screen.findByText(/^Meeting capture needs an active voice call/);
  await press("Stop capturing");
  await screen.findByText("Meeting capture is off");
  expect(authority.captures.get("left-behind")?.state).toBe("ended");
});
