import { readdir } from "node:fs/promises";
import path from "node:path";

import type { OneFileObjectAddress } from "../../common/one-file.ts";
import { isMapping } from "../../common/unknown-values.ts";
import { loadWithTexts } from "../../common/yaml.ts";
import { readPlainText } from "../base/plain-files.ts";
import { signalIdentityFilesWritten } from "../disk/identity-write-signal.ts";
import { publishExclusively } from "../disk/landing.ts";
import { repairProblemLocked } from "../disk/recovery-records.ts";
import { resolveInsideRoot } from "../disk/world-file-access.ts";
import { withWorldTransaction } from "../disk/world-transaction.ts";
import { oneFileObjectPath } from "../formats/one-file-address.ts";

/**
 * Whoever writes a calendar by hand may call its file "Harptos calendar.yaml". It is listed all the same, but saved and
 * removed under its id, where there is no file. So the file gets that name. Answers whether any did.
 */
export async function giveUsualNames(
  root: string,
  addresses: readonly OneFileObjectAddress[],
): Promise<boolean> {
  let isRenamed = false;
  for (const address of addresses) {
    try {
      isRenamed = (await withWorldTransaction(root, () => renameLocked(root, address))) || isRenamed;
    } catch {
      // Some ids name no file, and some worlds may only be read.
    }
  }
  return isRenamed;
}

async function renameLocked(root: string, address: OneFileObjectAddress): Promise<boolean> {
  const usual = resolveInsideRoot(root, oneFileObjectPath(address));
  if ((await repairProblemLocked(root)) !== null) return false;
  const folder = path.dirname(usual);
  for (const name of await readdir(folder)) {
    if (!name.endsWith(".yaml") || name.startsWith(".")) continue;
    const file = path.join(folder, name);
    if (idIn(await readPlainText(file).catch(() => "")) !== address.id) continue;
    await publishExclusively(file, usual);
    signalIdentityFilesWritten(root, "a file was named by the id of its object");
    return true;
  }
  return false;
}

function idIn(text: string): unknown {
  try {
    const data = loadWithTexts(text, new Set(["id"]));
    return isMapping(data) ? data["id"] : null;
  } catch {
    return null;
  }
}
