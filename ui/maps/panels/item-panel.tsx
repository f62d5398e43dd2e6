/** The panel of what is selected. */
import { Button } from "../../widgets/button.tsx";
import { SelectField } from "../../widgets/select-field.tsx";
import { changeItems, findItem, moveItemInStack, moveItemsToLayer } from "../drawing/drawing-edits.ts";
import type { KnownItem } from "../drawing/drawing.ts";
import { presetOf } from "../drawing/new-items.ts";
import { deleteSelection, duplicateSelection } from "../maker/selection-edits.ts";
import { useMapEditor, useMapMakerStore } from "../maker/session-context.ts";
import { stampById } from "../picture/stamp-set.ts";
import { LabelFields, PathFields, RegionFields, ShapeFields, StampFields } from "./item-fields.tsx";
import { PanelHead, PercentField } from "./panel-fields.tsx";
import { DatedOutlines, TimeFields } from "./time-fields.tsx";

/**
 * The first word is the move that moveItemInStack understands, the second what the button says.
 */
const STACK_MOVES = [
  ["back", "Send to back"],
  ["backward", "Send backward"],
  ["forward", "Bring forward"],
  ["front", "Bring to front"],
] as const;

/**
 * There is no default case, so a new kind of item is reported by the type checker here. A stamp
 * that the set does not know is called Stamp, and a path that matches no preset is called Line.
 */
function titleOf(item: KnownItem): string {
  switch (item.kind) {
    case "shape":
      return item.shape === "rect" ? "Rectangle" : "Ellipse";
    case "stamp":
      return stampById(item.stamp)?.label ?? "Stamp";
    case "path":
      return presetOf(item)?.name ?? "Line";
    case "region":
      return "Region";
    case "label":
      return "Label";
  }
}

/**
 * Both buttons act on the editor's current selection, which is why they take no item and serve one
 * as well as many.
 */
function SelectionButtons() {
  const editor = useMapEditor();
  return (
    <>
      <Button look="quiet" size="small" onClick={() => duplicateSelection(editor)}>
        Duplicate
      </Button>
      <Button look="danger" size="small" onClick={() => deleteSelection(editor)}>
        Delete
      </Button>
    </>
  );
}

/**
 * Works for one item or several. The layers are listed in reverse of their order in the drawing,
 * on a copy, and a locked layer can be seen but not chosen. Choosing the empty entry changes
 * nothing.
 */
function LayerChoice({ tags }: { tags: string[] }) {
  const editor = useMapEditor();
  const drawing = useMapMakerStore((state) => state.drawing);
  // The set leaves each layer once. Items in layers a, a and b give a with b left over, so the
  // field shows "mixed"; items in a alone leave nothing over, and a is shown as the value.
  const [layer, ...others] = new Set(tags.map((tag) => findItem(drawing, tag)?.layer.id));
  return (
    <SelectField
      label="Layer"
      value={others.length > 0 ? undefined : layer}
      allowEmpty={others.length > 0}
      emptyLabel="mixed"
      options={drawing.layers
        .toReversed()
        .map(({ id, name, locked }) => ({ value: id, label: name, disabled: locked }))}
      onChange={(next) => next && editor.commit({ drawing: moveItemsToLayer(drawing, tags, next) })}
    />
  );
}

/**
 * Joins the fields of the item's own kind with those that every item has. Since the kind is
 * checked before each group, the fields receive an item of the matching type.
 */
export function ItemPanel({ item }: { item: KnownItem }) {
  const editor = useMapEditor();
  // Reads the drawing from the editor at the moment of the change and not from the last render, so
  // two changes in quick succession build on each other.
  const change = (part: Partial<KnownItem>) =>
    editor.replace({ drawing: changeItems(editor.get().drawing, [item.id], part) });
  return (
    <>
      <PanelHead title={titleOf(item)}>
        <SelectionButtons />
      </PanelHead>
      {item.kind === "shape" && <ShapeFields item={item} change={change} />}
      {item.kind === "stamp" && <StampFields item={item} change={change} />}
      {item.kind === "path" && <PathFields item={item} change={change} />}
      {item.kind === "region" && <RegionFields item={item} change={change} />}
      {item.kind === "label" && <LabelFields item={item} change={change} />}
      <PercentField label="Opacity" value={item.opacity} onChange={(opacity) => change({ opacity })} />
      <LayerChoice tags={[item.id]} />
      <div className="map-pair map-pair--buttons">
        {STACK_MOVES.map(([move, label]) => (
          <Button
            key={move}
            size="small"
            onClick={() => editor.commit({ drawing: moveItemInStack(editor.get().drawing, item.id, move) })}
          >
            {label}
          </Button>
        ))}
      </div>
      <TimeFields items={[item]} />
      {item.kind === "region" && <DatedOutlines item={item} change={change} />}
    </>
  );
}

/**
 * The chosen items may be of different kinds, so only what applies to all of them is offered:
 * their layer, their time, and duplicating or deleting them.
 */
export function MultiSelectionPanel({ items }: { items: KnownItem[] }) {
  return (
    <>
      <PanelHead title={`${items.length} selected`}>
        <SelectionButtons />
      </PanelHead>
      <p className="hvk-note">
        Drag to move them together. Arrow keys nudge; shift and arrow nudges further.
      </p>
      <LayerChoice tags={items.map(({ id }) => id)} />
      <TimeFields items={items} />
    </>
  );
}
