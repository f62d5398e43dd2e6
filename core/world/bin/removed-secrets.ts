/**
 * What was hidden when it left the world. Links, ties and pins go on naming it, long after its kept copy is gone, and whoever
 * hides entries has to hide those names as well.
 */
import type { RemovedSecrets } from "../../../common/bin.ts";
import { rankOf, type SpoilerLevel } from "../../../common/spoiler-levels.ts";
import type { EntryTombstone } from "../../formats/tombstone-record.ts";
import { readAllTombstones } from "../../formats/tombstone-store.ts";
import { identityOf, readConfined } from "./entry-bin-plan.ts";

export async function listRemovedSecrets(root: string): Promise<RemovedSecrets> {
  const secrets = new Map<string, SpoilerLevel>();
  for (const { record } of (await readAllTombstones(root)).records) {
    // What came back says itself how secret it is.
    if (record.family !== "entry" || record.state === "restored") continue;
    const level = (await levelOf(root, record)) ?? "public";
    if (rankOf(level) > rankOf(secrets.get(record.entry_id) ?? "public")) secrets.set(record.entry_id, level);
  }
  return [...secrets];
}

async function levelOf(root: string, { history, state, payload_path: keptPath }: EntryTombstone) {
  const { spoiler_level: level } = history[0]!;
  if (level !== undefined || state !== "trashed") return level;
  // An earlier version did not note it. What cannot be read may be a secret.
  const reading = await readConfined(root, keptPath!);
  return reading.ok && reading.file ? identityOf(reading.file.text).level : "hidden";
}
