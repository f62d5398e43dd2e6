/**
 * What can be done with a campaign as a whole. Each reads its file afresh and acts on what it has just read: one that
 * has vanished, cannot be read or has changed is reported in plain words, and never replaced.
 */
import { type LeftOutFile, UNNAMED_CAMPAIGN } from "../../../common/campaign/campaign-files.ts";
import { counted } from "../../../common/display-words.ts";
import { LONGEST_NAME } from "../../../common/markdown-text.ts";
import { messageOf } from "../../../common/unknown-values.ts";
import { decodeCampaignFile } from "../store/campaign-file.ts";
import { type Campaign, copyCampaign, mediaReferences, newCampaign } from "../store/campaign-record.ts";
import {
  type CampaignBridge,
  type CampaignHandle,
  type CampaignSaveOutcome,
  deleteCampaign,
  listCampaigns,
  loadCampaign,
  refused,
  saveCampaign,
  type Unavailable,
} from "../store/campaign-store.ts";
import { type Mint, mintUid } from "../store/uids.ts";
import { campaignFilesSentence, isPlainSentence } from "./plain-sentences.ts";

/**
 * The name is trimmed first and then cut, so a name of spaces alone comes out empty and falls back
 * to UNNAMED_CAMPAIGN. The label is for showing and sorting; the stored name may be longer.
 */
export const campaignLabel = ({ name }: Campaign): string =>
  name.trim().slice(0, LONGEST_NAME) || UNNAMED_CAMPAIGN;
/**
 * The suffix is added after any cut, so a label already at LONGEST_NAME grows seven characters
 * past it.
 */
export const copyName = (label: string): string => `${label} (copy)`;

/**
 * The state decides which other fields exist. The label is filled in even for a campaign without a
 * name, so `named` is the way to tell a real name from the fallback.
 */
export type CampaignCard = { campaignUid: string; label: string } & (
  | { state: "readable"; named: boolean; players: number; scenes: number }
  | { state: "damaged"; detail: string }
);

/**
 * The handle belongs to the file as it was read, and saving or deleting asks for it, so the two
 * travel together.
 */
export interface Opened {
  outcome: "opened";
  handle: CampaignHandle;
  campaign: Campaign;
}

/**
 * Only the detail is reworded. The reason in `because` stays as it was, for callers that decide by
 * it.
 */
const plainly = (answer: Unavailable): Unavailable => ({
  ...answer,
  detail: campaignFilesSentence(answer.because, answer.detail),
});

/**
 * A stale answer is first turned into a refusal, so callers get the same Unavailable shape for
 * every failed save.
 */
const notSaved = (answer: Exclude<CampaignSaveOutcome, { outcome: "saved" }>) =>
  plainly(answer.outcome === "stale" ? refused(answer.detail) : answer);

export type Survey =
  | { outcome: "surveyed"; cards: CampaignCard[]; unrecognisedFiles: string[] }
  | Unavailable;

/**
 * Files are read one after another. A single unavailable answer ends the whole survey, so a
 * partial list is never passed off as complete. An unreadable file still gets a card, and one that
 * vanished between the listing and the reading is left out without a word.
 */
export async function surveyCampaigns(core: CampaignBridge): Promise<Survey> {
  const listing = await listCampaigns(core);
  if (listing.outcome !== "listed") return plainly(listing);
  const cards: CampaignCard[] = [];
  for (const campaignUid of listing.campaignUids) {
    const loaded = await loadCampaign(core, campaignUid);
    if (loaded.outcome === "unavailable") return plainly(loaded);
    if (loaded.outcome === "unreadable") {
      cards.push({
        campaignUid,
        label: "A campaign Tavro cannot read",
        state: "damaged",
        detail: loaded.detail,
      });
    } else if (loaded.outcome === "loaded") {
      const { name, players, sceneDeck } = loaded.campaign;
      // `named` looks at the raw name, because campaignLabel would already have put the fallback
      // in its place.
      const counts = { named: name.trim() !== "", players: players.length, scenes: sceneDeck.scenes.length };
      cards.push({ campaignUid, label: campaignLabel(loaded.campaign), state: "readable", ...counts });
    }
  }
  // Readable cards come before damaged ones: readable against damaged gives 0 - 1 = -1. Two of the
  // same state give 0, and the labels decide. Damaged cards share one label, so they keep the
  // order of the listing.
  cards.sort(
    (one, other) =>
      Number(one.state === "damaged") - Number(other.state === "damaged") ||
      one.label.localeCompare(other.label),
  );
  return { outcome: "surveyed", cards, unrecognisedFiles: listing.unrecognisedFiles };
}

