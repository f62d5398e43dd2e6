/** The ledger of AI calls, one file a world. One that is full or cannot be understood is kept aside before it is replaced. */
import type { UsageStats } from "../../../common/ai/ai-call.ts";
import { calculateCost } from "../../../common/ai/call-pricing.ts";
import {
  LEDGER_KINDS,
  type ProvingGroundLedgerEntry,
} from "../../../common/campaign/proving-ground/ledger.ts";
import { finiteOrZero } from "../../../common/campaign/proving-ground/session.ts";
import { hasText, isFilledText, isMapping, isOneOf, messageOf } from "../../../common/unknown-values.ts";
import { yamlCompat } from "../../../common/yaml.ts";
import { largestAt, textOfNewest } from "../../base/plain-files.ts";
import { decodeUtf8Strictly } from "../../base/utf8-text.ts";
import { readEntryFileBytes } from "../../disk/world-file-access.ts";
import { WORLD_DIRNAME } from "../../formats/world-identity-file.ts";
import { inTurn, sideFileText, valueInWords, writeSideFile } from "./side-files.ts";

/**
 * appendLedger writes this number and entriesIn demands it. Raising it without converting old
 * files makes the next append set each existing ledger aside and begin an empty one.
 */
const CURRENT_VERSION = 1;
const FILE_NAME = "proving-ground-ledger.yaml";
const PATH = `${WORLD_DIRNAME}/${FILE_NAME}`;

/**
 * Returns null so that a caller can log and give up in one expression.
 */
function warn(problem: string): null {
  console.warn(`[devadidov] proving-ground-ledger: ${problem}`);
  return null;
}

/**
 * An unreadable file and one that entriesIn rejects both come out as an empty list, with a
 * warning. appendLedger must not be so lenient, because it writes afterwards.
 */
export async function listLedger(root: string): Promise<ProvingGroundLedgerEntry[]> {
  const bytes = await readEntryFileBytes(root, PATH).catch((error: unknown) =>
    warn(`read failed: ${messageOf(error)}`),
  );
  return (bytes && entriesIn(bytes)) ?? [];
}

export async function appendLedger(
  root: string,
  sent: unknown,
  largest = largestAt(PATH),
): Promise<ProvingGroundLedgerEntry[]> {
  // Nothing but these four fields is taken over, so a cost or timestamp that the caller sends is
  // ignored. Anything that is no mapping ends at the session_id error.
  const { session_id, kind, model, usage: counts } = isMapping(sent) ? sent : {};
  if (!hasText(session_id)) throw new Error("proving-ground-ledger: session_id is required");
  if (!isOneOf(LEDGER_KINDS, kind))
    throw new Error(`proving-ground-ledger: invalid kind "${valueInWords(kind)}"`);
  if (!hasText(model)) throw new Error("proving-ground-ledger: model is required");
  const usage = salvageUsage(counts);

  // Reading, adding and writing share one turn. Otherwise two appends at once would read the same
  // entries, and the later write would lose the other's call.
  return inTurn(root, PATH, async () => {
    const timestamp = new Date().toISOString();
    // A file that cannot be read at all fails the append here.
    const bytes = await readEntryFileBytes(root, PATH);
    // Null here while `bytes` is set means that a file exists but is not understood, which the
    // copy below depends on.
    const earlier = bytes && entriesIn(bytes);
    const entry = { session_id, kind, model, usage, cost_usd: calculateCost(model, usage), timestamp };
    const all: readonly ProvingGroundLedgerEntry[] = [...(earlier ?? []), entry];
    const textWith = (entries: typeof all) => sideFileText({ version: CURRENT_VERSION, entries });
    const { text, kept } = textOfNewest(all, textWith, largest);
    // The copy holds the old bytes untouched, so the new entry is not in it. It is written first:
    // if that fails, the append throws and the ledger stays as it was. Windows allows no colons in
    // file names, so a time of 10:20:30 becomes 10-20-30.
    if (bytes && (!earlier || kept.length < all.length)) {
      await writeSideFile(
        root,
        PATH.replace(/\.yaml$/, `.kept-${timestamp.replaceAll(":", "-")}.yaml`),
        bytes,
      );
    }
    await writeSideFile(root, PATH, text);
    return [...kept];
  });
}

/** Null when the file as a whole is not a ledger of ours. */
function entriesIn(bytes: Buffer): ProvingGroundLedgerEntry[] | null {
  let stored: unknown;
  try {
    // Decoding stands inside the try, so bytes that it rejects are treated like broken YAML.
    stored = yamlCompat.load(decodeUtf8Strictly(bytes, PATH));
  } catch (error) {
    return warn(`YAML parse failed: ${messageOf(error)}`);
  }
  if (!isMapping(stored)) return warn("root is not an object");
  const { version, entries } = stored;
  if (version !== CURRENT_VERSION) return warn(`unknown version ${valueInWords(version)}`);
  if (!Array.isArray(entries)) return warn("entries is not an array");
  // A rejected row becomes an empty list, which flatMap removes. One bad row thus costs only
  // itself, and the order stays.
  return entries.flatMap((row: unknown, place) => salvageEntry(row, place) ?? []);
}

function salvageEntry(row: unknown, place: number): ProvingGroundLedgerEntry | null {
  const drop = (why: string) => warn(`entry ${place} ${why}; dropped`);
  if (!isMapping(row)) return drop("is not an object");
  const { session_id, kind, model, usage, cost_usd, timestamp } = row;
  if (!isFilledText(session_id)) return drop("missing session_id");
  if (!isOneOf(LEDGER_KINDS, kind)) return drop(`has invalid kind "${valueInWords(kind)}"`);
  if (!isFilledText(model)) return drop("missing model");
  if (!isFilledText(timestamp)) return drop("missing timestamp");
  // NaN is also of type "number", hence the separate finite check. A cost of 0 is valid.
  if (typeof cost_usd !== "number" || !Number.isFinite(cost_usd) || cost_usd < 0)
    return drop("has invalid cost_usd");
  // Fields unknown to this code are not copied, so they vanish from the ledger at the next append.
  return { session_id, kind, model, usage: salvageUsage(usage), cost_usd, timestamp };
}

function salvageUsage(stored: unknown): UsageStats {
  // A negative count such as -5 becomes 0. When the usage is no mapping, all four counts are 0 and
  // the call is still recorded.
  const count = (key: keyof UsageStats) => (isMapping(stored) ? Math.max(0, finiteOrZero(stored[key])) : 0);
  return {
    input_tokens: count("input_tokens"),
    output_tokens: count("output_tokens"),
    cache_read_tokens: count("cache_read_tokens"),
    cache_creation_tokens: count("cache_creation_tokens"),
  };
}
