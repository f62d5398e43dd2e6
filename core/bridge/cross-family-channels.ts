/** What the page asks that reaches beyond one kind of file: an action across several, and what follows a rename. */
import { entryCalls } from "../../common/bridge/entries.ts";
import type { CrossFamilySaveAnswer, EntryRenameFollowUpRequest } from "../../common/cross-family.ts";
import { isMapping } from "../../common/unknown-values.ts";
import { persistCrossFamilyIntent } from "../entries/cross-family/cross-family-landing.ts";
import type { CrossFamilyIntent, CrossFamilyMember } from "../saving/cross-family-types.ts";
import { withPackEntriesFollowing } from "../packs/install/tracked-entries.ts";
import { issueReadToken, type ReadTokenFamily, redeemReadToken } from "../singletons/read-tokens.ts";
import { PathEscapeError } from "../disk/world-file-access.ts";
import { withWorldTransaction } from "../disk/world-transaction.ts";
import { buildSchemaFolderMaps } from "../schemas/schema-folder-maps.ts";
import { readCrossFamilyIntentRequest } from "./save-requests.ts";
import { requireWorldRoot } from "./world-helpers.ts";
import { followEntryRename } from "../entries/entry-rename-follow-up.ts";
import { tokenOfExpectedPrior } from "../saving/singleton-save.ts";
import type { BridgeRegistry } from "./registry.ts";

export function registerCrossFamilyChannels(
  registry: BridgeRegistry,
  { dataFolder }: { dataFolder: string },
): void {
  // The order matters. The request is checked first, the page's tokens are exchanged for
  // expectations next, and only then are further members added and the whole set written, so a
  // refusal in the first two steps comes before the call that writes.
  registry.handle(entryCalls.crossFamilySaveIntent, async (described) => {
    const request = readCrossFamilyIntentRequest(described);
    if ("error" in request) return { ok: false, status: "invalid-intent", error: request.error };
    const root = requireWorldRoot();
    const exchanged = withByteTokens(root, request);
    // An intent carries no `ok`, so the presence of that key alone tells a refusal from the
    // exchanged request.
    if ("ok" in exchanged) return exchanged;
    try {
      const { typeToFolder } = await buildSchemaFolderMaps(root);
      // Whatever this step adds has to come after the page's own members, in their unchanged
      // order. Both the search for the event types below and the cut of the results count
      // positions in `request.members`, not in `intent`.
      const intent = await withPackEntriesFollowing(root, exchanged, typeToFolder);
      const outcome = await persistCrossFamilyIntent(root, intent, typeToFolder);
      if (!outcome.ok) return outcome;
      // With the event types as third of three members this gives 2, and `results[2]` holds their
      // bytes. Without such a member it gives -1, `results[-1]` is undefined, and the page gets no
      // new token.
      const landedList = request.members.findIndex(
        (member) => member.family === "singleton" && member.action.family === "event-types",
      );
      const bytes = outcome.results[landedList]?.bytes;
      return {
        ...outcome,
        // For the page's own members alone.
        results: outcome.results
          .slice(0, request.members.length)
          .map(({ bytes: _core, ...result }) => result),
        // From the bytes that were written, never from a read after them.
        readTokens:
          bytes === undefined
            ? {}
            : { "event-types": issueReadToken("event-types", root, { state: "authoritative", bytes }) },
      };
    } catch (error) {
      // Only a path that leaves the world becomes an answer about the intent. Any other error
      // rejects the call.
      if (!(error instanceof PathEscapeError)) throw error;
      return { ok: false, status: "invalid-intent", error: error.message };
    }
  });

  registry.handle(entryCalls.entryRenameFollowUp, async (described) => {
    const rename = readFollowUpRequest(described);
    // The refusal has the shape of a finished follow-up with one failure in it, so the page needs
    // no second kind of answer.
    if (!rename) {
      const reason = "the request was not understood";
      return { worldPaths: [], changed: [], failed: [{ what: "the follow-up", reason }] };
    }
    const root = requireWorldRoot();
    // The whole follow-up runs inside one world transaction, not one for each file.
    return withWorldTransaction(root, () => followEntryRename(root, rename, dataFolder));
  });
}

/**
 * The lists that a page edits whole came with a token for that read. What it stands for, the exact bytes of the read, is
 * what the disk must still hold; reading the file again now would compare a change made meanwhile with itself.
 */
function withByteTokens(
  root: string,
  request: CrossFamilyIntent,
): CrossFamilyIntent | Extract<CrossFamilySaveAnswer, { ok: false }> {
  const members: CrossFamilyMember[] = [];
  // The first token that cannot be redeemed ends the exchange, and `member` is its position in the
  // page's own list. Members without a read token pass through as they came.
  for (const [index, member] of request.members.entries()) {
    const family = readTokenFamily(member);
    if (!family) {
      members.push(member);
      continue;
    }
    const redeemed = redeemReadToken(family, root, member.expected);
    if (!redeemed.ok) return { ok: false, status: "editor-stale", error: redeemed.reason, member: index };
    // A copy is made, so the request keeps the page's tokens while the exchanged intent carries
    // the expected bytes.
    members.push({ ...member, expected: tokenOfExpectedPrior(redeemed.expected) });
  }
  return { ...request, members };
}

/**
 * A singleton names its list in its action, a list item's lifecycle names it directly, and other
 * members have none. A lifecycle on "timeline-anchors" therefore needs a token, while a singleton
 * of another family gives null and keeps its own `expected`.
 */
function readTokenFamily(member: CrossFamilyMember): ReadTokenFamily | null {
  const list =
    member.family === "singleton"
      ? member.action.family
      : member.family === "list-item-lifecycle"
        ? member.list
        : null;
  return list === "event-types" || list === "timeline-anchors" ? list : null;
}

/**
 * All four fields must be there with the right type. A missing `ambiguous` is refused rather than
 * read as false, and extra fields are dropped.
 */
function readFollowUpRequest(raw: unknown): EntryRenameFollowUpRequest | null {
  if (!isMapping(raw)) return null;
  const { type, fromId, toId, ambiguous } = raw;
  if (typeof type !== "string" || typeof fromId !== "string" || typeof toId !== "string") return null;
  return typeof ambiguous === "boolean" ? { type, fromId, toId, ambiguous } : null;
}
