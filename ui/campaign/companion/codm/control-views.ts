/** What a Co-DM is offered. The manifest holds handles and no words, so what is not on the table goes by its place. */
import { CONTROL_VERBS, type ControlVerb } from "../../../../common/campaign/hosted/control-verbs.ts";
import type {
  ControlBoardDto,
  PressedCondition,
  SeatCapabilities,
} from "../../../../common/campaign/hosted/wire-types.ts";
import type { ProjectedScene } from "../../../../common/campaign/scenes/projected-scene.ts";
import type { SharedEncounter } from "../../../../common/campaign/shared-payload.ts";
import { MAX_CONDITION_NAME } from "../../../../common/campaign/table-words.ts";
import type { TokenControls } from "../client/table-client.ts";
import { fightRows, type FightRowView } from "../pages/encounter-view.ts";

/**
 * itemUid is whatever the verb acts on: a piece, a Scene or a combatant. It is null for verbs that
 * need no target, such as blackout and next-turn.
 */
export interface OfferedPress {
  label: string;
  verb: ControlVerb;
  itemUid: string | null;
}

/** A control that cannot be pressed is a sentence that says why. */
export type ControlOffer = OfferedPress | { absence: string };

const NO_GM_SIDE = "You are not this table’s Co-DM, so the GM’s side of it is not shown to you.";
const NOTHING_STAGED = "The GM has not put a Scene on the table yet.";
const NOT_YOURS = "The GM has kept this control for themselves.";

/**
 * CONTROL_VERBS names the one capability a verb needs. A seat without it gets the sentence in
 * place of the press, so callers never test that capability themselves.
 */
function offer(
  may: SeatCapabilities,
  label: string,
  verb: ControlVerb,
  itemUid: string | null = null,
): ControlOffer {
  return may[CONTROL_VERBS[verb].needs] ? { label, verb, itemUid } : { absence: NOT_YOURS };
}

/** The game master's screen applies no press while no Scene is on the table, so none is offered. */
function staged({ capabilities, manifest }: ControlBoardDto) {
  // Asked first, so that somebody without the GM's side is told that, and not whether a Scene is
  // live. Callers then test manifest: when it is missing, absence holds the reason.
  if (!capabilities.seesGmSide) return { absence: NO_GM_SIDE };
  return manifest?.liveSceneUid ? { may: capabilities, manifest } : { absence: NOTHING_STAGED };
}

export function stageControlsView(board: ControlBoardDto, received: ProjectedScene | null) {
  const { absence, may, manifest } = staged(board);
  if (!manifest) return { absence };
  const { itemUids, spotlightItemUid, blackout, movesWith } = manifest;
  // Takes the order of itemUids, not that of manifest.shown, because the received items are
  // matched against it by index. With pieces a, b, c, d and shown as [d, b], this gives [b, d], so
  // the first received item names b and the second names d.
  const shown = itemUids.filter((uid) => manifest.shown.includes(uid));
  // They are matched by position, which holds only while the same pieces have arrived.
  const items = received?.items.length === shown.length ? received.items : [];
  const rows = itemUids.map((itemUid, index) => {
    const onFrame = shown.includes(itemUid);
    // A piece off the frame has index -1 here, which finds no item, so it goes by its place, such
    // as “Piece 3 of 4”.
    const item = items[shown.indexOf(itemUid)];
    const name = item?.kind === "entry" ? item.shownName : undefined;
    const title = name || `Piece ${index + 1} of ${itemUids.length}`;
    const spotlit = itemUid === spotlightItemUid;
    // A piece that movesWith does not list counts as moving alone, and the note appears from two
    // pieces up.
    const moves = movesWith[itemUid] ?? 1;
    // Releasing needs no itemUid, since one piece at most is spotlit. For a piece off the frame,
    // the hint to put it there first is for a seat that may drive the live Scene; another seat
    // gets whatever offer() answers.
    const spotlight: ControlOffer = spotlit
      ? offer(may, "Release the Spotlight", "unspotlight")
      : onFrame || !may.mayDriveLiveScene
        ? offer(may, "Fill the frame with this", "spotlight", itemUid)
        : { absence: "Only a piece on the frame can fill it." };
    return {
      itemUid,
      title,
      onFrame,
      spotlit,
      show: onFrame
        ? offer(may, "Take off the frame", "hide", itemUid)
        : offer(may, "Put on the frame", "show", itemUid),
      spotlight,
      movesWithNote: moves > 1 ? `Moves ${moves} pieces` : null,
      revealConfirm: onFrame
        ? null
        : `Show “${title}” to the table? You cannot see what it is first, and they cannot unsee it.`,
    };
  });
  return {
    rows,
    onAir: `${shown.length} of ${itemUids.length} revealed`,
    numberingNote: "Pieces go by their place in the GM’s list. What they are is on the GM’s screen.",
    darkNote: blackout ? "The stage is dark. The players see nothing on it." : null,
    blackoutPress: blackout
      ? offer(may, "Bring the stage back", "lights-up")
      : offer(may, "Take the stage dark", "blackout"),
  };
}

