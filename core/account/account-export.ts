import type { AccountExportAnswer } from "../../common/account/lifecycle.ts";
import type { SaveDialogOptions } from "../../runtime/dialog-types.ts";
import { testSwitch } from "../base/development-switches.ts";
import { writeFileAtomically } from "../base/state-files.ts";
import { exportDestinationProblem } from "../entries/export-destination.ts";
import { activeWorldRoot } from "../world/world-lease.ts";
import { accountExportFilename, fetchAccountExport } from "./account-lifecycle.ts";

/** Nobody is asked where to save before there is something to save. */
export async function exportAccountData(
  askWhere: (options: SaveDialogOptions) => Promise<string | null>,
): Promise<AccountExportAnswer> {
  const download = await fetchAccountExport();
  if (download.kind !== "ok") return download;
  try {
    const path =
      testSwitch("DEVADIDOV_ACCOUNT_EXPORT_DEFAULT_PATH") ||
      (await askWhere({
        title: "Export account data",
        proposedPath: accountExportFilename(),
        filters: [{ name: "JSON", extensions: ["json"] }],
      }));
    if (!path) return { kind: "cancelled" };
    // In a world it could replace one of its files, and would travel with it to whoever the world is shared with.
    const world = activeWorldRoot();
    if (world && (await exportDestinationProblem(world, path, "file")) !== null)
      return { kind: "write-failed" };
    await writeFileAtomically(path, download.json, { mode: 0o600 });
    return { kind: "ok", path };
  } catch {
    return { kind: "write-failed" };
  }
}
