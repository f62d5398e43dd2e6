/** One open map with what is in the game master's hand. The board and the panels beside it share it. */
import { useMemo, useState } from "react";
import { templateCells, type AreaTemplate } from "../../../common/campaign/board/area-templates.ts";
import { isSameCell, type Cell } from "../../../common/campaign/board/cells.ts";
import { useEditHistory } from "../../services/edit-history.ts";
import { useUndoKeys } from "../../services/undo-keys.ts";
import { keptState } from "../../store/kept-state.ts";
import { changeCampaign } from "../held-campaign.ts";
import type { BattleMap, MapPiece } from "../store/battle-maps.ts";
import { patched } from "../store/lists.ts";
import { narrateTool } from "./board-narration.ts";
import {
  applyTool,
  cancelInteraction,
  NO_INTERACTION,
  selectedToken,
  type BoardTool,
  type ToolForm,
} from "./board-tools.ts";
import { changeMap, cover, drawableGrid, uncover, updateMap } from "./map-edits.ts";
import { useLiveBoard } from "./use-live-board.ts";

const PIECES = ["tokens", "markers", "walls"] as const;
const FIRST_TEMPLATE: Omit<AreaTemplate, "origin"> = { kind: "circle", sizeFt: 20 };
/** A look at another screen leaves the note for the next marker there. */
const useToolForm = keptState<ToolForm>({ tokenName: "", tokenSide: "npc", markerNote: "" });

export function useBoard(map: BattleMap) {
  const [tool, setTool] = useState<BoardTool>("select");
  const [interaction, setInteraction] = useState(NO_INTERACTION);
  const [form, setForm] = useToolForm();
  const [template, setTemplate] = useState(FIRST_TEMPLATE);
  const live = useLiveBoard(map);
  const grid = useMemo(() => drawableGrid(map.grid), [map.grid]);

  /** The map with its tokens where the table has them. For showing only: it is never saved. */
  const drawn = useMemo(() => {
    const placed = (token: MapPiece) =>
      patched(token, { initialCell: live.cells.get(token.id) ?? token.initialCell });
    return live.cells.size === 0 ? map : updateMap(map, { tokens: map.tokens.map(placed) });
  }, [map, live.cells]);
  const { templateOrigin: origin } = interaction;
  const covered = useMemo(
    () => (origin ? templateCells({ ...template, origin }, grid) : []),
    [template, origin, grid],
  );

  const change = (make: (map: BattleMap) => BattleMap) =>
    changeCampaign((campaign) => changeMap(campaign, map.map_uid, make));
  const steps = useEditHistory(map, (earlier) => change(() => earlier));
  const [told, tell] = useState({ sentence: "" });
  const history = {
    ...steps,
    undo(): void {
      steps.undo();
      if (steps.canUndo) tell({ sentence: "Taken back." });
    },
    redo(): void {
      steps.redo();
      if (steps.canRedo) tell({ sentence: "Done again." });
    },
  };
  // What players have seen or moved since cannot be taken back.
  useUndoKeys(live.isOnTable ? null : history);

  /** From the panels. What is typed there is taken back together, and each removal alone. */
  function edit(make: (map: BattleMap) => BattleMap): void {
    const after = make(map);
    const isTyping = PIECES.every((kind) => after[kind].length === map[kind].length);
    change(make);
    history.record(map, after, isTyping ? "typing" : undefined);
  }

  function put(after: BattleMap): void {
    change(() => after);
    history.record(map, after);
  }

  /** Applies a tool at a cell and answers what is to be said of it. */
  function apply(used: BoardTool, cell: Cell): string {
    const before = { map: used === "select" ? drawn : map, interaction };
    const after = applyTool(used, before.map, cell, interaction, form);
    if (after.map !== before.map) put(after.map);
    const moved = used === "move" && selectedToken(after);
    // The table hears of a move with the next publication, unless the prepared cell is the same as before.
    if (moved && isSameCell(selectedToken(before)!.initialCell, cell)) live.putBack(moved);
    setInteraction(after.interaction);
    return narrateTool(used, cell, before, after);
  }

  function paint(used: FogTool, cells: readonly Cell[]): string {
    const painted = FOG_EDITS[used](map, cells);
    put(painted);
    return narrateTool(used, cells.at(-1)!, { map, interaction }, { map: painted, interaction });
  }

  function cancel(): string | null {
    const cancelled = cancelInteraction(interaction);
    if (cancelled) setInteraction(cancelled.interaction);
    return cancelled?.said ?? null;
  }

  return {
    map,
    drawn,
    grid,
    live,
    tool,
    interaction,
    selected: selectedToken({ map, interaction }),
    form,
    template,
    covered,
    chooseTool(next: BoardTool) {
      setTool(next);
      // A template stays: pieces are moved out of its way.
      setInteraction((now) => ({ ...now, wallStart: null, measureFrom: null, measureTo: null }));
    },
    select: (selectedTokenId: string | null) => setInteraction((now) => ({ ...now, selectedTokenId })),
    setForm,
    setTemplate,
    history,
    /** What the board is to say next, in a new object each time. */
    told,
    edit,
    apply,
    paint,
    cancel,
  };
}

export type OpenBoard = ReturnType<typeof useBoard>;

export const FOG_EDITS = { fog: uncover, "fog-cover": cover };
export type FogTool = keyof typeof FOG_EDITS;
