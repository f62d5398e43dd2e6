/** What an installed pack says of itself. That is in its download, never in the world, and the download may be gone. */
import type { InstalledPackFacts, PackQuestionsRecord } from "../../../common/packs/installed.ts";
import { type UncheckedManifest } from "../../../common/packs/manifest.ts";
import { isMapping, trimmedText } from "../../../common/unknown-values.ts";
import { readInstalledPacks } from "../../singletons/installed-packs.ts";
import { openCachedArchive } from "../cache/cached-archives.ts";
import { readPackQuestions } from "../format/question-file.ts";
import { packFormatOf } from "../format/support-reading.ts";

/** Null when the manifest does not name its pack. */
export function manifestSummary(
  manifest: UncheckedManifest,
): Pick<InstalledPackFacts, "pack_id" | "title" | "publisher"> | null {
  const { pack_id, pack_title, pack_author: author } = manifest;
  if (trimmedText(pack_id) === "") return null;
  const publisher = isMapping(author) ? trimmedText(author["name"]) : "";
  return {
    pack_id: trimmedText(pack_id),
    title: trimmedText(pack_title) || null,
    publisher: publisher || null,
  };
}

/** `packId` is what the pack's entries carry; only its download can prove which of the store's packs that is. */
export async function readPackInfo(
  root: string,
  packId: string,
  dataFolder: string,
): Promise<InstalledPackFacts | null> {
  for (const { pack_uid, installed_version, installed_at, entries } of await readInstalledPacks(root)) {
    const archive = await openCachedArchive(pack_uid, installed_version, dataFolder);
    const summary = typeof archive === "string" ? null : manifestSummary(archive.manifest);
    const pack = summary ?? { pack_id: pack_uid, title: null, publisher: null };
    if (pack.pack_id !== packId) continue;
    return {
      ...pack,
      installed_version,
      installed_at,
      entry_count: Array.isArray(entries) ? entries.length : 0,
    };
  }
  return null;
}

/** A pack that brings no questions is left out. One pack's trouble never hides another. */
export async function readWorldBuilderPackQuestions(
  root: string,
  dataFolder: string,
): Promise<PackQuestionsRecord[]> {
  const records: PackQuestionsRecord[] = [];
  for (const { pack_uid, installed_version, pack_title } of await readInstalledPacks(root)) {
    const archive = await openCachedArchive(pack_uid, installed_version, dataFolder);
    const recorded = trimmedText(pack_title);
    if (typeof archive === "string") {
      records.push({
        pack_uid,
        title: archive === "not-here" ? recorded : recorded || pack_uid,
        status: archive,
      });
      continue;
    }
    const { zip, manifest } = archive;
    const title = trimmedText(manifest["pack_title"]) || recorded || pack_uid;
    try {
      const text = await readPackQuestions(zip, manifest["supporting"], packFormatOf(manifest));
      if (text !== null) records.push({ pack_uid, title, status: "ready", text });
    } catch {
      records.push({ pack_uid, title, status: "unreadable" });
    }
  }
  return records;
}
