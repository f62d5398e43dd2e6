/** An import writes through the same saves as everything else in the window. */
import { withPassagesOf } from "../../../common/hidden-words.ts";
import { longNameProblem } from "../../../common/markdown-text.ts";
import { slugify } from "../../../common/new-ids.ts";
import { assetEntryOfFile, nameFromStem } from "../../editing/assets/asset-entries.ts";
import { persistAssetImport } from "../../editing/assets/asset-import.ts";
import { assetKindOfPath, isImageKind } from "../../editing/assets/asset-kinds.ts";
import { entryIndexOf, findEntryById } from "../../store/entry-index.ts";
import type { LoadedEntry } from "../../store/loaded-entry.ts";
import { keepReplaced, replacedBy } from "../../store/replaced-texts.ts";
import { bytesOfBase64 } from "../../store/rules/base64.ts";
import { lastPathSegment, stripExtension } from "../../store/rules/migration-text.ts";
import { useWorldStore } from "../../store/world-store.ts";
import type { ImportAsset } from "./import-parse.ts";
import { mergeImportedFields, type LandedAsset, type LandingOperations } from "./land-import.ts";
import { idGiver, idsOf, type ImportPlan } from "./review/plan-import.ts";

const world = useWorldStore.getState;

export function worldLanding(plan: ImportPlan, shouldStop: () => boolean): LandingOperations {
  // A portrait is often called as its note is, and a link to the one must not lead to the other.
  const freeId = idGiver([...idsOf(world().entries), ...plan.creates.map(({ base }) => base.id)]);
  const kept = new Set<string>();
  /** One item of the Bin holds them all. Only what changed since has one of its own. */
  async function keep(row: LoadedEntry): Promise<void> {
    if (kept.has(row.byteHash)) return;
    const { entries } = world();
    const others = kept.size === 0 ? plan.overwrites : [];
    const rows = new Set([row, ...others.flatMap(({ type, id }) => findEntryById(entries, id, type) ?? [])]);
    await keepReplaced([...rows], "an import");
    for (const { byteHash } of rows) kept.add(byteHash);
  }
  return {
    shouldStop,
    importAsset: (asset, { isHidden }) => importAssetFile(asset, { freeId, isHidden }),
    async createMany(entries) {
      // What was made by hand while the import ran is not replaced, and a name that no entry can have keeps no others out.
      const free = entries.filter(
        ({ type, base }) => !findEntryById(world().entries, base.id, type) && longNameProblem(base) === null,
      );
      return (await world().bulkCreateEntries(free)).map((row) => row.entry.id);
    },
    async overwrite(type, entryId, patch, body) {
      const row = findEntryById(world().entries, entryId, type);
      if (!row) throw new Error("It is no longer in this world.");
      const next = {
        ...row,
        entry: mergeImportedFields(row.entry, patch),
        // What was hidden here since is open in the notes.
        body: body ? withPassagesOf(body, row.body) : row.body,
      };
      if (replacedBy([next], entryIndexOf(world().entries)).length > 0) await keep(row);
      await world().updateEntry(next);
    },
  };
}

async function importAssetFile(
  { absPath, exportPath, data }: ImportAsset,
  { freeId, isHidden }: { freeId: ReturnType<typeof idGiver>; isHidden: boolean },
): Promise<LandedAsset> {
  const kind = assetKindOfPath(exportPath);
  const preferredFilename = lastPathSegment(exportPath);
  const stem = stripExtension(preferredFilename);
  // Bytes that the world holds already are not copied again, and get no second entry.
  const { entry, relativePath, assetUid } = await persistAssetImport({
    lane: isImageKind(kind) || kind === "pdf" ? "image" : "attachment",
    sourcePath: absPath,
    ...(data !== undefined && { bytes: bytesOfBase64(data) }),
    destSubfolder: "assets",
    preferredFilename,
    // One that was written into its text has its name from us.
    isNameOurs: data !== undefined || slugify(stem) === "",
    entry: {
      type: "asset",
      idBase: freeId(stem, "asset"),
      fields: {
        id: null,
        name: nameFromStem(stem) || "Asset",
        spoiler_level: isHidden ? "hidden" : "public",
        file_path: null,
        filename: null,
        kind,
        ...(kind === "image" && { dimensions: null }),
      },
    },
  });
  const assetId = entry?.id ?? assetEntryOfFile(world().entries, relativePath)?.entry.id;
  if (assetId === undefined) throw new Error("The picture was saved but its Asset entry was not.");
  return { assetId, relativePath, assetUid, wasThere: entry === undefined };
}
