/** Preparing a fight, starting and ending it, and handing out its loot. */
import { counted } from "../../../common/display-words.ts";
import type { Campaign } from "./campaign-record.ts";
import { withCondition } from "./conditions.ts";
import type {
  Encounter,
  LootItem,
  LootRecipient,
  PreparedCombatant,
  RunningEncounter,
} from "./encounter-record.ts";
import { patched, replaceIn, withOptional } from "./lists.ts";
import { addToFight, settleHealthBar } from "./running-fight.ts";
import { addJournalLine, openSession } from "./sessions.ts";
import { type Mint, mintUid, type Moment } from "./uids.ts";
import { UNNAMED_PLAYER } from "../words.ts";

/**
 * The fallback serves a missing encounter, an empty name and a name of nothing but spaces, because
 * the trimmed text is tested and not the raw one.
 */
export function encounterName(encounter: Pick<Encounter, "name"> | null): string {
  return encounter?.name.trim() || "Untitled encounter";
}

/**
 * Null for a campaign without encounters, for an unknown uid and for no uid.
 */
export function encounterOf(campaign: Campaign, encounterUid: string | null | undefined): Encounter | null {
  return campaign.encounters?.find((encounter) => encounter.encounter_uid === encounterUid) ?? null;
}

/**
 * Does not look for an encounter with the same uid, so the caller must bring a new one. Lookups
 * would find just the first of two.
 */
export function addEncounter(campaign: Campaign, encounterUid: string, name: string): Campaign {
  const encounter = { encounter_uid: encounterUid, name, combatants: [], notes: "" };
  return { ...campaign, encounters: [...(campaign.encounters ?? []), encounter] };
}

/**
 * When `change` answers the encounter it was given, or the uid is unknown, the same campaign
 * object comes back and nothing needs saving.
 */
export function changeEncounter(
  campaign: Campaign,
  encounterUid: string,
  change: (encounter: Encounter) => Encounter,
): Campaign {
  if (!campaign.encounters) return campaign;
  const isIt = (encounter: Encounter) => encounter.encounter_uid === encounterUid;
  return patched(campaign, { encounters: replaceIn(campaign.encounters, isIt, change) });
}

/**
 * Fills in what the draft leaves out. The draft is spread last, so its own members win over the
 * defaults.
 */
export function newCombatant(
  draft: Pick<PreparedCombatant, "id" | "realName"> & Partial<PreparedCombatant>,
): PreparedCombatant {
  // The draft is cloned so that later changes to its nested values cannot reach the stored
  // combatant.
  const combatant: PreparedCombatant = {
    shownName: draft.realName,
    side: "foe",
    hiddenAtStart: false,
    healthBar: "shown",
    ...structuredClone(draft),
  };
  // Adds the conditions one by one through the same function that a running fight uses, so both
  // follow one rule for a condition that is already there.
  const conditions = (combatant.startingConditions ?? []).reduce(withCondition, []);
  return withOptional(
    { ...combatant, healthBar: settleHealthBar(combatant) },
    "startingConditions",
    conditions.length > 0 ? conditions : undefined,
  );
}

/**
 * Refuses, by answering the same campaign, while the encounter is running or a scene still points
 * to it. Call detachEncounter first to clear the scenes.
 */
export function deleteEncounter(campaign: Campaign, encounterUid: string): Campaign {
  const isInUse =
    campaign.runningEncounter?.encounter_uid === encounterUid ||
    campaign.sceneDeck.scenes.some((scene) => scene.encounterUid === encounterUid);
  if (isInUse || !encounterOf(campaign, encounterUid)) return campaign;
  // The list exists here, since encounterOf has just found the encounter in it.
  const left = campaign.encounters!.filter((encounter) => encounter.encounter_uid !== encounterUid);
  // Open loot would otherwise point to an encounter that is gone.
  const closed = campaign.lootOpen?.encounterUid === encounterUid ? closeLoot(campaign) : campaign;
  // The member goes away with the last encounter; an empty list is not kept.
  return withOptional(closed, "encounters", left.length > 0 ? left : undefined);
}

