/** The Discord service of the running application. */
import { existsSync } from "node:fs";
import { resolve } from "node:path";

import type { Application } from "../../runtime/index.ts";
import { readLocalAccountId } from "../account/sessions.ts";
import { resolveDiscordAvailability } from "./bridge/availability.ts";
import { discordBridgeEnvironment, type LaunchFacts, spawnBridgeProcess } from "./bridge/bridge-process.ts";
import { DiscordBridgeSupervisor } from "./bridge/supervisor.ts";
import { DiscordService } from "./link/discord-service.ts";
import { createTokenExchange, discordAuthMode } from "./link/token-exchange.ts";
import { createDiscordTokenStore } from "./link/token-store.ts";
import { linkDiscordAccount, unlinkDiscordAccount } from "./voice/server-lobby-client.ts";

/** Discord keeps the command, and the program that runs now is gone after the next update; the launcher stays. */
export function launchFactsOf({
  platform,
  launcher,
  argv,
}: Pick<Application, "platform" | "launcher" | "argv">): LaunchFacts {
  // The launcher starts the application by itself, so no script path goes with it, and argv is not
  // looked at.
  if (launcher) return { platform, executablePath: launcher, appPath: null };
  // The first element is the runtime, the second the script. The script is made absolute because a
  // relative path would mean something else from another working directory.
  const [, script] = argv;
  return {
    platform,
    executablePath: process.execPath,
    appPath: script === undefined ? null : resolve(script),
  };
}

/**
 * Wires the service from its parts. The token exchange and the account routes come together, and
 * only in "server-exchange" mode; otherwise the spread of false adds no keys.
 */
export function createProductionDiscordService(application: Application): DiscordService {
  const launch = launchFactsOf(application);
  // The launch facts are fixed once, while process.env is read again at each spawn.
  const spawn = (path: string) =>
    spawnBridgeProcess(path, discordBridgeEnvironment(process.env, launch, process.pid));
  return new DiscordService({
    // Passed as a function, so each call judges by the environment and the files of that moment.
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
