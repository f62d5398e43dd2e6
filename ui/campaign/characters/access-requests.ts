/** A player chose an entry that they may not read. The game master shares it, at one of three levels, or refuses. */
import { isForTheGameMaster, linesOf, withoutPassages } from "../../../common/campaign/audience-tags.ts";
import { playerAudience } from "../../../common/campaign/audiences.ts";
import { counted } from "../../../common/display-words.ts";
import { spoilerVisible } from "../../../common/spoiler-levels.ts";
import { playerName } from "../audience/audience-choices.ts";
import { passagesFor } from "../audience/entry-projection.ts";
import { viewerOf } from "../audience/object-reach.ts";
import { type CampaignWorldFacts, detailKeys, type SourceInput, sourceInputOf } from "../campaign-world.ts";
import type { Campaign } from "../store/campaign-record.ts";
import {
  type AccessRequest,
  changeClassTable,
  type ReceivedChoice,
  type ShareLevel,
} from "../store/class-table.ts";
import { recordDisclosure } from "../store/disclosures.ts";
import { patched, replaceIn } from "../store/lists.ts";
import type { Moment } from "../store/uids.ts";
import { type AccessLevel, needsAccess } from "./access-levels.ts";
import { entryChosen, placeOfChoice } from "./class-levels.ts";

/**
 * Turns the entries of one choice into open requests, leaving out those already asked for and
 * those the player may read. It compares against the requests in the table and not those made in
 * this same call, so entryIds should come without duplicates; receiveClassChoice drops repeated
 * options before it gets here.
 */
export function addAccessRequests(
  campaign: Campaign,
  choice: ReceivedChoice,
  access: (entryId: string) => AccessLevel,
): Campaign {
  const { characterId, assignmentId, featureId } = choice;
  return changeClassTable(campaign, (table) => {
    const added = choice.entryIds.flatMap((entryId): AccessRequest[] => {
      // The uid is derived and not drawn at random: choice "sent" with entry "gate" gives
      // "sent:gate". Handling the same choice twice therefore finds its own earlier request,
      // whatever its status is by then.
      const requestUid = `${choice.receivedUid}:${entryId}`;
      // A newer choice has another receivedUid, so the second test looks for an open request on
      // the same character, feature and entry. A refused or shared one does not block, which lets
      // the player ask again with a new choice.
      const isAsked = table.requests.some(
        (other) =>
          other.requestUid === requestUid ||
          (other.status === "open" &&
            other.characterId === characterId &&
            other.featureId === featureId &&
            other.entryId === entryId),
      );
      if (isAsked || !needsAccess(access(entryId))) return [];
      const asked = { requestedBy: choice.fromPlayerUid, requestedAt: choice.receivedAt };
      return [{ requestUid, characterId, assignmentId, featureId, entryId, ...asked, status: "open" }];
    });
    return added.length === 0 ? table : { ...table, requests: [...table.requests, ...added] };
  });
}

/**
 * The request stores ids alone, so the names are looked up afresh in the facts. When the entry is
 * gone, `entry` is undefined and a caller must be ready for that; the label then falls back to a
 * sentence.
 */
export function describeAccessRequest(campaign: Campaign, request: AccessRequest, facts: CampaignWorldFacts) {
  const { characterName, where, featureLabel } = placeOfChoice(request, facts);
  const row = entryChosen(request, request.entryId, facts);
  const entry = row && sourceInputOf(row);
  return {
    playerName: playerName(campaign, request.requestedBy, "A player"),
    characterName: characterName ?? "Their character",
    where,
    featureLabel,
    entryName: entry?.label ?? "An entry no longer in your world",
    entry,
  };
}

