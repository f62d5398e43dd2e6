/** What a press would make of the stage, and what the campaign records once the table has it. Both are pure. */
import { audienceKey, EVERYONE } from "../../../../common/campaign/audiences.ts";
import { byCodeUnits } from "../../../../common/text-order.ts";
import { isMapping, isText } from "../../../../common/unknown-values.ts";
import {
  blackoutStage,
  clearedStage,
  type LiveStage,
  putSceneOnStage,
  rungIndexOf,
  type StageChange,
} from "../../scenes/live-stage.ts";
import { sceneTitle } from "../../scenes/deck-view.ts";
import type { Campaign } from "../../store/campaign-record.ts";
import { recordDisclosure } from "../../store/disclosures.ts";
import type { CampaignScene } from "../../store/scene-deck.ts";
import { addJournalLine, markScenePlayed } from "../../store/sessions.ts";

export type Press =
  | { kind: "put"; sceneUid: string }
  | {
      kind: "change";
      sceneUid: string;
      make: (live: LiveStage, scene: CampaignScene) => StageChange;
      forced?: boolean | undefined;
      /** A Co-DM's press must not send along what the game master is still writing. */
      byCoDm?: true;
    }
  | { kind: "clear" }
  /** The same stage again, because the map, the fight or what players know may have changed. */
  | { kind: "refresh" };

export interface ShownStage {
  live: LiveStage;
  /**
   * As it was when it was sent. Null between Scenes, and after a crash for one that was edited since, if this computer had
   * not kept it yet: what players have of it is not known here any more.
   */
  scene: CampaignScene | null;
}

export const isSceneUnknown = ({ live, scene }: ShownStage): boolean =>
  live.liveSceneUid !== null && scene === null;

export interface PlannedPress {
  sent: ShownStage;
  after: ShownStage;
  /** For the journal; empty for none. */
  line: string;
  lineKey: string;
  atIso: string;
}

/** Null when there is nothing to publish. */
export function planPress(
  press: Press,
  shown: ShownStage,
  { sceneDeck }: Campaign,
  atIso: string,
): PlannedPress | { refusal: string } | null {
  const { live } = shown;
  const prepared = (sceneUid: string | null) =>
    sceneDeck.scenes.find(({ scene_uid }) => scene_uid === sceneUid) ?? null;
  const planned = (sent: ShownStage, kind: string, line: string, after = sent): PlannedPress => ({
    sent,
    after,
    line,
    lineKey: [sent.live.liveSceneUid, kind, atIso].join("|"),
    atIso,
  });
  const cleared = { live: clearedStage(live), scene: null };

  switch (press.kind) {
    case "put": {
      const put = putSceneOnStage(live, sceneDeck, press.sceneUid, atIso);
      if (!put.ok) return put.because === "already-live" ? null : { refusal: put.detail };
      const scene = prepared(press.sceneUid);
      return scene && planned({ live: put.state, scene }, "put", `Put “${sceneTitle(scene)}” on the table.`);
    }
    case "change": {
      const scene = press.byCoDm ? shown.scene : prepared(live.liveSceneUid);
      if (!scene) return null;
      const { state, kind, line } = press.make(live, scene);
      // Whoever takes the stage dark means it for the Scene that was still on its way, too.
      const isForIt = live.liveSceneUid === press.sceneUid || (kind === "blackout" && state.blackout);
      return !isForIt || (state === live && !press.forced)
        ? null
        : planned({ live: state, scene }, kind, line);
    }
    case "clear": {
      const dark = { ...shown, live: blackoutStage(live, true).state };
      return live.liveSceneUid === null
        ? null
        : planned(dark, "clear", "Took everything off the table.", cleared);
    }
    case "refresh": {
      if (live.liveSceneUid !== null && !prepared(live.liveSceneUid)) return planned(cleared, "refresh", "");
      return isSceneUnknown(shown) ? null : planned(shown, "refresh", "");
    }
  }
}

