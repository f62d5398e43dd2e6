import { listSchemaFolders } from "../formats/entry-types/schema-store.ts";
import { folderMapsOf } from "../schemas/schema-folder-maps.ts";
import { joinFiles } from "./joined-files.ts";
import { keepHiding } from "./kept-hiding.ts";
import { keepCalendarInUse, keepNeededTypes } from "./needed-types.ts";
import { keepLaterTexts, keepRemoved, recallRemovals, replacedByOlder } from "./new-copies.ts";
import { settleNames } from "./settled-names.ts";
import { compareSides, findUnseen, type Route, type SyncSetting } from "./sync-steps.ts";

/** With history or without: what is to be sent, what arrives, and what needs a copy first. */
export async function settledRun(setting: SyncSetting, worldUid: string, route: Route) {
  const run = await compareSides(setting, worldUid, route);
  await recallRemovals(run);
  const unnamed = await settleNames(run, route);
  await findUnseen(run);
  if (run.backupUntil > 0) await keepRemoved(run);
  keepNeededTypes(run, folderMapsOf(await listSchemaFolders(run.root)).typeToFolder);
  await keepCalendarInUse(run);
  await joinFiles(run);
  const later = await keepLaterTexts(run);
  await keepHiding(run);
  run.unseen = [...run.unseen, ...(await replacedByOlder(run))];
  return { run, unnamed, later };
}
