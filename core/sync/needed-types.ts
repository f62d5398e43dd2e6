import { CALENDARS_DIRNAME } from "../formats/calendar-names.ts";
import type { FolderMap } from "../formats/entry-file-format.ts";
import { oneFileAddressOfPath } from "../formats/one-file-address.ts";
import { singletonPath } from "../formats/singleton-keys.ts";
import { parseActiveCalendarStrict } from "../singletons/active-calendar.ts";
import type { SyncRun } from "./sync-steps.ts";
import { readSyncable, resolveInside } from "./world-listing.ts";

/**
 * An entry without its type is in no library. So a type that was removed elsewhere does not leave while an entry of it stays
 * here, as one that was edited meanwhile does: it goes back to the other devices.
 */
export function keepNeededTypes({ plan, local, arrived }: SyncRun, typeToFolder: FolderMap): void {
  const leaving = new Set(plan.actions.flatMap(({ kind, path }) => (kind === "pull-delete" ? path : [])));
  const foldersOfTypes = new Map<string, string>();
  for (const path of leaving) {
    const address = oneFileAddressOfPath(path);
    const folder = address?.kind === "schema" && typeToFolder[address.id];
    if (folder) foldersOfTypes.set(folder, path);
  }
  if (foldersOfTypes.size === 0) return;
  const needed = new Set<string>();
  for (const path of [...local.keys(), ...arrived.keys()]) {
    const [, folder = ""] = /^([^/]+)\/[^/.][^/]*\.md$/i.exec(path) ?? [];
    const type = leaving.has(path) ? undefined : foldersOfTypes.get(folder);
    if (type !== undefined) needed.add(type);
  }
  plan.actions = plan.actions.map((action) =>
    needed.has(action.path) ? { kind: "push", path: action.path } : action,
  );
}

/** Nor does the calendar that the world's dates are read in. */
export async function keepCalendarInUse({ root, plan, arrived }: SyncRun): Promise<void> {
  const settings = singletonPath("active-calendar");
  const choice = arrived.get(settings)?.content ?? (await readSyncable(resolveInside(root, settings)));
  const inUse = choice && parseActiveCalendarStrict(choice.toString())?.active_calendar_id;
  const path = `${CALENDARS_DIRNAME}/${inUse}.yaml`;
  plan.actions = plan.actions.map((action) =>
    action.kind === "pull-delete" && action.path === path ? { kind: "push", path } : action,
  );
}
