/** What the screens say about a pack and about what became of it. */
import { counted, inWords } from "../../common/display-words.ts";
import type { GameSystemSupport } from "../../common/packs/game-systems.ts";
import type { RelationshipImportSummary } from "../../common/packs/import.ts";
import type { MarketplacePack } from "./model/marketplace-model.ts";
import type { DownloadFailure, InstallResult, ReplacedByUpdate } from "./model/marketplace-state.ts";
import { ownValue } from "../../common/unknown-values.ts";
import { fileNameOf } from "../editing/assets/asset-kinds.ts";

export const countedEntries = (count: number): string => counted(count, "entry", "entries");

/** A day as the store writes it becomes one to read; words such as "Next spring" stay. */
export function releaseDay(label: string): string {
  // Only the day at the start is used, so "2026-02-01T09:00:00Z" becomes "1 February 2026".
  // Reading and writing both in UTC keeps the day from shifting with the reader's time zone.
  // Without a match the empty string parses to NaN, as does an impossible month such as 13, and
  // the label is returned as it came.
  const day = /^\d{4}-\d\d-\d\d/.exec(label)?.[0];
  const time = Date.parse(day ?? "");
  if (Number.isNaN(time)) return label;
  return new Date(time).toLocaleDateString("en-GB", { dateStyle: "long", timeZone: "UTC" });
}

/**
 * The tags keep this order, and a pack can carry all three. The word "Popular" is worked out even
 * for a null flag, but the null check then drops it.
 */
export function cardTags({ flag, state, thirdParty }: MarketplacePack): string[] {
  const flagged = flag === "new" ? "New" : "Popular";
  return [flag !== null && flagged, state.upcoming && "Upcoming", thirdParty && "Publisher"].filter(
    (tag) => tag !== false,
  );
}

export function cardMeta({
  state,
  updatedLabel,
  entryCount,
  categories: [category],
}: MarketplacePack): string {
  // An upcoming pack shows when it comes and not what it holds. Others show their count and the
  // first category only, as in "40 entries · Places".
  if (state.upcoming) return releaseDay(updatedLabel);
  return category ? `${countedEntries(entryCount)} · ${category}` : countedEntries(entryCount);
}

/**
 * The first match wins, so the order is the rule: a pack that is downloaded, installed and out of
 * date shows only the update.
 */
export function stateBadge({ state }: MarketplacePack): { text: string; word: string } | null {
  if (state.updateAvailable) return { text: "⤓ Update available", word: "update" };
  if (state.installation === "installed") return { text: "◈ In this world", word: "installed" };
  return state.download === "downloaded" ? { text: "✓ Downloaded", word: "downloaded" } : null;
}

export function versionText({ state, installedVersion, version }: MarketplacePack): string {
  if (state.updateAvailable && installedVersion)
    return `v${installedVersion} installed · v${version} available`;
  // Without an update the installed version goes before the offered one. This line also serves a
  // pack marked for an update whose installed version is not known.
  return `v${installedVersion ?? version}`;
}

export interface SupportLine {
  key: string;
  mark: string;
  text: string;
  muted: boolean;
}

/** Only for the game systems that this build can name. */
export function supportLines(
  systems: readonly string[],
  support: Readonly<Record<string, GameSystemSupport>>,
  names: ReadonlyMap<string, string>,
): SupportLine[] {
  const lines = systems.flatMap((key) => {
    const name = names.get(key);
    // The default for muted stands before the spread, so that supportWords can replace it with
    // true.
    return name === undefined ? [] : { key, muted: false, ...supportWords(name, ownValue(support, key)) };
  });
  if (lines.length === 0) return [];
  // The first line's key is empty; the others use the id of their game system.
  return [{ key: "", mark: "●", text: "Storytelling: every entry", muted: false }, ...lines];
}

/**
 * Having no record is not the same as having no support: then the name stands alone with its own
 * mark, and nothing is claimed. Any level besides "full" and "partial" gets the muted line.
 */
function supportWords(name: string, record: GameSystemSupport | undefined) {
  if (!record) return { mark: "◆", text: name };
  const { level, complete, of } = record;
  if (level === "full") return { mark: "●", text: `${name}: full support` };
  if (level === "partial")
    return { mark: "◐", text: `${name}: partial support (${complete} of ${of} complete)` };
  return { mark: "○", text: `${name}: no system-specific statistics`, muted: true };
}

/**
 * The key type covers every download failure and "not-removed", so a new failure kind does not
 * compile until it has a sentence here.
 */
export const DOWNLOAD_PROBLEMS: Readonly<Record<DownloadFailure | "not-removed", string>> = {
  "signed-out": "Sign in to download packs.",
  "not-configured": "The Marketplace is not set up in this copy of Tavro.",
  unreachable:
    "The download did not finish: Tavro could not reach the Marketplace. The next try goes on where this one stopped.",
  "invalid-request": "The pack was not downloaded. This Tavro cannot take a pack of this name or version.",
  "not-found": "The pack was not downloaded. The Marketplace no longer has this version.",
  unavailable:
    "The pack was not downloaded. The Marketplace does not offer it to your account at the moment.",
  "verification-failed": "The download arrived damaged and was thrown away. Download it again.",
  "disk-error":
    "The download could not be kept on this computer. Check that the disk has room, then try again.",
  "not-removed": "The download was not removed. Another program may be using its file.",
};

