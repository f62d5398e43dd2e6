/** Whether Discord can run on this computer and in this build, and where its bridge program lies. */
import { join, resolve } from "node:path";

import type { DiscordUnavailableReason } from "../../../common/discord/link.ts";
import type { Environment } from "../../base/public-config.ts";

const DISCORD_APPLICATION_ID_ENV = "HALVEK_DISCORD_APPLICATION_ID";
const DISCORD_BRIDGE_PATH_ENV = "HALVEK_DISCORD_BRIDGE_PATH";
const DISCORD_BRIDGE_RESOURCE_DIR = "discord-bridge";
const DISCORD_BRIDGE_DEV_DIR = "native/discord-bridge/dist";

const NOT_CONFIGURED_MESSAGE =
  "Discord isn’t available here yet. It is not anything you did, and everything else in Tavro works as usual.";
export const BRIDGE_MISSING_MESSAGE =
  "Tavro’s Discord connector is missing from this installation. Reinstalling Tavro should restore it.";

export interface Installation {
  readonly installed: boolean;
  readonly resourcesFolder: string;
  readonly appFolder: string;
  readonly platform: string;
}

export interface BridgeConfiguration {
  readonly applicationId: string;
  readonly bridgePath: string;
}

/**
 * Checking ok tells the two shapes apart: the paths exist only on success, the reason and message
 * only on refusal.
 */
export type DiscordAvailability =
  | ({ readonly ok: true } & BridgeConfiguration)
  | { readonly ok: false; readonly reason: DiscordUnavailableReason; readonly message: string };

/**
 * The first check that fails decides the reason: application id, then platform, then the program
 * file. An unsupported computer without an id therefore reports not-configured. The file check is
 * passed in, so nothing here touches the disk itself.
 */
export function resolveDiscordAvailability(
  installation: Installation,
  env: Environment,
  exists: (path: string) => boolean,
): DiscordAvailability {
  const applicationId = readApplicationId(env);
  if (applicationId === null) return { ok: false, reason: "not-configured", message: NOT_CONFIGURED_MESSAGE };
  if (!["win32", "darwin", "linux"].includes(installation.platform)) {
    const message = "Discord isn’t available on this computer. Everything else in Tavro works as usual.";
    return { ok: false, reason: "unsupported-platform", message };
  }
  // The path is worked out only after the platform check, as the program's name depends on the
  // platform.
  const bridgePath = bridgeCandidatePath(installation, env);
  if (!exists(bridgePath)) return { ok: false, reason: "bridge-missing", message: BRIDGE_MISSING_MESSAGE };
  return { ok: true, applicationId, bridgePath };
}

function readApplicationId(env: Environment): string | null {
  // An unset variable becomes an empty text, which the pattern below refuses just like a malformed
  // one.
  const id = env[DISCORD_APPLICATION_ID_ENV]?.trim() ?? "";
  // The id stays a text of 17 to 20 digits and is never turned into a number, which would round
  // the longer ones.
  return /^[0-9]{17,20}$/.test(id) ? id : null;
}

/** The program is handed the person's Discord grant, so no variable can choose it in an installed build. */
function bridgeCandidatePath(installation: Installation, env: Environment): string {
  const name = bridgeExecutableName(installation.platform);
  // This return comes before the path variable is read, and that order is what keeps the variable
  // without effect in an installed build.
  if (installation.installed) return join(installation.resourcesFolder, DISCORD_BRIDGE_RESOURCE_DIR, name);
  const chosen = env[DISCORD_BRIDGE_PATH_ENV]?.trim();
  // A variable that is unset or only blanks falls back to the development folder. A relative path
  // is taken from the working directory.
  return chosen ? resolve(chosen) : join(installation.appFolder, DISCORD_BRIDGE_DEV_DIR, name);
}

function bridgeExecutableName(platform: string): string {
  return platform === "win32" ? "halvek-discord-bridge.exe" : "halvek-discord-bridge";
}
