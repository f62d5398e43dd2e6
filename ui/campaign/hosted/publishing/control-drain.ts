/** Tells a Co-DM what they may drive, and applies their presses through the writers of the game master's own. */
import { buildControlManifest } from "../../../../common/campaign/hosted/control-manifest.ts";
import type {
  ControlManifestDto,
  SessionParticipant,
} from "../../../../common/campaign/hosted/wire-types.ts";
import { isWhole } from "../../../../common/campaign/hosted/wire-values.ts";
import { isMapping } from "../../../../common/unknown-values.ts";
import { bridge } from "../../../bridge/devadidov.ts";
import { conditionNames } from "../../fights/game-system-conditions.ts";
import { changeCampaign, heldCampaign } from "../../held-campaign.ts";
import { blackoutStage, movesWith, revealOnStage, spotlightOnStage } from "../../scenes/live-stage.ts";
import type { Campaign } from "../../store/campaign-record.ts";
import { resolveCondition } from "../../store/conditions.ts";
import type { RunningEncounter } from "../../store/encounter-record.ts";
import {
  addCondition,
  changeFight,
  combatantsOf,
  nextTurn,
  previousTurn,
} from "../../store/running-fight.ts";
import { mintUid } from "../../store/uids.ts";
import { askTable } from "../answer-reading.ts";
import { shortlyBefore } from "../postbox.ts";
import {
  type ControlIntent,
  EMPTY_BOOK,
  holdCombatantHandles,
  type PostedControls,
  readControlIntents,
  whyNotAdmitted,
} from "./control-intents.ts";
import { pressesWaiting, pressStage, useStageState } from "./stage-changes.ts";
import type { Press, ShownStage } from "./stage-presses.ts";

/** That wait at once. The game master's own presses wait behind them. */
const MOST_PRESSES = 8;
/** The others stay at the table until there is room. A changed client sends thousands, and those are given up. */
const MOST_KEPT = 30;

export type ControlDrain = ReturnType<typeof createControlDrain>;

