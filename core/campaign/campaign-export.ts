/** Copies one campaign and the media it uses into a new folder outside the world. Inside the world it only reads. */
import { constants } from "node:fs";
import { copyFile, mkdir, readFile, realpath, rm, stat, writeFile } from "node:fs/promises";
import path from "node:path";

import type { CampaignExportAnswer, LeftOutFile } from "../../common/campaign/campaign-files.ts";
import { codeOrMessage, messageOf } from "../../common/unknown-values.ts";
import { exportDestinationProblem, outputFileProblem } from "../entries/export-destination.ts";
import { campaignFileRelativePath, CampaignPathRefused } from "../world/bin/campaign-paths.ts";
import { type CampaignWorld, cutText, readCampaignBytes } from "./campaign-files.ts";

const MEDIA_FOLDER = "world-files";
const MANIFEST = "halvek-campaign-export.json";
/**
 * Bounds the search for a free name, so a crowded parent folder ends in an error and not in an
 * endless loop.
 */
const MOST_FOLDERS = 100;

export interface ExportRequest extends CampaignWorld {
  campaignUid: string;
  /** The text that the media references were gathered from. */
  expectedText: string;
  /**
   * As written in the campaign, so they may repeat, use either slash or point outside the world.
   * Copying sorts that out.
   */
  mediaRefs: readonly string[];
  label: string;
  parent: string;
}

/**
 * Turns a free label into one folder name that common file systems accept. "Ash: Winter?" becomes
 * "Ash Winter (Tavro campaign)", and "..." leaves nothing, so it becomes "Campaign (Tavro
 * campaign)".
 */
