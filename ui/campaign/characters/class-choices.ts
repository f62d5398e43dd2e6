/** What players send to the table: notes, and class choices. All of it is checked here, and what fails leaves no trace. */
import type { ClassChoiceBody } from "../../../common/campaign/shared-payload.ts";
import { inWords } from "../../../common/display-words.ts";
import { groupBy } from "../../../common/groups.ts";
import { isFilledText, isMapping } from "../../../common/unknown-values.ts";
import { choiceOptions } from "../../editors/classes/class-sheet.ts";
import type { EntryRecord, LoadedEntry } from "../../store/loaded-entry.ts";
import { isValueChoice } from "../../store/rules/classes/class-data.ts";
import { answerClassChoice } from "../../store/rules/classes/classes.ts";
import { wikiLink } from "../../store/rules/wiki-links.ts";
import { playerName } from "../audience/audience-choices.ts";
import { shareSourceOf } from "../audience/share-source.ts";
import { type CampaignWorldFacts, entryLabel, sourceInputsOf } from "../campaign-world.ts";
import type { Campaign } from "../store/campaign-record.ts";
import { changeClassTable, classTableOf, type ReceivedChoice } from "../store/class-table.ts";
import { patched, replaceIn } from "../store/lists.ts";
import type { Moment } from "../store/uids.ts";
import { characterToken } from "./access-levels.ts";
import { addAccessRequests } from "./access-requests.ts";
import { entryChosen, placeOfChoice } from "./class-levels.ts";
import { choiceCandidatesForPlayer, sheetContext } from "./player-sheet.ts";

/** A value of a pick list may be a whole sentence, and what is offered must also be taken. */
const LONGEST_TEXT = 2000;
const LONGEST_LIST = 1000;

const isShortText = (value: unknown): value is string => isFilledText(value) && value.length <= LONGEST_TEXT;
/**
 * The length is tested before the items, so an overlong list is refused without walking through
 * it. An empty list passes; whether both lists may be empty is decided in parseClassChoiceBody.
 */
const isShortList = (value: unknown): value is string[] =>
  Array.isArray(value) && value.length <= LONGEST_LIST && value.every(isShortText);

/**
 * Turns text from a player into a typed body, or null for anything that does not fit, and never
 * throws for bad JSON. The result is built from the six known keys, so extra ones are not carried
 * along. It checks the shape alone; whether the tokens mean anything is for receiveClassChoice.
 */
export function parseClassChoiceBody(text: string): ClassChoiceBody | null {
  let body: unknown;
  try {
    body = JSON.parse(text);
  } catch {
    return null;
  }
  if (!isMapping(body)) return null;
  const { v, character, assignment, feature, options, values } = body;
  if (v !== 1 || !isShortText(character) || !isShortText(assignment) || !isShortText(feature)) return null;
  // A choice is answered with entries or with values, so one list may be empty, but an answer with
  // neither is no answer.
  if (!isShortList(options) || !isShortList(values) || options.length + values.length === 0) return null;
  return { v, character, assignment, feature, options, values };
}

/**
 * contributionUid is what makes repeats harmless: it becomes the materialUid of a note and the
 * receivedUid of a class choice, and both are looked up before anything is added.
 */
export interface PulledContribution {
  contributionUid: string;
  participantUid: string;
  kind: string;
  body: string;
}

/**
 * Every failed check returns the campaign unchanged and records nothing. The same contribution is
 * therefore judged again at a later pull, and may pass once the world or the roster fits it.
 */