/** One for each table. */
export function createControlDrain(sessionUid: string) {
  // Uids of presses that were applied, refused or given up. Pulls may overlap, and this keeps a
  // press that comes back from being applied twice.
  const settled = new Set<string>();
  // The last manifest that was answered for, with its revisions. Presses are judged against this
  // one, not against a manifest whose post has no answer yet.
  let posted: PostedControls | null = null;
  /** Posts without an answer, which may have arrived all the same. */
  const unanswered = new Set<string>();
  // Carried from one manifest to the next, so that an unchanged fight gives the same handles and
  // therefore the same text. Newly minted handles would make every manifest look changed.
  let book = EMPTY_BOOK;
  /** Nothing older is still to be dealt with. */
  let since: string | null = null;

  function manifestOf(
    { live, scene }: ShownStage,
    { sceneDeck, runningEncounter: fight }: Campaign,
  ): ControlManifestDto {
    const combatants = fight && {
      encounterUid: fight.encounter_uid,
      combatantIds: combatantsOf(fight).map(({ id }) => id),
    };
    const held = holdCombatantHandles(book, combatants ?? null, mintUid);
    book = held.book;
    const itemUids = scene?.items.map(({ uid }) => uid) ?? [];
    return buildControlManifest({
      itemUids,
      stage: { ...live, shown: new Set(live.revealed) },
      movesWith: Object.fromEntries(itemUids.map((uid) => [uid, scene ? movesWith(scene, uid).length : 1])),
      sceneUids: sceneDeck.scenes
        .filter(({ scene_uid, status }) => status === "ready" || scene_uid === live.liveSceneUid)
        .map(({ scene_uid }) => scene_uid),
      liveSceneUid: live.liveSceneUid,
      combatantUids: held.handles,
    });
  }

  // Null for a verb that is no step of the fight, and also when the handle is no longer in the
  // book or the condition cannot be resolved. The press then changes nothing.
  function fightStep({
    verb,
    itemUid,
    condition,
  }: ControlIntent): ((fight: RunningEncounter) => RunningEncounter) | null {
    if (verb === "next-turn") return nextTurn;
    if (verb === "previous-turn") return previousTurn;
    // The manifest gave out minted handles in place of combatant ids, so the book is searched
    // backwards for the id.
    const [combatantId] = [...book.byCombatant].find(([, handle]) => handle === itemUid) ?? [];
    const resolved = condition && resolveCondition(conditionNames(), condition);
    return combatantId !== undefined && resolved
      ? (fight) => addCondition(fight, combatantId, resolved)
      : null;
  }

  function apply(intent: ControlIntent, liveSceneUid: string): void {
    const press = stagePressFor(intent, liveSceneUid);
    const step = press ? null : fightStep(intent);
    if (press) void pressStage(press);
    if (step) changeCampaign((campaign) => changeFight(campaign, step));
  }

  // Null also while the stage that is held belongs to another session, so that its controls are
  // not posted here and no press is admitted against it.
  function shownNow(): ShownStage | null {
    const { shown } = useStageState.getState();
    return shown?.live.sessionUid === sessionUid ? shown : null;
  }

  return {
    /** Only when it differs: every post makes the presses that are on their way stale. */
    async postControls(): Promise<void> {
      const shown = shownNow();
      const campaign = heldCampaign();
      if (!shown || !campaign) return;
      const manifest = manifestOf(shown, campaign);
      const text = JSON.stringify(manifest);
      // While a post is unanswered, the table may hold that one instead of the last confirmed, so
      // even a manifest equal to the confirmed one is sent again.
      if (unanswered.size === 0 && text === JSON.stringify(posted?.manifest)) return;
      unanswered.add(text);
      const answer = await askTable(
        () => bridge().campaignSessionPostControls(manifest),
        (value) =>
          isMapping(value) && isWhole(value["controlRevision"], 1) ? value["controlRevision"] : null,
      );
      if (answer.outcome !== "ok") return;
      // A single text in the set means that every post since the confirmed one was this manifest.
      // With revision 4 confirmed and the same manifest sent three times before 7 is answered,
      // presses made on 5, 6 or 7 are good. Had two different manifests gone out, 5 and 6 could be
      // the other one, and 7 alone counts.
      const firstRevision = posted && unanswered.size === 1 ? posted.revision + 1 : answer.value;
      posted = { manifest, revision: answer.value, firstRevision };
      unanswered.clear();
    },

    /** Answers false when presses may still wait at the table, which a post would make stale. */
    async drain(roster: readonly SessionParticipant[]): Promise<boolean> {
      const answer = await askTable(
        () => bridge().campaignSessionPullControlIntents(since),
        readControlIntents,
      );
      const intents = answer.outcome === "ok" ? answer.value : [];
      // Made on controls whose post has no answer yet. It waits until the next post tells which they were.
      const mustWait = (intent: ControlIntent) => intent.controlRevision > (posted?.revision ?? 0);
      const liveSceneUid = shownNow()?.live.liveSceneUid ?? null;
      const admitted = intents.filter((intent) => {
        // Left out before it is settled, so that a later pull can still admit it.
        if (mustWait(intent)) return false;
        const refusal = whyNotAdmitted(intent, { settled, liveSceneUid, posted, roster });
        // Refused presses are settled too, and at once, so that the same uid twice in one pull
        // passes once.
        settled.add(intent.intentUid);
        return refusal === null;
      });
      // With 5 waiting there is room for 3: of 10 admitted, 3 are applied and 7 kept. Of 35, 3 are
      // applied and the other 32 given up, for they stay settled.
      const room = Math.max(0, MOST_PRESSES - pressesWaiting());
      // Without a live Scene every press is refused, so the uid is present whenever this loop
      // runs.
      for (const intent of admitted.slice(0, room)) apply(intent, liveSceneUid!);
      const kept = admitted.length > MOST_KEPT ? [] : admitted.slice(room);
      for (const { intentUid } of kept) settled.delete(intentUid);
      // Moving on past a press that is kept or must wait could leave it out of the next pull.
      if (kept.length === 0 && !intents.some(mustWait))
        since = shortlyBefore(intents.at(-1)?.raisedAtIso) ?? since;
      // Presses that must wait do not make this false: they need the next post to be told apart,
      // and holding that back would leave them waiting.
      return answer.outcome !== "unreachable" && kept.length === 0;
    },
  };
}

function stagePressFor({ verb, itemUid }: ControlIntent, sceneUid: string): Press | null {
  const change = (make: Extract<Press, { kind: "change" }>["make"]): Press => ({
    kind: "change",
    sceneUid,
    make,
    byCoDm: true,
  });
  switch (verb) {
    case "show":
    case "hide":
      return change((live, scene) => revealOnStage(live, scene, itemUid ?? "", verb === "show"));
    case "spotlight":
    case "unspotlight":
      // The verb is not looked at here: the uid, or null, decides where the spotlight goes.
      return change((live, scene) => spotlightOnStage(live, scene, itemUid));
    case "blackout":
    case "lights-up":
      return change((live) => blackoutStage(live, verb === "blackout"));
    case "switch-scene":
      return { kind: "put", sceneUid: itemUid ?? "" };
    case "next-turn":
    case "previous-turn":
    case "add-condition":
      return null;
  }
}
