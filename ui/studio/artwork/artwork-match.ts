/** Suggests the entry that a picture shows, by its file name alone. */
import type { ArtworkImport, ArtworkImportRequest } from "../../../common/studio/artwork.ts";
import { entryFactsKey } from "../../../common/studio/registry.ts";
import { nameKey } from "../../ai/extraction/name-keys.ts";
import { fileNameOf } from "../../editing/assets/asset-kinds.ts";
import type { LoadedEntry } from "../../store/loaded-entry.ts";
import { foldForSearch } from "../../store/rules/folded-text.ts";
import { levenshteinSimilarity } from "../../store/rules/naming/naming.ts";
import { textsIn } from "../../store/rules/stored-values.ts";
import { memberKeyOf, nameOfRow } from "../shared/studio-entries.ts";

/**
 * The floor for a suggestion, the two band limits, and the gap the best entry needs over the
 * runner-up to count as clear.
 */
const [LOW, MEDIUM, HIGH, LEAD] = [0.35, 0.6, 0.85, 0.08];
/**
 * Tested against one whole word at a time, so "v2" and "512x512" drop out while "artisan" stays.
 */
const NOISE =
  /^(v\d+|\d+x\d+|\d+px|final|copy|draft|img|image|art|artwork|portrait|small|large|edit|edited)$/;
/**
 * These words still add to a score, but a file that shares nothing else with a text gets at most
 * 0.59 from tokenScore.
 */
const WEAK = new Set("the of a an and in on old new great little lord lady king queen".split(" "));

export interface MatchCandidate {
  type: string;
  id: string;
  name: string;
  aliases: readonly string[];
}

/**
 * Keeps the order of the members and leaves assets out. A member without a loaded row stays
 * assignable, with its id standing in as its name.
 */
export function matchCandidates(
  members: readonly { type: string; id: string }[],
  entries: readonly LoadedEntry[],
): MatchCandidate[] {
  // Rows are stored under memberKeyOf and looked up by entryFactsKey, so both must build the same
  // key for one entry.
  const rows = new Map(entries.map((row) => [memberKeyOf(row), row]));
  return members
    .filter(({ type }) => type !== "asset")
    .map(({ type, id }) => {
      const row = rows.get(entryFactsKey({ type, id }));
      return { type, id, name: row ? nameOfRow(row) : id, aliases: textsIn(row?.entry["aliases"]) };
    });
}

function tokensOf(text: string): string[] {
  // The split between a lower-case and an upper-case letter needs the original casing, so it runs
  // on the raw text: "RedDragon" becomes "Red Dragon".
  const words = foldForSearch(nameKey(text.replace(/(\p{Ll})(\p{Lu})/gu, "$1 $2"))).split(" ");
  const telling = words.filter((word) => word !== "" && !NOISE.test(word));
  // An entry may be called "Portrait".
  return telling.length > 0 ? telling : words.filter((word) => word !== "");
}

/**
 * Equal texts reach 1: for two shared words, (0.5 × 2 + 0.2 × 2) / 2 gives 0.7, and the joined
 * spelling adds 0.3.
 */
function tokenScore(file: readonly string[], text: readonly string[]): number {
  // Two empty lists would otherwise divide 0 by 0 and pass NaN on to the sorting.
  if (file.length === 0 || text.length === 0) return 0;
  // Dividing by the longer list makes surplus words on either side cost points.
  const longer = Math.max(file.length, text.length);
  const shared = text.filter((token) => file.includes(token));
  const fuzzy = text
    .map((token) => Math.max(...file.map((own) => levenshteinSimilarity(own, token))))
    .reduce((sum, best) => sum + (best >= 0.8 ? best : 0), 0);
  const score =
    (0.5 * fuzzy + 0.2 * shared.length) / longer + 0.3 * levenshteinSimilarity(file.join(""), text.join(""));
  // Likeness alone, or a common word, is never enough to call a match likely.
  return Math.min(score, shared.some((token) => !WEAK.has(token)) ? 1 : MEDIUM - 0.01);
}