/** The stage once all of these were published, one after another. */
export function stageAfter(
  presses: readonly Press[],
  shown: ShownStage,
  campaign: Campaign,
  atIso: string,
): ShownStage {
  return presses.reduce((now, press) => {
    const plan = planPress(press, now, campaign, atIso);
    return plan && "sent" in plan ? plan.after : now;
  }, shown);
}

/** The same without what the presses behind it take off the stage; the very same when they take nothing. */
export function lessenedBy(waiting: readonly Press[], plan: PlannedPress, campaign: Campaign): PlannedPress {
  const { live } = plan.after;
  const last = stageAfter(waiting, plan.after, campaign, plan.atIso).live;
  const isGone = last.liveSceneUid !== live.liveSceneUid;
  const blackout = live.blackout || isGone || last.blackout;
  const revealed = live.revealed.filter((uid) => isGone || last.revealed.includes(uid));
  if (blackout === live.blackout && revealed.length === live.revealed.length) return plan;
  const spotlightItemUid = revealed.find((uid) => uid === live.spotlightItemUid) ?? null;
  const less = { ...plan.after, live: { ...live, blackout, revealed, spotlightItemUid } };
  return { ...plan, sent: less, after: less };
}

/** Which entries the stage adds to what whom knows. Without a rung, the table is told nothing of an entry. */
function lessonsOf({ live, scene }: ShownStage) {
  const items = live.blackout ? [] : (scene?.items ?? []);
  return items.flatMap((item) => {
    if (item.kind !== "entry" || !item.andKnow || !live.revealed.includes(item.uid)) return [];
    if (!item.ladder.rungs[rungIndexOf(item, live.rungs)]) return [];
    const audiences = item.visibility?.grants.map(({ audience }) => audience) ?? [EVERYONE];
    return audiences
      .filter(({ kind }) => kind !== "dm")
      .map((audience) => ({
        key: JSON.stringify([item.uid, item.entryRef, audienceKey(audience)]),
        told: { audience, objectUid: item.entryRef },
      }));
  });
}

/** A piece teaches people at the moment it appears to them, so a grant that is taken back afterwards stays so. */
export function recordPublished(
  campaign: Campaign,
  before: ShownStage,
  { after, line, lineKey, atIso }: PlannedPress,
): Campaign {
  const { sessionUid, liveSceneUid } = after.live;
  let recorded = liveSceneUid === null ? campaign : markScenePlayed(campaign, sessionUid, liveSceneUid);
  if (line !== "") recorded = addJournalLine(recorded, sessionUid, { lineUid: lineKey, atIso, text: line });

  const taught = new Set(lessonsOf({ ...before, scene: before.scene ?? after.scene }).map(({ key }) => key));
  for (const { key, told } of lessonsOf(after)) {
    if (taught.has(key)) continue;
    const lesson = { ...told, atIso, sessionUid, capability: "view", origin: "scene-reveal" } as const;
    recorded = recordDisclosure(recorded, lesson);
  }
  return recorded;
}

/** Edits of the Scene on the table are not sent by themselves: a half-written line may still lack its tag. */
export function hasUnsentEdits(shown: ShownStage, { sceneDeck }: Campaign): boolean {
  if (isSceneUnknown(shown)) return true;
  const { scene } = shown;
  const prepared = sceneDeck.scenes.find(({ scene_uid }) => scene_uid === scene?.scene_uid);
  return (
    scene !== null && prepared !== undefined && prepared !== scene && sentParts(prepared) !== sentParts(scene)
  );
}

/**
 * The same for a Scene that has been through its file, which may hold the members in another order, and names without the
 * blanks around them.
 */
export function sentParts({ items, audio, transition }: CampaignScene): string {
  const pieces = items.map((item) => ({ ...item, andKnow: undefined, initiallyShown: undefined }));
  return JSON.stringify([pieces, audio, transition], (_, value: unknown) => {
    if (isText(value)) return value.trim();
    if (!isMapping(value)) return value;
    return Object.fromEntries(Object.entries(value).toSorted(([one], [other]) => byCodeUnits(one, other)));
  });
}
