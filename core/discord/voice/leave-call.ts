import type { BridgeCommand } from "../bridge/protocol.ts";
import { type BridgeRequestCode, discordErrorCode } from "../bridge/request-error.ts";
import type { DiscordBridgeLink } from "../link/bridge-link.ts";
import type { Log } from "../log.ts";

const LEAVE_TIMEOUT_MS = 3000;

const NO_CALL_IS_LEFT: readonly (BridgeRequestCode | null)[] = [
  null,
  "not-found",
  "not-connected",
  "bridge-not-running",
  "bridge-crashed",
];

/** Nobody who was told that they have left may still be heard, so a program that does not confirm it is ended. */
export async function leaveCall(link: DiscordBridgeLink, log: Log, lobbyId: string): Promise<void> {
  const failure = await tryToSend(link, log, { type: "call.leave", lobbyId });
  if (NO_CALL_IS_LEFT.includes(failure)) return;
  log("replacing the bridge program, which may still hold the microphone");
  link.replaceBridge();
}

/** Best effort. Answers the code of the failure, or null. */
export async function tryToSend(
  link: DiscordBridgeLink,
  log: Log,
  command: BridgeCommand,
): Promise<BridgeRequestCode | null> {
  const result = await link.requestConnected(command, LEAVE_TIMEOUT_MS).catch(discordErrorCode);
  if (typeof result !== "string") return null;
  log(`${command.type} did not complete (${result})`);
  return result;
}
