/**
 * A press on its way to the table. A large map takes minutes to send, and the game master goes on meanwhile: what they take
 * off must leave the players' screens at once, and nothing that is covered by then may come on, not even for a moment.
 */
import { conditionNames } from "../../fights/game-system-conditions.ts";
import { campaignWorld } from "../../campaign-world.ts";
import { heldCampaign } from "../../held-campaign.ts";
import type { BattleMap } from "../../store/battle-maps.ts";
import type { Campaign } from "../../store/campaign-record.ts";
import { replaceIn } from "../../store/lists.ts";
import type { CampaignScene } from "../../store/scene-deck.ts";
import { liveSessionOf, useTableState } from "../live-state-watch.ts";
import { boardForNow } from "./board-for-now.ts";
import { buildPublication, type BuiltStage, type StageInput } from "./publication.ts";
import {
  lessenedBy,
  type PlannedPress,
  planPress,
  type Press,
  type ShownStage,
  stageAfter,
} from "./stage-presses.ts";

/** What a press finds: the stage as the table has it, and the presses behind it. */
export interface StageLine {
  sessionUid: string;
  shown: ShownStage;
  waiting: Press[];
  /** The map as players were shown it last; the table keeps its tiles through the dark and through Scenes without a map. */
  board: BattleMap | null;
}

/** Publishes the rest of the map. */
export const SEND_MAP: Press = { kind: "refresh" };

export function campaignAt({ sessionUid }: StageLine): Campaign | null {
  const campaign = heldCampaign();
  return liveSessionOf(useTableState.getState(), campaign?.campaign_uid) === sessionUid ? campaign : null;
}

/** What a press is made from. */
export interface From extends Pick<StageInput, "campaign" | "world" | "registry"> {
  atIso: string;
  isSameWorld: () => boolean;
}

/** Of a press that has to begin anew because something came up while its pictures were on their way. */
export interface Resumed {
  /** Of a change: as it was at the press, for what was written in it since is not sent by itself. */
  scene: CampaignScene | null;
  /** As it was to be shown. What was uncovered since follows it, or a map that goes on growing would never arrive. */
  map: BattleMap | null;
}

export interface Prepared {
  plan: PlannedPress;
  input: StageInput;
  /** With all that is uncovered of the map. */
  whole: BuiltStage;
  built: BuiltStage;
}

/** What a press would have the table show as things stand now. Null when there is nothing to publish. */
export function prepare(
  own: StageLine,
  press: Press,
  from: From,
  resumed?: Resumed,
): Prepared | { refusal: string } | null {
  const { campaign, atIso } = from;
  const { sceneDeck } = campaign;
  const scenes = replaceIn(
    sceneDeck.scenes,
    ({ scene_uid }) => scene_uid === resumed?.scene?.scene_uid,
    (now) => resumed?.scene ?? now,
  );
  const asPressed = { ...campaign, sceneDeck: { ...sceneDeck, scenes } };
  const pressed = planPress(press, own.shown, asPressed, atIso);
  if (!pressed || "refusal" in pressed) return pressed;
  const plan = resumed ? lessenedBy(own.waiting, pressed, asPressed) : pressed;
  if (plan !== pressed && JSON.stringify(plan.after.live) === JSON.stringify(own.shown.live)) return null;

  const input = { ...from, conditionNames: conditionNames(), ...plan.sent };
  const whole = buildPublication(input);
  const board = boardForNow(own.sessionUid, whole, resumed?.map ?? (press === SEND_MAP ? null : own.board));
  const built = board ? buildPublication({ ...input, board }) : whole;
  return { plan, input: { ...input, board }, whole, built };
}

/** Whoever writes without a pause has a refresh waiting at any time, and what lies at the table needs only a moment. */
const LONG_MS = 1000;

export interface Meanwhile {
  /** Another Scene was chosen since, and would have to wait for all of this one's map. */
  isReplaced: () => boolean;
  /** The presses that do not wait for this one. */
  goFirst: () => Press[];
  /** It would show what must not be seen any more. `isSent`: its pictures are all at the table. */
  isOutdated: (isSent: boolean) => boolean;
  /** It has to wait. */
  isOvertaken: () => boolean;
  /** For beginning it anew. */
  again: Resumed;
}

/** Answers what has come up by the time that it is asked. */
export function watchMeanwhile(
  own: StageLine,
  press: Press,
  from: From,
  { plan, built }: Prepared,
): Meanwhile {
  const again = { scene: press.kind === "change" ? plan.sent.scene : null, map: built.map };
  const startedAt = Date.now();
  // Whoever leaves the campaign has nothing shown that they had covered before.
  let newest = from.campaign;
  const readNewest = () => (newest = campaignAt(own) ?? newest);

  // A room that is covered while a large map is on its way must not be shown, nor a piece that is hidden.
  function hasChanged(): boolean {
    const world = from.isSameWorld() && campaignWorld().loaded ? campaignWorld() : from.world;
    if (readNewest() === from.campaign && world === from.world) return false;
    const now = prepare(own, press, { ...from, campaign: newest, world }, again);
    return !now || "refusal" in now || now.built.fingerprint !== built.fingerprint;
  }
  // Nor may what comes on be seen for a moment, when it was taken off or the stage was taken dark meanwhile.
  const isLess = () => lessenedBy(own.waiting, plan, newest) !== plan;
  const isReplaced = () =>
    press.kind === "put" &&
    stageAfter(own.waiting, plan.after, newest, from.atIso).live.liveSceneUid !== press.sceneUid;
  const mayRefresh = () =>
    press === SEND_MAP || (press.kind !== "refresh" && !isLess() && Date.now() - startedAt > LONG_MS);
  const goFirst = () =>
    own.waiting.filter((one) => (one.kind === "refresh" ? mayRefresh() : goesFirst(own, one, press, newest)));

  return {
    isReplaced,
    goFirst,
    isOutdated: (isSent) => isReplaced() || isLess() || (isSent && hasChanged()),
    isOvertaken: () => readNewest() && (isReplaced() || isLess() || goFirst().length > 0),
    again,
  };
}

/**
 * Whether a press goes before one whose map is still on its way, for what is on the stage until then may have to be taken off
 * it. In the end it must make no difference.
 */
function goesFirst({ shown, waiting }: StageLine, one: Press, sending: Press, campaign: Campaign): boolean {
  if (sending.kind === "refresh") return true;
  const before = [sending, ...waiting.slice(0, waiting.indexOf(one))];
  const after = (...presses: Press[]) => stageAfter(presses, shown, campaign, "");
  return (
    after(one) !== shown &&
    JSON.stringify(after(one, ...before).live) === JSON.stringify(after(...before, one).live)
  );
}
