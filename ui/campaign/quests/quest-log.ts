/** What the party does about its quests. Each change is kept with the quest, and told in the session's journal. */
import type { Campaign } from "../store/campaign-record.ts";
import { removeFrom, replaceIn, withOptional } from "../store/lists.ts";
import type { CampaignQuest, QuestChange, QuestStatus } from "../store/play-records.ts";
import { addJournalLine, sessionOf } from "../store/sessions.ts";
import { mintUid, type Moment } from "../store/uids.ts";
import type { QuestCatalogue } from "./quest-catalogue.ts";

const questOf = (campaign: Campaign, uid: string) =>
  campaign.questLog?.find(({ questUid }) => questUid === uid);

/**
 * Replaces the quest that has the same questUid, or appends one the log does not hold yet. A
 * campaign without a questLog counts as an empty one, so the first quest creates the log.
 */
function withQuest(campaign: Campaign, quest: CampaignQuest): Campaign {
  const { questLog = [] } = campaign;
  const isNew = !questOf(campaign, quest.questUid);
  return {
    ...campaign,
    questLog: isNew
      ? [...questLog, quest]
      : replaceIn(
          questLog,
          ({ questUid }) => questUid === quest.questUid,
          () => quest,
        ),
  };
}

/**
 * Change is a bare type parameter, so the conditional runs once for each kind of QuestChange. Omit
 * on the union as a whole would keep just the keys that the kinds share, and fields such as
 * objectiveId would be lost.
 */
type Happening<Change = QuestChange> = Change extends QuestChange
  ? Omit<Change, "atIso" | "sessionUid">
  : never;

/**
 * The one place where a change is both kept and told. It appends to the quest's changes, stores
 * the quest, then adds the journal line with the same atIso, so the two can be matched by time.
 * Callers pass the quest with its new values already set.
 */
function record(
  campaign: Campaign,
  quest: CampaignQuest,
  what: Happening,
  text: string,
  { atIso, sessionUid }: Moment,
): Campaign {
  const session = sessionOf(campaign, sessionUid);
  // The sessionUid is written just when that session is found in the campaign; otherwise the key
  // is left out rather than set to undefined.
  const change = { atIso, ...(session && { sessionUid: session.sessionUid }), ...what };
  const changed = withQuest(campaign, { ...quest, changes: [...quest.changes, change] });
  return addJournalLine(changed, sessionUid, { lineUid: mintUid(), atIso, text });
}

export function addQuest(
  campaign: Campaign,
  questUid: string,
  catalogue: QuestCatalogue,
  when: Moment,
): Campaign {
  const info = catalogue.quests.get(questUid);
  // A quest unknown to the catalogue, or already in the log, gives back the same campaign object,
  // so a second pick adds neither a quest nor a journal line.
  if (!info || questOf(campaign, questUid)) return campaign;
  const quest: CampaignQuest = {
    questUid,
    name: info.name,
    status: "active",
    objectivesDone: [],
    changes: [],
  };
  return record(campaign, quest, { kind: "added" }, `Took up the quest “${info.name}”.`, when);
}

export function setQuestStatus(
  campaign: Campaign,
  questUid: string,
  to: QuestStatus,
  catalogue: QuestCatalogue,
  when: Moment,
): Campaign {
  const quest = questOf(campaign, questUid);
  if (!quest || quest.status === to) return campaign;
  // The catalogue's name comes first, then the one stored with the quest. The result is stored
  // again, so a quest whose entry has gone keeps the last name it was known by.
  const name = catalogue.quests.get(questUid)?.name ?? quest.name ?? "";
  return record(
    campaign,
    { ...quest, name, status: to },
    { kind: "status", from: quest.status, to },
    `The quest “${name}” is now ${to}.`,
    when,
  );
}

/** An objective that has left the quest can still be unticked. */
export function setObjective(
  campaign: Campaign,
  { questUid, objectiveId, done }: { questUid: string; objectiveId: string; done: boolean },
  catalogue: QuestCatalogue,
  when: Moment,
): Campaign {
  const quest = questOf(campaign, questUid);
  const info = catalogue.quests.get(questUid);
  const objective = info?.objectives.find(({ id }) => id === objectiveId);
  // Nothing changes when the tick already stands as asked, or when the quest is missing from the
  // log or the catalogue. A missing objective stops ticking but not unticking: with “ring” gone,
  // done true is refused, while done false goes on to remove the old tick.
  if (!quest || !info || quest.objectivesDone.includes(objectiveId) === done || (done && !objective))
    return campaign;
  const objectivesDone = done
    ? [...quest.objectivesDone, objectiveId]
    : quest.objectivesDone.filter((id) => id !== objectiveId);
  const words = objective ? `“${objective.text}”` : "an objective no longer on this quest";
  return record(
    campaign,
    { ...quest, name: info.name, objectivesDone },
    { kind: "objective", objectiveId, from: done ? "open" : "done", to: done ? "done" : "open" },
    `${info.name}: ${done ? "finished" : "reopened"} ${words}.`,
    when,
  );
}

export function setQuestNote(campaign: Campaign, questUid: string, note: string): Campaign {
  const quest = questOf(campaign, questUid);
  // A note of spaces alone is stored as no note; other text keeps its spaces as typed. Notes go
  // past record, so they leave no change and no journal line.
  return quest
    ? withQuest(campaign, withOptional(quest, "note", note.trim() === "" ? undefined : note))
    : campaign;
}

export function removeQuest(campaign: Campaign, uid: string): Campaign {
  // Just the questLog is touched, so journal lines already told about the quest stay. A campaign
  // without a log passes undefined through.
  return withOptional(
    campaign,
    "questLog",
    campaign.questLog && removeFrom(campaign.questLog, ({ questUid }) => questUid === uid),
  );
}