/**
 * Takes the link out of each scene that has it. The encounter itself stays.
 */
export function detachEncounter(campaign: Campaign, encounterUid: string): Campaign {
  const scenes = replaceIn(
    campaign.sceneDeck.scenes,
    (scene) => scene.encounterUid === encounterUid,
    (scene) => withOptional(scene, "encounterUid", undefined),
  );
  return patched(campaign, { sceneDeck: patched(campaign.sceneDeck, { scenes }) });
}

/** One fight runs at a time. */
export function startFight(
  campaign: Campaign,
  encounterUid: string,
  when: Moment,
  mint: Mint = mintUid,
): Campaign {
  const encounter = encounterOf(campaign, encounterUid);
  // An unknown encounter, or a fight already running, leaves the campaign as it is.
  if (!encounter || campaign.runningEncounter) return campaign;
  const empty: RunningEncounter = {
    encounter_uid: encounterUid,
    ...(when.sessionUid !== null && { session_uid: when.sessionUid }),
    round: 1,
    turnIndex: 0,
    order: [],
    delayed: [],
    log: [],
  };
  // Combatants join one at a time, so each sees the ids taken before it and gets a free one. They
  // are appended behind the first, so the turn stays at 0.
  const runningEncounter = encounter.combatants.reduce(
    (fight, prepared) => addToFight(fight, prepared),
    empty,
  );
  const line = { lineUid: mint(), atIso: when.atIso, text: `The fight “${encounterName(encounter)}” began.` };
  // Starting a fight closes the loot of the one before, whether or not all of it was given out.
  return addJournalLine({ ...closeLoot(campaign), runningEncounter }, when.sessionUid, line);
}

/**
 * The closing colon marks where the uid ends: the prefix for "a" does not match a line for "ab".
 * endFight adds the time after it, and hasFoughtTonight looks for the prefix, so both must use
 * this function.
 */
const endLineOf = (encounterUid: string): string => `fight-ended:${encounterUid}:`;

/**
 * With a session open, its journal decides. Without one, the only trace is the loot still open
 * from that fight, so this turns false once that is closed.
 */
export function hasFoughtTonight(campaign: Campaign, encounterUid: string): boolean {
  const tonight = openSession(campaign);
  if (!tonight) return campaign.lootOpen?.encounterUid === encounterUid;
  return tonight.activity.some(({ lineUid }) => lineUid.startsWith(endLineOf(encounterUid)));
}

/** Its loot and awards are open afterwards. */
export function endFight(campaign: Campaign, { atIso, sessionUid }: Moment): Campaign {
  const fight = campaign.runningEncounter;
  if (!fight) return campaign;
  const name = encounterName(encounterOf(campaign, fight.encounter_uid));
  // The fight's log is lost with the running fight, so its lines are joined into this one journal
  // text.
  const text = [`The fight “${name}” ended after ${counted(fight.round, "round")}.`, ...fight.log].join(" ");
  // The session member is left out rather than stored as null, because handOutLoot tests for
  // undefined.
  const lootOpen = { encounterUid: fight.encounter_uid, ...(sessionUid !== null && { sessionUid }) };
  const ended = { ...withOptional(campaign, "runningEncounter", undefined), lootOpen };
  return addJournalLine(ended, sessionUid, { lineUid: endLineOf(fight.encounter_uid) + atIso, atIso, text });
}

export function closeLoot(campaign: Campaign): Campaign {
  return withOptional(campaign, "lootOpen", undefined);
}