/** A pack knows its earlier pictures by its id alone, which another pack can have too. */
export const earlierPictures = (count: number): string =>
  `${counted(count, "picture")} that came with another pack or an earlier copy of this one`;

/**
 * There is no default case, so under strict checks a new kind of answer fails to compile until it
 * is given its words.
 */
export function installSentence({ answer, landedBeside, replacedPictures }: InstallResult): string {
  switch (answer.kind) {
    case "installed": {
      // Conditions that do not hold leave false in the list, which the filter removes before
      // joining. With both counts at 0 only the first sentence is left.
      const sentences = [
        "The pack is in this world now.",
        landedBeside > 0 &&
          `Nothing of yours was replaced: ${countedEntries(landedBeside)} landed beside your own.`,
        replacedPictures > 0 &&
          `The pack replaced ${earlierPictures(replacedPictures)}. What was there before is kept in this world’s folder, in “${fileNameOf(answer.backupDir)}”.`,
      ];
      return sentences.filter(Boolean).join(" ");
    }
    case "already-installed":
      return `Nothing was installed. This world already has version ${answer.installedVersion} of the pack.`;
    case "cache-invalid":
      return "The pack was not installed. Its download is missing or damaged; remove it in My Library and download it again.";
    // A message such as "manifest-title: No title" is told as "No title". The pattern is tied to
    // the start, so a message without that prefix stays whole.
    case "archive-invalid":
      // Before a manifest's fault the core puts the name of its rule, which is for the pack's author.
      return `The pack was not installed. ${answer.message.replace(/^manifest-[a-z-]+: /, "")}`;
    case "backup-failed":
    case "install-failed":
      return `The pack was not installed. ${answer.message}`;
    // The message stands alone here, without the claim that the pack was not installed.
    case "install-interrupted":
      return answer.message;
    case "world-unavailable":
      return "Open a world first. Packs are installed into the current world.";
    case "invalid-request":
      return "The pack was not installed. This Tavro cannot take a pack of this name or version.";
    case "unreachable":
      return "The install did not finish. Tavro could not read this world’s list of packs, or could not reach its folder.";
  }
}

/**
 * The two values come from applyUpdate: a count of 0 and a null folder each drop their sentence,
 * so an update that touched nothing of the person's says only the new version.
 */
export function updateSentence(
  packName: string,
  { toVersion, binnedEntries, othersIn }: ReplacedByUpdate & { toVersion: string },
): string {
  const sentences = [
    `This world now has version ${toVersion} of ${packName}.`,
    binnedEntries > 0 && `Your own version of ${countedEntries(binnedEntries)} is in the Bin.`,
    othersIn !== null &&
      `What it replaced besides entries is kept in this world’s folder, in “${fileNameOf(othersIn)}”.`,
  ];
  return sentences.filter(Boolean).join(" ");
}

const UNINSTALL_REFUSALS: Readonly<Record<string, string>> = {
  "not-installed": "This pack is not installed in the current world.",
  "registry-unreadable": "Nothing was removed. Tavro cannot read this world’s list of installed packs.",
  "world-unavailable": "Open a world first. Packs are uninstalled from the current world.",
};

/**
 * Reasons without an entry in the table, such as "unreachable" or "uninstall-failed", get the
 * general sentence.
 */
export function uninstallRefusal(reason: string): string {
  return ownValue(UNINSTALL_REFUSALS, reason) ?? "The pack could not be uninstalled.";
}

/** Such as "3 entries and 1 picture"; empty when there is nothing. */
export function binnedInWords(entries: number, pictures: number, relationships = 0): string {
  // Relationships are told before pictures, although they are the last parameter. Take care with
  // the order of the arguments: (3, 1, 2) means 3 entries, 1 picture and 2 relationships.
  const parts = [
    entries > 0 && countedEntries(entries),
    relationships > 0 && counted(relationships, "relationship"),
    pictures > 0 && counted(pictures, "picture"),
  ];
  return inWords(parts.filter((part) => part !== false));
}

export function relationshipSentence({
  written,
  already_present,
  dropped,
  failed,
}: RelationshipImportSummary) {
  // The added count is told even at 0, so the sentence never starts with a failure; the other
  // parts appear only above 0.
  const parts = [
    `${counted(written, "relationship")} added`,
    already_present > 0 && `${already_present} already here and left as they were`,
    dropped > 0 && `${dropped} left out because an entry they link was not imported`,
    failed > 0 && `${failed} could not be saved`,
  ];
  return `${parts.filter(Boolean).join(", ")}.`;
}