function receiveClassChoice(
  campaign: Campaign,
  sent: PulledContribution,
  when: Moment,
  facts: CampaignWorldFacts,
): Campaign {
  const { contributionUid: receivedUid, participantUid: fromPlayerUid } = sent;
  const body = parseClassChoiceBody(sent.body);
  if (!body || classTableOf(campaign).received.some((row) => row.receivedUid === receivedUid))
    return campaign;
  const characterId = campaign.players.find(({ playerUid }) => playerUid === fromPlayerUid)?.primaryEntryUid;
  // The token is rebuilt from the character bound to the sender now. A choice sent for a character
  // the player has since given up, or with a token made for another player, does not match.
  if (characterId === undefined || body.character !== characterToken(campaign, fromPlayerUid, characterId))
    return campaign;
  const place = { characterId, assignmentId: body.assignment, featureId: body.feature };
  const { feature, isOutstanding } = placeOfChoice(place, facts);
  // The limit counts what was sent, before duplicates are removed. With a count of 2, three picks
  // are refused; a count of 0 still allows one, and two equal picks against a count of 1 are
  // refused.
  if (!feature || !isOutstanding || body.options.length + body.values.length > Math.max(1, feature.count))
    return campaign;
  const context = sheetContext(
    campaign,
    fromPlayerUid,
    facts,
    shareSourceOf(sourceInputsOf(facts.rows), campaign).source,
  );
  if (!context) return campaign;

  // A feature takes either values or entries, and the list for the other kind stays empty. A pick
  // of the wrong kind then finds no match and fails below, without a check of its own.
  const isOfValues = isValueChoice(feature);
  const allowed = isOfValues ? choiceOptions(feature, facts.ctx, facts.rows).map(({ value }) => value) : [];
  const offered = isOfValues ? [] : choiceCandidatesForPlayer(context, feature);
  const values = [...new Set(body.values)];
  const options = [...new Set(body.options)];
  // An option that was not offered to this player yields nothing, which makes the result shorter
  // than the request. Two options with one unknown give one row, 1 is less than 2, and the whole
  // choice is dropped; it is never taken in part.
  const chosen = options.flatMap(
    (option) => offered.find(({ candidate }) => candidate.option === option)?.row ?? [],
  );
  if (chosen.length < options.length || !values.every((value) => allowed.includes(value))) return campaign;

  // From here on the choice carries entry ids and not the tokens the player sent, so later steps
  // need no player sheet to read it.
  const row: ReceivedChoice = {
    receivedUid,
    fromPlayerUid,
    ...place,
    entryIds: chosen.map(({ entry }) => entry.id),
    values,
    receivedAt: when.atIso,
    sessionUid: when.sessionUid,
    status: "waiting",
  };
  // A phone offers no second answer while one waits. Who changes their mind all the same means the newest.
  const isOvertaken = (other: ReceivedChoice) =>
    other.status === "waiting" &&
    other.fromPlayerUid === fromPlayerUid &&
    other.characterId === row.characterId &&
    other.assignmentId === row.assignmentId &&
    other.featureId === row.featureId;
  const setAside = (other: ReceivedChoice): ReceivedChoice => ({
    ...other,
    status: "set-aside",
    answeredAt: when.atIso,
  });
  // The older rows are set aside before the new one is appended; the new row is waiting too and
  // would otherwise match isOvertaken itself.
  const received = changeClassTable(campaign, (table) => ({
    ...table,
    received: [...replaceIn(table.received, isOvertaken, setAside), row],
  }));
  // The ids handed to the callback are those of `chosen`, so the lookup finds a row each time.
  // Access is judged from the context built above, before this choice was stored.
  return addAccessRequests(received, row, (id) =>
    context.access(chosen.find(({ entry }) => entry.id === id)!),
  );
}

/**
 * In characters, of one player in one session: more than anybody writes in an evening. The campaign is saved whole each
 * time, and who sends without end must not make it too large for that.
 */
const MOST_KEPT = 500_000;
/** What the campaign's file holds of a note beside its text. */
const ROW_LENGTH = 300;
/** Of one player. Each is judged anew at every pull, for the world may have changed. */
const MOST_CHOICES = 50;

/** A pull takes nothing out of the postbox, so every contribution comes again and again, and counts once. */
export function applyPulledContributions(
  before: Campaign,
  sessionUid: string | null,
  contributions: readonly PulledContribution[],
  atIso: string,
  facts: CampaignWorldFacts | null,
): Campaign {
  // Starts with what the campaign holds and grows during the loop, so a note that comes twice
  // within one pull is also kept once.
  const kept = new Set(before.relayedMaterial.map(({ materialUid }) => materialUid));
  const lengths = new Map<string, number>();
  // The total as it would be with this text added. A player at 499,000 who sends 700 characters
  // reaches 499,000 + 300 + 700 = 500,000, which is still allowed; one character more is not.
  const lengthWith = (playerUid: string, text: string) =>
    (lengths.get(playerUid) ?? 0) + ROW_LENGTH + text.length;
  // Rows of other sessions are passed over, so each session gives a player the full allowance
  // again.
  for (const { fromPlayerUid, sessionUid: of, text } of before.relayedMaterial)
    if (of === sessionUid) lengths.set(fromPlayerUid, lengthWith(fromPlayerUid, text));
  const choices = groupBy(
    contributions.filter(({ kind }) => kind === "class-choice"),
    ({ participantUid }) => participantUid,
  );
  // Of 60 choices from one player the last 50 are judged and the first 10 skipped, so the list has
  // to come oldest first for these to be the newest. The set holds the objects themselves, which
  // is why `has(sent)` works below.
  const newest = new Set([...choices.values()].flatMap((own) => own.slice(-MOST_CHOICES)));
  // Each contribution is applied to the result of the one before, so of two choices for the same
  // feature in one pull the later sets the earlier aside.
  return contributions.reduce((campaign, sent) => {
    const { contributionUid: uid, participantUid: fromPlayerUid, kind, body: text } = sent;
    if (fromPlayerUid === "gm" || uid === "") return campaign;
    // Without facts a choice cannot be checked. It is passed over without a trace, so a later pull
    // that has them can still take it.
    if (kind === "class-choice")
      return facts && newest.has(sent)
        ? receiveClassChoice(campaign, sent, { atIso, sessionUid }, facts)
        : campaign;
    if (kind !== "note" && kind !== "ledger") return campaign;
    // A note over the limit is not added to `kept` and does not raise the total, so a shorter one
    // after it may still fit.
    if (kept.has(uid) || lengthWith(fromPlayerUid, text) > MOST_KEPT) return campaign;
    kept.add(uid);
    lengths.set(fromPlayerUid, lengthWith(fromPlayerUid, text));
    const material = {
      materialUid: uid,
      fromPlayerUid,
      clientOperationId: uid,
      text,
      receivedAtIso: atIso,
      kind,
      sessionUid,
    } as const;
    return { ...campaign, relayedMaterial: [...campaign.relayedMaterial, material] };
  }, before);
}