export function exportFolderName(label: string): string {
  const plain = label
    .replaceAll(/[<>:"/\\|?*\p{Cc}]/gu, " ")
    .replaceAll(/\s+/g, " ")
    .replace(/[. ]+$/, "");
  // Trimmed a second time because the cut can fall just after a space.
  const name = cutText(plain.trim(), 80).trim();
  return `${/^\.*$/.test(name) ? "Campaign" : name} (Tavro campaign)`;
}

/** Folders that begin with a dot or an underscore hold other campaigns, histories and the world's own records. */
const isMediaSegment = (segment: string) => /^[^._]/.test(segment);

/**
 * Gives the reference with forward slashes, or null if its form alone rules it out.
 * "maps\keep.png" becomes "maps/keep.png". "../keep.png" and "_world/keep.png" fail on their first
 * segment, "/keep.png" on the empty one before the slash, and "C:\keep.png" on the drive letter.
 * The disk is not asked here.
 */
export function safeMediaPath(reference: string): string | null {
  const trimmed = reference.trim();
  const segments = trimmed.split(/[/\\]/);
  return /^[a-z]:/i.test(trimmed) || trimmed.includes("\0") || !segments.every(isMediaSegment)
    ? null
    : segments.join("/");
}

/**
 * Tries "name", then "name 2", and so on up to "name 100".
 */
async function makeFreshFolder(parent: string, name: string): Promise<string> {
  for (let number = 1; number <= MOST_FOLDERS; number += 1) {
    const folder = path.join(parent, number === 1 ? name : `${name} ${number}`);
    try {
      // Without the recursive option mkdir fails on an existing folder, so testing and claiming
      // the name are one step. A folder returned from here is therefore new and belongs to this
      // export.
      await mkdir(folder);
      return folder;
    } catch (error) {
      // Only a taken name leads to the next number; a missing parent or a denied permission would
      // fail for each of them.
      if (codeOrMessage(error) !== "EEXIST") throw error;
    }
  }
  throw new Error(`there are already ${MOST_FOLDERS} folders called "${name}" there`);
}

/** The rule is asked again of the real place: a link, or a short name on Windows, can lead into a hidden folder. */
async function mediaFileAt(
  realRoot: string,
  relativePath: string,
): Promise<{ file: string; bytes: number } | LeftOutFile["why"]> {
  let file: string;
  try {
    file = await realpath(path.join(realRoot, relativePath));
  } catch (error) {
    // A missing file is left out and reported, while any other failure, such as a denied
    // permission, ends the export.
    if (codeOrMessage(error) === "ENOENT") return "missing";
    throw error;
  }
  const below = path.relative(realRoot, file);
  // The relative path is absolute when the file lies on another Windows drive. A way out of the
  // root begins with "..", which the segment rule refuses because of its dot.
  if (path.isAbsolute(below) || !below.split(path.sep).every(isMediaSegment)) return "not-a-world-file";
  const found = await stat(file);
  return found.isFile() ? { file, bytes: found.size } : "not-a-world-file";
}

/** False when it is there already under another spelling: some disks do not tell capitals from small letters. */
async function copyOnce(source: string, target: string): Promise<boolean> {
  await mkdir(path.dirname(target), { recursive: true });
  try {
    // The exclusive flag makes an existing target an error, so nothing already copied is
    // overwritten.
    await copyFile(source, target, constants.COPYFILE_EXCL);
    return true;
  } catch (error) {
    // "Map.png" and "map.png" can be one target. Equal bytes mean that nothing is lost; different
    // bytes throw and end the export, as one of the two would be missing from it.
    if (codeOrMessage(error) === "EEXIST" && (await readFile(source)).equals(await readFile(target)))
      return false;
    throw error;
  }
}

async function copyMedia({ root, mediaRefs }: ExportRequest, folder: string) {
  // Resolved first, because the files are compared by their real paths and a root reached through
  // a link would make each of them seem to lie outside.
  const realRoot = await realpath(root);
  const media: { path: string; bytes: number }[] = [];
  const leftOut: LeftOutFile[] = [];
  const handled = new Set<string>();
  for (const reference of mediaRefs) {
    const safe = safeMediaPath(reference);
    // Refused references are kept as written, so the report shows what the campaign says. Accepted
    // ones use the normalised form, so "maps/a.png" and "maps\a.png" are handled once.
    const named = safe ?? reference;
    if (handled.has(named)) continue;
    handled.add(named);
    const source = safe === null ? "not-a-world-file" : await mediaFileAt(realRoot, safe);
    if (typeof source === "string") {
      leftOut.push({ path: named, why: source });
      continue;
    }
    const target = path.join(folder, MEDIA_FOLDER, named);
    const problem = await outputFileProblem(root, target);
    // A problem with the target ends the whole export, whereas a problem with the source only
    // leaves that file out.
    if (problem !== null) throw new Error(problem);
    // A file already there under another spelling is not listed again, so the number of entries is
    // the number of files copied.
    if (await copyOnce(source.file, target)) media.push({ path: named, bytes: source.bytes });
  }
  return { media, leftOut };
}

async function fillFolder(request: ExportRequest, folder: string): Promise<CampaignExportAnswer> {
  const { worldUid, campaignUid, expectedText } = request;
  const campaignFile = `${campaignUid}.json`;
  // Writes the text that the caller has just found equal to the file, so the campaign and its
  // media references belong together. The flag refuses to replace an existing file.
  await writeFile(path.join(folder, campaignFile), expectedText, { flag: "wx" });
  const { media, leftOut } = await copyMedia(request, folder);
  const manifest = {
    format: "halvek-campaign-export",
    format_version: 1,
    world_uid: worldUid,
    campaign_uid: campaignUid,
    campaign_file: campaignFile,
    campaign_file_home: campaignFileRelativePath(worldUid, campaignUid),
    media_folder: MEDIA_FOLDER,
    media,
    left_out: leftOut,
    not_included:
      "The world's entries are not in this export. They stay in your world folder; the campaign refers to them.",
  };
  // Written last, since it records what the copying has copied and left out.
  await writeFile(path.join(folder, MANIFEST), `${JSON.stringify(manifest, null, 2)}\n`, { flag: "wx" });
  return { outcome: "exported", folder, mediaCopied: media.length, leftOut };
}

const refused = (detail: string) => ({ outcome: "refused", detail }) as const;
const failed = (sentence: string, error: unknown) =>
  ({ outcome: "failed", detail: `${sentence} ${messageOf(error)}` }) as const;

/**
 * Checks the campaign, then the destination, and only then makes a folder and fills it. A refusal
 * means a condition was not met; a failure carries the message of an error that was caught.
 */
export async function exportCampaignFolder(request: ExportRequest): Promise<CampaignExportAnswer> {
  const { root, campaignUid, expectedText, label, parent } = request;
  let text: string | null;
  try {
    text = await readCampaignBytes(request, campaignUid);
  } catch (error) {
    return error instanceof CampaignPathRefused
      ? refused(error.message)
      : failed("Tavro could not read the campaign file.", error);
  }
  if (text === null)
    return refused("That campaign is no longer in your world folder, so there was nothing to export.");
  // The media references came from the expected text, so a newer campaign could use files that
  // they do not name.
  if (text !== expectedText) return refused("The campaign changed while it was being exported. Try again.");
  // Joined with an empty parent, the name would be a path relative to the folder the application
  // was started in.
  if (parent.trim() === "") return refused("No folder was chosen.");

  const name = exportFolderName(label);
  // Asked before anything is made, so a bad destination leaves no trace.
  const planned = await exportDestinationProblem(root, path.join(parent, name), "folder");
  if (planned !== null) return refused(planned);
  let folder: string;
  try {
    folder = await makeFreshFolder(parent, name);
  } catch (error) {
    return failed("Tavro could not make the export folder.", error);
  }

  let answer: CampaignExportAnswer;
  try {
    // Asked again now that the folder exists, as its name may have gained a number and its real
    // place can be looked up.
    const problem = await exportDestinationProblem(root, folder, "folder");
    answer = problem === null ? await fillFolder(request, folder) : refused(problem);
  } catch (error) {
    answer = failed("Tavro could not finish the export, so the unfinished folder was removed.", error);
  }
  // Removes whatever a refusal or failure left half done. Deleting recursively is possible here
  // because this call made the folder itself, so it held nothing of the user's beforehand.
  if (answer.outcome !== "exported")
    await rm(folder, { recursive: true, force: true }).catch(() => undefined);
  return answer;
}