const GONE = "That campaign is no longer in your world folder";
const UNTOUCHED = "The file is untouched";

/**
 * The wording for each purpose when the file is absent or unreadable. A null means that the detail
 * from the reading itself is shown instead.
 */
const WHEN_NOT_THERE = {
  open: {
    absent: `${GONE}. Something removed it since this list was drawn. Tavro has not made a new one in its place.`,
    unreadable: null,
  },
  copy: {
    absent: `${GONE}, so there was nothing to copy. Tavro has not made an empty one in its place.`,
    unreadable: `Tavro could not read that campaign, so it has not been copied. ${UNTOUCHED} and the original is still listed.`,
  },
  rename: {
    absent: `${GONE}, so there was nothing to rename.`,
    unreadable: `Tavro could not read that campaign, so it has not been renamed. ${UNTOUCHED}.`,
  },
  preview: { absent: `${GONE}.`, unreadable: `Tavro could not read that campaign. ${UNTOUCHED}.` },
  delete: {
    absent: `${GONE}, so there was nothing to delete.`,
    unreadable: `Tavro could not read that campaign, so it has not been deleted. ${UNTOUCHED}.`,
  },
};

/**
 * The shared first step of copying, renaming, deleting and previewing. The purpose changes only
 * the wording of a failure, not what is read.
 */
export async function openCampaignFile(
  core: CampaignBridge,
  campaignUid: string,
  purpose: keyof typeof WHEN_NOT_THERE = "open",
): Promise<Opened | Unavailable> {
  const loaded = await loadCampaign(core, campaignUid);
  if (loaded.outcome === "loaded")
    return { outcome: "opened", handle: loaded.handle, campaign: loaded.campaign };
  if (loaded.outcome === "unavailable") return plainly(loaded);
  const sentences = WHEN_NOT_THERE[purpose];
  // Both cases become a refusal, so a caller needs to test only for "opened" and can hand anything
  // else on as it is.
  return refused(loaded.outcome === "absent" ? sentences.absent : (sentences.unreadable ?? loaded.detail));
}

/**
 * Looks at the place before writing to it. The uid is newly minted, so the expected answer is
 * "absent", and that answer brings the handle the save needs.
 */
async function createFile(
  core: CampaignBridge,
  campaign: Campaign,
  copyOf?: CampaignHandle,
): Promise<Opened | Unavailable> {
  const place = await loadCampaign(core, campaign.campaign_uid);
  if (place.outcome === "unavailable") return plainly(place);
  // Loaded and unreadable both mean that a file is already there. Going on would write over it.
  if (place.outcome !== "absent") {
    return refused(
      "Tavro could not make a campaign here: the name it chose is already taken by a file it did not expect. Nothing was written. Please try again.",
    );
  }
  // A copy names its source's handle in copyOf; a new campaign has no source and names its own.
  const saved = await saveCampaign(core, place.handle, campaign, { copyOf: copyOf ?? place.handle });
  // The handle returned is the one the save gave back, not the one from the look before it, which
  // describes a place that was still empty.
  return saved.outcome === "saved" ? { outcome: "opened", handle: saved.handle, campaign } : notSaved(saved);
}

/**
 * The mint can be passed in, so a caller can decide the uid. A blank name becomes "New campaign".
 */
export function createCampaignFile(core: CampaignBridge, name: string, mint: Mint = mintUid) {
  return createFile(core, newCampaign(mint(), name.trim() || "New campaign"));
}

/**
 * Copies the campaign it is given without reading the source file again, so changes held only in
 * memory come along. A blank name becomes the source's label with the copy suffix, such as "Days
 * (copy)".
 */
export function saveAsCopy(
  core: CampaignBridge,
  { handle, campaign }: Omit<Opened, "outcome">,
  name: string,
  mint: Mint = mintUid,
) {
  return createFile(
    core,
    copyCampaign(campaign, mint(), name.trim() || copyName(campaignLabel(campaign))),
    handle,
  );
}

/**
 * Reads the source from its file first. If that fails, its answer is returned and no uid is
 * minted.
 */
export async function copyCampaignFile(
  core: CampaignBridge,
  sourceUid: string,
  name: string,
  mint: Mint = mintUid,
) {
  const source = await openCampaignFile(core, sourceUid, "copy");
  return source.outcome === "opened" ? saveAsCopy(core, source, name, mint) : source;
}

/** A blank name changes nothing. */
export function renamed(campaign: Campaign, requested: string): Campaign {
  const name = requested.trim();
  // Handing back the same object is the sign that nothing changed, and renameCampaignFile compares
  // by identity. Asking for " Days " on a campaign called "Days" therefore counts as no change.
  return name === "" || name === campaign.name ? campaign : { ...campaign, name };
}

