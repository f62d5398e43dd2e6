/** The Discord service of the running application. */
import { existsSync } from "node:fs";
import { resolve } from "node:path";

import type { Application } from "../../runtime/index.ts";
import { readLocalAccountId } from "../account/sessions.ts";
import { resolveDiscordAvailability } from "./bridge/availability.ts";
import { discordBridgeEnvironment, spawnBridgeProcess } from "./bridge/bridge-process.ts";
import { DiscordBridgeSupervisor } from "./bridge/supervisor.ts";
import { DiscordService } from "./link/discord-service.ts";
import { createTokenExchange, discordAuthMode } from "./link/token-exchange.ts";
import { createDiscordTokenStore } from "./link/token-store.ts";
import { linkDiscordAccount, unlinkDiscordAccount } from "./voice/server-lobby-client.ts";

export function createProductionDiscordService(application: Application): DiscordService {
  const [, script] = application.argv;
  const launch = {
    platform: application.platform,
    executablePath: process.execPath,
    appPath: script === undefined ? null : resolve(script),
  };
  const spawn = (path: string) =>
    spawnBridgeProcess(path, discordBridgeEnvironment(process.env, launch, process.pid));
  return new DiscordService({
    availability: () => resolveDiscordAvailability(application, process.env, existsSync),
    createSupervisor: ({ applicationId, bridgePath }) =>
      new DiscordBridgeSupervisor({ applicationId, executablePath: bridgePath, spawn }),
    tokens: createDiscordTokenStore(),
    // Tavro knows nobody's age.
    eligibility: async () => ({ eligible: true }),
    ...(discordAuthMode(process.env) === "server-exchange" && {
      exchange: createTokenExchange(),
      accountRoutes: {
        signedInAccount: readLocalAccountId,
        link: linkDiscordAccount,
        unlink: unlinkDiscordAccount,
      },
    }),
  });
}