export function sceneControlsView(board: ControlBoardDto) {
  const { absence, may, manifest } = staged(board);
  if (!manifest) return { absence };
  const rows = manifest.sceneUids.map((sceneUid, index, { length }) => {
    const onTheTable = sceneUid === manifest.liveSceneUid;
    // The live Scene says so just to a seat that may drive it; for others offer() decides, as with
    // any other Scene.
    const press: ControlOffer =
      onTheTable && may.mayDriveLiveScene
        ? { absence: "This is the Scene on the table." }
        : offer(may, "Put this Scene on the table", "switch-scene", sceneUid);
    return { sceneUid, title: `Scene ${index + 1} of ${length}`, onTheTable, press };
  });
  return { rows, numberingNote: "Scenes go by their place in the running order." };
}

/**
 * Rows count downwards, so “up” takes one from the row.
 */
const NUDGES = [
  { direction: "left", label: "Left", across: -1, down: 0 },
  { direction: "up", label: "Up", across: 0, down: -1 },
  { direction: "down", label: "Down", across: 0, down: 1 },
  { direction: "right", label: "Right", across: 1, down: 0 },
] as const;

export function boardControlsView(controls: TokenControls | null, { mayMoveAnyToken }: SeatCapabilities) {
  if (!controls?.board) return { absence: "There is no board on the table that you can move pieces on." };
  const { board, tokens } = controls;
  if (tokens.length === 0) return { absence: "There are none of the GM’s pieces on this board." };
  const rows = tokens.map((token, index) => {
    // Steps that would leave the board are dropped. On a board of 10 columns and 8 rows, a token
    // at column 0, row 7 loses left (-1) and down (8), and keeps up to (0, 6) and right to (1, 7).
    // Whether another piece stands there is not looked at.
    const nudges = (mayMoveAnyToken ? NUDGES : [])
      .map(({ across, down, ...nudge }) => ({ ...nudge, col: token.col + across, row: token.row + down }))
      .filter(({ col, row }) => col >= 0 && row >= 0 && col < board.cols && row < board.rows);
    // Cells count from 0 in the data and from 1 in the note, so column 0, row 7 reads “Column 1,
    // row 8”.
    return {
      token,
      title: `The GM’s piece ${index + 1}`,
      cellNote: `Column ${token.col + 1}, row ${token.row + 1}`,
      nudges,
      absence: nudges.length > 0 ? null : mayMoveAnyToken ? "This piece has no room to move." : NOT_YOURS,
    };
  });
  return { rows };
}

export function fightControlsView(board: ControlBoardDto, received: SharedEncounter | null) {
  const { absence, may, manifest } = staged(board);
  if (!manifest) return { absence };
  // A missing list means no fight; an empty one still counts as a fight, without rows.
  const handles = manifest.combatantUids;
  if (!handles) return { absence: "No fight is running." };
  // They are matched by position, which holds only while nobody in the fight is hidden.
  const encounter = received?.order.length === handles.length ? received : null;
  // Null when the counts differ, and then the whole list goes unnamed, since one hidden combatant
  // could shift every name after it.
  const told = encounter && fightRows(encounter);
  const rows = handles.map((handle, index) => {
    const unnamed = {
      name: `Combatant ${index + 1}`,
      side: null,
      onTurn: false,
      defeated: false,
      bar: null,
      chips: [],
    };
    const row: FightRowView = { ...(told?.[index] ?? unnamed), key: handle, mine: false };
    return { row, addCondition: offer(may, "+ Condition", "add-condition", handle) };
  });
  // -1 when nothing was received or nobody is on turn; round, acting and upNext are then all null.
  const turn = told?.findIndex(({ onTurn }) => onTurn) ?? -1;
  // The order from the turn onwards, wrapped round, with the acting combatant last. With four
  // combatants and turn 2 it runs 3, 0, 1, 2, and the first who is not defeated is up next. That
  // may be the acting one again, when all the others are down.
  const coming = told && turn >= 0 ? [...told.slice(turn + 1), ...told.slice(0, turn + 1)] : [];
  return {
    rows,
    round: encounter && turn >= 0 ? `Round ${encounter.round}` : null,
    acting: told?.[turn]?.name ?? null,
    upNext: coming.find(({ defeated }) => !defeated)?.name ?? null,
    previous: offer(may, "← Previous", "previous-turn"),
    next: offer(may, "Next turn →", "next-turn"),
    numberingNote: told
      ? null
      : "Combatants go by their place in the GM’s order of turns. Their names, and whose turn it is, are on the GM’s screen.",
  };
}

export function conditionFromInput(
  typedName: string,
  typedValue: string,
): { ok: true; condition: PressedCondition } | { ok: false; reason: string } {
  const [name, value] = [typedName.trim(), typedValue.trim()];
  if (name === "") return { ok: false, reason: "Type the condition’s name." };
  if (name.length > MAX_CONDITION_NAME)
    return { ok: false, reason: "That name is too long for a condition." };
  // An empty value passes, as do “7” and “05”, which becomes 5; “100”, “-1” and “1.5” do not.
  if (!/^\d{0,2}$/.test(value)) return { ok: false, reason: "A value is a whole number from 0 to 99." };
  // Number("") would be 0, so an empty value leaves the key out: no value and a value of 0 stay
  // different things.
  return { ok: true, condition: value === "" ? { name } : { name, value: Number(value) } };
}
