import { unlink } from "node:fs/promises";
import { join } from "node:path";
import { isNotFound } from "../base/file-presence.ts";

export const LEGACY_BROKER_AUTH_FILENAME = "halvek-broker-auth.json";

/** Earlier versions kept a credential in a file of its own. It is deleted unread; what fails is tried at the next start. */
export async function cleanupLegacyBrokerCredentials(
  dataFolder: string,
): Promise<"removed" | "absent" | "failed"> {
  try {
    await unlink(join(dataFolder, LEGACY_BROKER_AUTH_FILENAME));
  } catch (error) {
    if (isNotFound(error)) return "absent";
    const reason = (error as NodeJS.ErrnoException).code ?? "unknown error";
    console.warn(
      `[devadidov] could not remove the retired legacy Broker credential file (${reason}); will retry next launch`,
    );
    return "failed";
  }
  console.log("[devadidov] removed the retired legacy Broker credential file");
  return "removed";
}