/** An entry given as null or as the empty text is unlinked; one that is not given stays. */
export function editLootItem(
  encounter: Encounter,
  itemId: string,
  { entryRef, ...texts }: Partial<Pick<LootItem, "name" | "quantity">> & { entryRef?: string | null },
): Encounter {
  if (!encounter.loot) return encounter;
  // An edit that alters nothing returns the same item, and with it the same encounter.
  const edit = (item: LootItem) =>
    withOptional(
      patched(item, texts),
      "entryRef",
      entryRef === undefined ? item.entryRef : entryRef || undefined,
    );
  return patched(encounter, { loot: replaceIn(encounter.loot, (item) => item.id === itemId, edit) });
}

/**
 * Stored rows always name a session, so null or undefined as the session finds nothing.
 */
export function lootGivenFrom(
  campaign: Campaign,
  encounterUid: string,
  sessionUid: string | null | undefined,
) {
  return (campaign.lootGiven ?? []).filter(
    (row) => row.encounterUid === encounterUid && row.sessionUid === sessionUid,
  );
}

export interface LootRow extends Omit<LootItem, "entryRef"> {
  entryName?: string;
}

/** The loot list, then what was given from it and has left it since. */
export function encounterLootRows(
  campaign: Campaign,
  encounterUid: string,
  sessionUid: string | null | undefined,
  objectNames: ReadonlyMap<string, string>,
): LootRow[] {
  // The entry reference is taken off and replaced by the entry's name. An item whose entry is not
  // in the map gets no name member at all.
  const listed = (encounterOf(campaign, encounterUid)?.loot ?? []).map(({ entryRef, ...item }) => {
    const entryName = objectNames.get(entryRef ?? "");
    return entryName === undefined ? item : { ...item, entryName };
  });
  // An item that is still listed appears once, with its present name and quantity. One deleted
  // since is shown as it was when given.
  const gone = lootGivenFrom(campaign, encounterUid, sessionUid).filter(
    ({ itemId }) => !listed.some(({ id }) => id === itemId),
  );
  return [...listed, ...gone.map(({ itemId, name, quantity }) => ({ id: itemId, name, quantity }))];
}

/**
 * A player who has left the campaign and one with a blank name both get the general word.
 */
export function recipientName(campaign: Campaign, to: LootRecipient): string {
  if (to.kind === "party") return "the party";
  return (
    campaign.players.find(({ playerUid }) => playerUid === to.playerUid)?.displayName.trim() || UNNAMED_PLAYER
  );
}

/**
 * A quantity is free text. "3" and "Potion" give "3 × Potion"; a blank quantity or "1" gives just
 * "Potion".
 */
export function lootWords({ name, quantity }: { name: string; quantity: string }): string {
  return ["", "1"].includes(quantity.trim()) ? name.trim() : `${quantity.trim()} × ${name.trim()}`;
}

export function handOutLoot(
  before: Campaign,
  items: readonly { itemId?: string; name: string; quantity: string; to: LootRecipient }[],
  atIso: string,
  mint: Mint = mintUid,
): Campaign {
  // Needs open loot that belongs to a session; otherwise the campaign comes back unchanged.
  const { encounterUid, sessionUid } = before.lootOpen ?? {};
  if (encounterUid === undefined || sessionUid === undefined) return before;
  return items.reduce((campaign, { itemId, ...item }) => {
    // Looks in the campaign built up so far, not in `before`, so an item that occurs twice in one
    // call is given once.
    const wasGiven = lootGivenFrom(campaign, encounterUid, sessionUid).some((row) => row.itemId === itemId);
    if (wasGiven || item.name.trim() === "") return campaign;
    const text = `Gave ${lootWords(item)} to ${recipientName(campaign, item.to)}.`;
    const written = addJournalLine(campaign, sessionUid, { lineUid: mint(), atIso, text });
    // Something typed in freely has no item to tick off. It is written in the journal only, and
    // can be given again.
    if (itemId === undefined) return written;
    return {
      ...written,
      lootGiven: [...(campaign.lootGiven ?? []), { encounterUid, itemId, ...item, sessionUid, atIso }],
    };
  }, before);
}