export async function renameCampaignFile(core: CampaignBridge, campaignUid: string, name: string) {
  const opened = await openCampaignFile(core, campaignUid, "rename");
  if (opened.outcome !== "opened") return opened;
  const campaign = renamed(opened.campaign, name);
  // Without this the file would be written again with the same content.
  if (campaign === opened.campaign) return { outcome: "unchanged" } as const;
  const saved = await saveCampaign(core, opened.handle, campaign);
  return saved.outcome === "saved" ? ({ outcome: "renamed" } as const) : notSaved(saved);
}

/**
 * The file has to be read first, since the deletion needs its handle and its label. A campaign
 * that cannot be read is therefore refused and stays where it is.
 */
export async function binCampaignFile(core: CampaignBridge, campaignUid: string) {
  const opened = await openCampaignFile(core, campaignUid, "delete");
  if (opened.outcome !== "opened") return opened;
  const answer = await deleteCampaign(core, opened.handle, campaignLabel(opened.campaign));
  return answer.outcome === "deleted" ? ({ outcome: "binned" } as const) : plainly(answer);
}

/**
 * Cancelling is kept apart from failing, so that a person who changed their mind is not shown an
 * error.
 */
export type ExportResult =
  | { outcome: "exported"; folder: string; mediaCopied: number; leftOut: readonly LeftOutFile[] }
  | { outcome: "cancelled" }
  | { outcome: "not-exported"; detail: string };

/** The core's own sentence, without the system's words that may follow it. */
function notExported(detail: string): ExportResult {
  // The split leaves each full stop with its sentence. "The folder is full. ENOSPC: no space left"
  // gives two parts; the second is technical, so only "The folder is full." is kept.
  const sentences = detail.trim().split(/(?<=\.) /);
  const technical = sentences.findIndex((sentence) => !isPlainSentence(sentence));
  if (technical < 0) return { outcome: "not-exported", detail };
  // Called even when the sentences before the technical one are enough, because it also logs a
  // detail it finds technical. Its answer is used when the very first sentence is technical or the
  // detail is empty.
  const general = campaignFilesSentence("failed", detail);
  return { outcome: "not-exported", detail: sentences.slice(0, technical).join(" ") || general };
}

const NOT_RECOGNISED = "Tavro did not get an answer it recognises, so it cannot say the export finished.";

/**
 * Reads the bytes itself instead of going through loadCampaign, so that the bytes checked by
 * decoding are the very ones handed to the export. Anything thrown on the way becomes a
 * "not-exported" answer.
 */
export async function exportCampaignToFolder(
  core: CampaignBridge,
  campaignUid: string,
): Promise<ExportResult> {
  try {
    const read = await core.campaignRead(campaignUid);
    if (read.outcome === "absent") return notExported(`${GONE}.`);
    // An answer with an empty detail would leave the person with nothing to read.
    if (read.outcome !== "bytes") return notExported(read.detail || NOT_RECOGNISED);
    const decoded = decodeCampaignFile(read.bytes, read.worldUid, campaignUid);
    if (decoded.outcome !== "loaded") {
      return notExported(`Tavro could not read this campaign, so it has not been exported. ${UNTOUCHED}.`);
    }
    const { campaign } = decoded;
    const answer = await core.campaignExport(
      campaignUid,
      read.bytes,
      mediaReferences(campaign),
      campaign.name.trim(),
    );
    return answer.outcome === "exported" || answer.outcome === "cancelled"
      ? answer
      : notExported(answer.detail || NOT_RECOGNISED);
  } catch (error) {
    return notExported(messageOf(error));
  }
}

/**
 * Gives null when nothing was left out, so the caller can drop the sentence altogether.
 */
export function leftOutSentence(leftOut: readonly LeftOutFile[]): string | null {
  if (leftOut.length === 0) return null;
  // An empty array disappears when spread, so a reason without files leaves no stray words. One
  // missing file "maps/a.png" gives the single part "not in your world folder: maps/a.png".
  const part = (why: LeftOutFile["why"], words: string) => {
    const paths = leftOut.filter((file) => file.why === why).map(({ path }) => path);
    return paths.length === 0 ? [] : [`${words}: ${paths.join(", ")}`];
  };
  const parts = [
    ...part("missing", "not in your world folder"),
    ...part("not-a-world-file", "not a media file inside your world, so not copied"),
  ];
  return `${counted(leftOut.length, "file")} the campaign uses ${leftOut.length === 1 ? "is" : "are"} not included (${parts.join("; ")}).`;
}
