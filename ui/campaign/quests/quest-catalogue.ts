/** The world's quests as a campaign reads them each time. The campaign itself keeps only uids, status and ticks. */
import { counted } from "../../../common/display-words.ts";
import { recordsIn } from "../../../common/unknown-values.ts";
import type { LoadedEntry } from "../../store/loaded-entry.ts";
import { entryIdOf } from "../../store/rules/classes/class-data.ts";
import { asText } from "../../store/rules/stored-values.ts";
import { entryLabel, objectUidOf } from "../campaign-world.ts";
import type { Campaign } from "../store/campaign-record.ts";
import { firstFive } from "../words.ts";

export interface WorldQuest {
  uid: string;
  name: string;
  /**
   * Null when no story arc lists the quest.
   */
  arc: string | null;
  objectives: readonly { id: string; text: string }[];
}

export interface QuestCatalogue {
  /** The world is open, though it may be empty. */
  loaded: boolean;
  /** By uid, in the order in which they are shown. */
  quests: ReadonlyMap<string, WorldQuest>;
  /**
   * Labels of quests without a uid. They cannot be added, since a campaign refers to a quest by
   * uid.
   */
  withoutIdentity: readonly string[];
}

/**
 * Ids settle equal labels, so the order does not depend on how the entries were loaded.
 */
const byName = (one: LoadedEntry, other: LoadedEntry) =>
  entryLabel(one).localeCompare(entryLabel(other)) || one.entry.id.localeCompare(other.entry.id);

function objectivesOf({ entry }: LoadedEntry): WorldQuest["objectives"] {
  // An objective without an id goes by its text, so rewording it turns an existing tick into an
  // orphan. With neither it has an empty id and is dropped below; with an id alone it gets the
  // stock wording.
  const objectives = recordsIn(entry["objectives"]).map(({ id, description }) => {
    const text = asText(description ?? "").trim();
    return { id: asText(id ?? "") || text, text: text || "An objective without words" };
  });
  // The first of several objectives with the same id wins, because ticks are stored by id and
  // could not tell them apart.
  return objectives.filter(
    ({ id }, index) => id !== "" && objectives.findIndex((other) => other.id === id) === index,
  );
}

/**
 * Quests of story arcs come first, arcs by name and quests in each arc's own sequence; the rest
 * follow by name. The Map's insertion order carries this through to the picker and the campaign's
 * rows.
 */
export function buildQuestCatalogue(entries: readonly LoadedEntry[], loaded = true): QuestCatalogue {
  const rows = entries.filter(({ type }) => type === "quest");
  const identified = rows.filter((row) => objectUidOf(row) !== "");
  // A Map keeps the last value set for a key, so the list is reversed to let the first entry with
  // a uid win. The map by id does the same.
  const firstByUid = new Map(identified.toReversed().map((row) => [objectUidOf(row), row]));
  const firstById = new Map(identified.toReversed().map((row) => [row.entry.id, row]));
  const quests = new Map<string, WorldQuest>();
  // Ignores a step whose quest is not found, a later entry sharing a uid, and a quest already
  // placed. A quest listed in two arcs thus stays with the first of them.
  function place(row: LoadedEntry | undefined, arc: string | null): void {
    const uid = row ? objectUidOf(row) : "";
    if (row && firstByUid.get(uid) === row && !quests.has(uid))
      quests.set(uid, { uid, name: entryLabel(row), arc, objectives: objectivesOf(row) });
  }
  for (const arc of entries.filter(({ type }) => type === "story-arc").toSorted(byName)) {
    for (const step of recordsIn(arc.entry["quest_sequence"]))
      place(firstById.get(entryIdOf(step["quest_id"])), entryLabel(arc));
  }
  // Must run after the arcs, or each quest would be placed here first and lose its arc.
  for (const row of identified.toSorted(byName)) place(row, null);
  const withoutIdentity = rows
    .filter((row) => objectUidOf(row) === "")
    .toSorted(byName)
    .map(entryLabel);
  return { loaded, quests, withoutIdentity };
}

export function questsToAdd({ questLog = [] }: Campaign, { quests }: QuestCatalogue): WorldQuest[] {
  return [...quests.values()].filter(({ uid }) => !questLog.some(({ questUid }) => questUid === uid));
}

/**
 * Null means there is something to pick, or that the only quests lack an identity, which
 * `questsWithoutIdentitySentence` explains instead.
 */
export function questPickerSentence(campaign: Campaign, catalogue: QuestCatalogue): string | null {
  if (!catalogue.loaded)
    return "Your world is not open, so its quests cannot be read. Open the world this campaign uses.";
  if (catalogue.quests.size > 0)
    return questsToAdd(campaign, catalogue).length === 0
      ? "Every quest in your world is in this campaign."
      : null;
  return catalogue.withoutIdentity.length === 0
    ? "Your world has no quests yet. Write a Quest entry in your world and it can be added here."
    : null;
}

export function questsWithoutIdentitySentence({ withoutIdentity: names }: QuestCatalogue): string | null {
  if (names.length === 0) return null;
  const they = names.length === 1 ? "it was" : "they were";
  return `${counted(names.length, "quest")} cannot be added yet, because ${they} written before Tavro gave entries a permanent identity: ${firstFive(names)}.`;
}

/**
 * Without an open world there are no rows at all, so quests are not mistaken for deleted ones.
 */
export function campaignQuestRows({ questLog = [] }: Campaign, { loaded, quests }: QuestCatalogue) {
  const order = [...quests.keys()];
  // Quests gone from the world share the place after the last: with three in the catalogue, each
  // gets 3. The sort is stable, so they keep their order from the log.
  const placeOf = (uid: string) => (quests.has(uid) ? order.indexOf(uid) : order.length);
  return (loaded ? questLog : [])
    .toSorted((one, other) => placeOf(one.questUid) - placeOf(other.questUid))
    .map(({ questUid, name, status, objectivesDone, note = "", changes }) => {
      const info = quests.get(questUid) ?? null;
      const objectives = (info?.objectives ?? []).map((objective) => ({
        ...objective,
        done: objectivesDone.includes(objective.id),
      }));
      // Ticks whose objective the quest no longer has. When the quest itself is gone there is
      // nothing to compare with, so none are reported.
      const orphanTicks = info
        ? objectivesDone.filter((id) => !objectives.some((objective) => objective.id === id))
        : [];
      return {
        questUid,
        info,
        lastKnownName: name,
        status,
        objectives,
        orphanTicks,
        note,
        changeCount: changes.length,
      };
    });
}