export function shareWithPlayer(
  before: Campaign,
  playerUid: string,
  objectUid: string,
  level: ShareLevel,
  when: Moment,
): Campaign {
  // A name is remembered by `sharedAt` on the answered request, which accessFor reads, so there is
  // no disclosure to record here.
  if (level === "name") return before;
  const origin = level === "full" ? "whole-share" : "gm-access-grant";
  const campaign = recordDisclosure(before, {
    audience: playerAudience(playerUid),
    objectUid,
    capability: "view",
    origin,
    ...when,
  });
  // A whole share is kept beside the disclosure, once for each pair of player and object, and a
  // repeat keeps the first grantedAtIso. A later share at "general" returns the table as it is, so
  // it does not take an earlier whole share back.
  return changeClassTable(campaign, (table) => {
    const { wholeShares = [] } = table;
    if (
      level !== "full" ||
      wholeShares.some((one) => one.playerUid === playerUid && one.objectUid === objectUid)
    )
      return table;
    return { ...table, wholeShares: [...wholeShares, { playerUid, objectUid, grantedAtIso: when.atIso }] };
  });
}

/**
 * The share and the mark on the request end up in one returned campaign, so a caller that stores
 * it stores both. A refusal touches the request alone.
 */
export function answerAccessRequest(
  before: Campaign,
  { requestUid, requestedBy }: AccessRequest,
  answer: "refused" | { level: ShareLevel; objectUid: string },
  when: Moment,
): Campaign {
  const campaign =
    answer === "refused"
      ? before
      : shareWithPlayer(before, requestedBy, answer.objectUid, answer.level, when);
  const answered = (request: AccessRequest): AccessRequest => ({
    ...request,
    ...(answer === "refused" ? { status: "refused" } : { status: "shared", sharedAt: answer.level }),
    answeredAt: when.atIso,
  });
  // Matching on "open" as well keeps an answer already given from being overwritten by a second
  // one.
  return changeClassTable(campaign, (table) =>
    patched(table, {
      requests: replaceIn(
        table.requests,
        (one) => one.requestUid === requestUid && one.status === "open",
        answered,
      ),
    }),
  );
}

/**
 * Tells the game master, before sharing, what the player would still not get. The cases run from
 * the simplest to the most detailed, and the passages are compared for the "general" level alone.
 * With one passage for the game master, three details and nothing else held back, the result is
 * two sentences.
 */
export function keptBackFromShare(
  campaign: Campaign,
  playerUid: string,
  { spoilerLevel, body = "", fields }: SourceInput,
  level: ShareLevel,
): string[] {
  if (level === "name") return ["Everything but its name: the text, the details and any picture"];
  if (level === "full")
    return [
      "Nothing of this entry: every passage, every detail and its picture, whatever its spoiler level",
      "Only the names of other entries they have not been told about, wherever this entry lists them",
    ];
  const viewer = viewerOf(campaign, playerAudience(playerUid));
  // Above the threshold nothing is sent, so listing single passages after this would suggest that
  // the rest arrives.
  if (!spoilerVisible(spoilerLevel, viewer.threshold)) {
    return [
      "The whole entry: it is written above the spoiler level this player is read at, so a share sends nothing until you raise it in Who sees what",
    ];
  }
  // The game master's own passages are taken out first, because they have their own sentence
  // below. What remains is projected once for the player and once for the game master, and a
  // difference between the two texts means that something else is lost.
  const rest = withoutPassages(body, (line) => (isForTheGameMaster(line) ? null : [line])).text;
  const losesMore = passagesFor(rest, viewer) !== passagesFor(rest, viewerOf(campaign, { kind: "dm" }));
  const detailCount = detailKeys(fields).length;
  // Each part is either a sentence or `false`, and the filter drops the latter, so an empty list
  // means there was nothing to mention.
  const sentences = [
    linesOf(body).some(isForTheGameMaster) && "Passages marked for you alone",
    losesMore && "Passages written for someone else, or above their spoiler level",
    detailCount > 0 &&
      `Its ${counted(detailCount, "detail")} (a share sends an entry's text, not its fields)`,
  ].filter((sentence) => sentence !== false);
  return sentences.length > 0 ? sentences : ["Nothing in this entry is marked to be kept back"];
}