/** For names that are written without spaces, or numbered. */
function variantWeights(tokens: readonly string[]): Map<string, number> {
  // "moongateplusbg2" yields itself and "moongateplusbg" at weight 1, and "moongate" at 0.85.
  const compact = tokens.join("");
  const unnumbered = compact.replace(/\d+$/, "");
  const bare = unnumbered.replace(/plus(background|bg|frame|text|shadow)$/, "");
  // Later keys overwrite earlier ones, so the order matters. Without a suffix, bare equals
  // unnumbered and ends at 1. The empty key comes last because a name of digits only is stripped
  // to nothing, which must not match a text without words.
  return new Map([
    [bare, 0.85],
    [unnumbered, 1],
    [compact, 1],
    ["", 0],
  ]);
}

/** Reads the candidates once, for a whole batch of pictures. */
export function artworkMatcher(
  candidates: readonly MatchCandidate[],
): (sourcePath: string) => ArtworkImportRequest {
  const prepared = candidates.map(({ type, id, name, aliases }) => ({
    entry: { entry_type: type, entry_id: id },
    texts: [
      { tokens: tokensOf(name), method: "name" as const, boost: 0 },
      ...aliases.map((alias) => ({ tokens: tokensOf(alias), method: "alias" as const, boost: 0.03 })),
      { tokens: tokensOf(id), method: "id" as const, boost: 0.02 },
    ],
  }));
  return (sourcePath) => {
    // The extension goes first, or "png" would count as a word of the name.
    const file = tokensOf(fileNameOf(sourcePath).replace(/\.[a-z0-9]{2,5}$/i, ""));
    const variants = variantWeights(file);
    const [best, ...others] = prepared
      .map(({ entry, texts }) =>
        texts
          .map(({ tokens, method, boost }) => {
            // A zero likeness stays zero, so the boost never turns a miss into a hit. On equal
            // scores the reduce keeps the earlier text, which puts the name before aliases and id.
            const likeness = Math.max(tokenScore(file, tokens), variants.get(tokens.join("")) ?? 0);
            return {
              ...entry,
              method,
              score: likeness && Math.round(Math.min(1, likeness + boost) * 1000) / 1000,
            };
          })
          .reduce((kept, next) => (next.score > kept.score ? next : kept)),
      )
      .filter(({ score }) => score >= LOW)
      .toSorted((one, other) => other.score - one.score)
      .slice(0, 3);
    if (!best) return { sourcePath, match: null, alts: [] };
    // With 0.9 against 0.85 the lead is 0.05, so the match is ambiguous and its band falls to
    // medium despite the high score.
    const ambiguous = others[0] !== undefined && best.score - others[0].score < LEAD;
    const band = best.score >= HIGH && !ambiguous ? "high" : best.score >= MEDIUM ? "medium" : "low";
    return {
      sourcePath,
      match: { ...best, band, ambiguous },
      alts: others.map(({ method: _method, ...alt }) => alt),
    };
  };
}

export function explainMatch(
  { match, alts }: Pick<ArtworkImport, "match" | "alts">,
  nameOf: (entry: { entry_type: string; entry_id: string }) => string,
): string {
  if (!match) return "No entry in this pack looks like this filename. Choose one, or reject the picture.";
  if (match.method === "manual") return "You chose this entry.";
  // Manual choices have returned by now, so the lookup below needs no key for them. An ambiguous
  // match without alternatives gets the general sentence.
  if (match.ambiguous && alts.length > 0) {
    return `The filename could fit ${[match, ...alts.slice(0, 2)].map(nameOf).join(" or ")}. Check it is the right one.`;
  }
  const what = { alias: "one of the entry’s other names", id: "the entry’s id", name: "the entry name" }[
    match.method
  ];
  return `Filename ${match.band === "high" ? "matches" : "partly matches"} ${what}.`;
}
