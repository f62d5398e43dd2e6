/** The frame of a Scene in preparation: pieces are moved, resized and turned on it, by mouse or by keys. */
import { useRef, useState, type PointerEvent } from "react";
import type { Placement } from "../../../common/campaign/table-words.ts";
import { useEditHistory } from "../../services/edit-history.ts";
import { useUndoKeys } from "../../services/undo-keys.ts";
import { letGoOfSelectedText } from "../../widgets/selected-text.ts";
import { patched } from "../store/lists.ts";
import type { CampaignScene, ScenePiece } from "../store/scene-deck.ts";
import { placeItem } from "./deck-edits.ts";
import { preparedBoxes } from "./frame-boxes.ts";
import { movedBy, placedByKey, placementDescription, resizedBy, turnedTowards } from "./placement.ts";
import { placementStyle, StageFrame } from "./stage-frame.tsx";
import { chooseItem, editScene, usePieceNames } from "./use-scene.ts";

/**
 * The position in this list is the number in a handle's `data-handle`, so the order must stay in
 * step with the handles drawn below. The signs follow the frame's axes, where y grows downwards:
 * handle 1 is right and up.
 */
const CORNERS = [
  { x: -1, y: -1 },
  { x: 1, y: -1 },
  { x: -1, y: 1 },
  { x: 1, y: 1 },
];
/**
 * The number after the last corner, 4. `draggedTo` tests for it before it looks up a corner, as
 * `CORNERS[4]` does not exist.
 */
const TURN_HANDLE = CORNERS.length;
/** What it takes above its piece, of the frame's height. */
const HANDLE_PCT = 6;

/**
 * A drag lives only in this component. The Scene is not edited until the pointer is let go, so
 * dropping the drag is enough to undo it.
 */
interface Drag {
  /**
   * The piece as it was when pressed. Each move is reckoned from its placement and not from the
   * previous move, so small errors do not add up.
   */
  item: ScenePiece;
  /** Which handle is held; null for the piece itself. */
  handle: number | null;
  /**
   * Where the press began, in percent of the frame.
   */
  from: { x: number; y: number };
  placement: Placement;
}

export function StageEditor({ scene, chosen }: { scene: CampaignScene; chosen: ScenePiece | null }) {
  const [drag, setDrag] = useState<Drag | null>(null);
  const grip = useRef<HTMLDivElement>(null);
  // The held piece is drawn where the drag has it. Without a drag the compared uid is undefined,
  // which matches no box.
  const boxes = preparedBoxes(scene, usePieceNames(), null).map((box) =>
    box.key === drag?.item.uid ? { ...box, placement: drag.placement } : box,
  );
  const history = useEditHistory({ items: scene.items }, ({ items }) =>
    editScene(scene, (now) => patched(now, { items })),
  );
  useUndoKeys(history);
  // The edit and the history entry are made from the same placement, so a new way of moving a
  // piece should go through here to be undoable. Key presses on one piece share a name; a drag
  // passes none.
  function place(item: ScenePiece, placement: Placement, name?: string): void {
    editScene(scene, (now) => placeItem(now, item.uid, placement));
    history.record({ items: scene.items }, { items: placeItem(scene, item.uid, placement).items }, name);
  }

  // Relative to the element whose handler runs, so it must be called from the frame's own
  // handlers. With the frame's left edge at 100 and a width of 800, a pointer at 300 gives x = 25.
  function pointOf({ currentTarget, clientX, clientY }: PointerEvent) {
    const { left, top, width, height } = currentTarget.getBoundingClientRect();
    return { x: ((clientX - left) / width) * 100, y: ((clientY - top) / height) * 100 };
  }

  function onPointerDown(event: PointerEvent): void {
    if (event.button !== 0) return;
    letGoOfSelectedText();
    const target = event.target as HTMLElement;
    const handle = target.dataset["handle"];
    const uid = target.closest<HTMLElement>("[data-piece]")?.dataset["piece"];
    // A handle lies outside the boxes and belongs to the chosen piece. Elsewhere the box around
    // the target names the piece; where there is none, the choice is cleared and no drag begins.
    const item = handle === undefined ? scene.items.find((one) => one.uid === uid) : chosen;
    chooseItem(item?.uid ?? null);
    if (!item) return;
    // Keeps moves and the release coming to the frame when the pointer leaves it. Otherwise a
    // release outside would leave the piece held.
    event.currentTarget.setPointerCapture(event.pointerId);
    setDrag({
      item,
      handle: handle === undefined ? null : Number(handle),
      from: pointOf(event),
      placement: item.placement,
    });
  }

  function draggedTo({ item, handle, from }: Drag, event: PointerEvent): Placement {
    const point = pointOf(event);
    const by = { x: point.x - from.x, y: point.y - from.y };
    // Returns the same object, which `onPointerUp` recognises by identity: a plain click chooses a
    // piece without an edit or a history entry.
    if (by.x === 0 && by.y === 0) return item.placement;
    if (handle === TURN_HANDLE) return turnedTowards(item.placement, point, { snaps: event.shiftKey });
    return handle === null ? movedBy(item.placement, by) : resizedBy(item.placement, CORNERS[handle]!, by);
  }

  function onPointerUp(event: PointerEvent): void {
    if (!drag) return;
    const placement = draggedTo(drag, event);
    if (placement !== drag.item.placement) place(drag.item, placement);
    setDrag(null);
    // The arrow keys are heard by the grip, so it takes the focus after a drag, without scrolling
    // the page to it.
    grip.current?.focus({ preventScroll: true });
  }

  return (
    <StageFrame
      boxes={boxes}
      data-editing
      onPointerDown={onPointerDown}
      onPointerMove={(event) => drag && setDrag({ ...drag, placement: draggedTo(drag, event) })}
      onPointerUp={onPointerUp}
      onPointerCancel={() => setDrag(null)}
    >
      {chosen && (
        <div
          ref={grip}
          className="hvk-stage__grip"
          style={placementStyle(drag?.placement ?? chosen.placement)}
          data-at-top={(drag?.placement ?? chosen.placement).yPct < HANDLE_PCT || undefined}
          role="application"
          tabIndex={0}
          aria-label={placementDescription(chosen.placement)}
          onKeyDown={(event) => {
            if (event.key === "Escape") return drag ? setDrag(null) : chooseItem(null);
            // Combinations with these modifiers are left alone, so that shortcuts are not taken
            // for moves.
            const placement =
              event.ctrlKey || event.metaKey || event.altKey ? null : placedByKey(chosen.placement, event);
            if (!placement) return;
            event.preventDefault();
            place(chosen, placement, `keys:${chosen.uid}`);
          }}
        >
          {[0, 1, 2, 3, TURN_HANDLE].map((handle) => (
            <span key={handle} data-handle={handle} />
          ))}
        </div>
      )}
    </StageFrame>
  );
}