const HAS_CHANGED =
  "The class or the choice it answers has changed since it was sent, so it cannot be saved as it is.";

/**
 * Keyed by the reasons answerClassChoice gives. Three of them come down to the same thing for the
 * reader, so they share one sentence.
 */
const REFUSALS = {
  "assignment-missing": HAS_CHANGED,
  "feature-missing": HAS_CHANGED,
  "not-a-choice": HAS_CHANGED,
  "too-many": "It picks more than the choice allows, so it cannot be saved as it is.",
  "not-offered": "It picks something the choice does not offer, so it cannot be saved as it is.",
};

/** The character's row with the choice answered, ready to be saved. */
export function saveChoiceOntoCharacter(
  facts: CampaignWorldFacts,
  choice: ReceivedChoice,
): { ok: true; character: LoadedEntry } | { ok: false; because: string } {
  // Nothing is written here: the result is a new row for the caller to save, and the row in the
  // facts stays as it was.
  const { characterId, assignmentId, featureId, entryIds, values } = choice;
  const row = facts.characters.get(characterId);
  if (!row)
    return {
      ok: false,
      because: "That character is no longer in your world, so there is nothing to save it onto.",
    };
  // An empty list is left out and not passed as empty. Entries go in as wiki links, values as a
  // fresh copy.
  const answer = answerClassChoice(row.entry, facts.ctx, assignmentId, featureId, {
    ...(entryIds.length > 0 && { entries: entryIds.map((id) => wikiLink(id)) }),
    ...(values.length > 0 && { values: [...values] }),
  });
  if (!answer.ok) return { ok: false, because: REFUSALS[answer.reason] };
  // The level may have been lowered since.
  if (!placeOfChoice(choice, facts).isReached) return { ok: false, because: HAS_CHANGED };
  return { ok: true, character: { ...row, entry: answer.character as EntryRecord } };
}

/**
 * The row is found by its uid whatever its status, so a second answer replaces the first and its
 * time.
 */
export function answerReceivedChoice(
  campaign: Campaign,
  receivedUid: string,
  status: "saved" | "set-aside",
  answeredAt: string,
): Campaign {
  return changeClassTable(campaign, (table) => {
    const received = replaceIn(
      table.received,
      (row) => row.receivedUid === receivedUid,
      (row) => ({ ...row, status, answeredAt }),
    );
    return patched(table, { received });
  });
}

/**
 * Trying the save without storing its result shows whether it would work and, if not, why.
 * needsAccess looks at the character and the entries, so an open request left by another choice of
 * the same character counts as well.
 */
export function describeReceivedChoice(campaign: Campaign, row: ReceivedChoice, facts: CampaignWorldFacts) {
  const { characterName, featureLabel } = placeOfChoice(row, facts);
  const names = row.entryIds.map((id) => {
    const entry = entryChosen(row, id, facts);
    return entry ? entryLabel(entry) : "an entry no longer in your world";
  });
  const saved = saveChoiceOntoCharacter(facts, row);
  return {
    playerName: playerName(campaign, row.fromPlayerUid, "A player"),
    characterName: characterName ?? "their character",
    featureLabel,
    chosen: inWords([...names, ...row.values]),
    needsAccess: classTableOf(campaign).requests.some(
      ({ status, characterId, entryId }) =>
        status === "open" && characterId === row.characterId && row.entryIds.includes(entryId),
    ),
    cannotSave: saved.ok ? null : saved.because,
  };
}
