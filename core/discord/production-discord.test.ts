/*
 * Checks that the launch facts, passed on to the bridge's environment, give a command that names
 * the launcher and not the running script, with its path quoted because of the space.
 */
import { expect, test } from "vitest";

import { discordBridgeEnvironment } from "./bridge/bridge-process.ts";
import { launchFactsOf } from "./production-discord.ts";

test("Join starts an installed copy by its launcher, which outlives an update", () => {
  const argv = ["/cache/1.0.0/node", "/cache/1.0.0/core/main.js"];
  const launch = launchFactsOf({ platform: "linux", launcher: "/my apps/Tavro.AppImage", argv });
  expect(discordBridgeEnvironment({}, launch, 1)["HALVEK_DISCORD_LAUNCH_COMMAND"]).toBe(
    '"/my apps/Tavro.AppImage" halvek://discord/launch',
  );
});
