/*
 * Frames the inspector beside the map and decides what it shows. Panel picks the content from the
 * tool, the selected items and the selected pin, and the layers stand below it whatever the tool.
 * The frame has two more duties: it ends a run of live edits whenever a control is left or
 * clicked, and it mounts the panel anew when its subject changes.
 */
import { counted } from "../../../common/display-words.ts";
import { knownItems } from "../drawing/drawing-edits.ts";
import { useMapEditor, useMapMakerStore } from "../maker/session-context.ts";
import { useShownPins } from "../pins/shown-pins.ts";
import { ItemPanel, MultiSelectionPanel } from "./item-panel.tsx";
import { LayersPanel } from "./layers-panel.tsx";
import { MeasurePanel } from "./measure-panel.tsx";
import { PanelHead } from "./panel-fields.tsx";
import { PinPanel } from "./pin-panel.tsx";
import { SheetPanel } from "./sheet-panel.tsx";
import { BrushPanel, LetteringPanel, LinePenPanel, RegionPenPanel, StampPalette } from "./tool-panels.tsx";

export function SidePanel({ isReadOnly }: { isReadOnly: boolean }) {
  const editor = useMapEditor();
  // Blur and click bubble up in React, so these two handlers on the frame serve the controls of
  // every panel inside, and none of them has to end its own gesture.
  const end = () => editor.endGesture();
  // Used as a key: when the text changes, React discards the panel, so that half-typed text does
  // not pass from one item to the next and autofocus works again. A selected pin comes before the
  // first selected item. The stamp tool leaves the selection out, since its palette does not
  // depend on it and can stay mounted while stamps are placed.
  const subject = useMapMakerStore(
    ({ tool, selection, selectedPin }) => `${tool} ${tool === "stamp" ? "" : (selectedPin ?? selection[0])}`,
  );
  return (
    <aside
      className="hvk-pane hvk-map__side"
      aria-label="Inspector"
      inert={isReadOnly}
      onBlur={end}
      onClick={end}
    >
      <section key={subject} className="hvk-map__panel">
        <Panel />
      </section>
      <LayersPanel />
    </aside>
  );
}

function Panel() {
  const tool = useMapMakerStore((state) => state.tool);
  const drawing = useMapMakerStore((state) => state.drawing);
  const items = knownItems(
    drawing,
    useMapMakerStore((state) => state.selection),
  );
  const selectedPin = useMapMakerStore((state) => state.selectedPin);
  // The pin is looked for among the shown ones only. If the spoiler filter hides the selected pin,
  // there is no pin here, and the panel falls back as if none were selected.
  const { pins, hiddenCount } = useShownPins(useMapMakerStore((state) => state.pins));
  const pin = pins.find(({ id }) => id === selectedPin);
  // Undefined when nothing is selected, which lets the ?? below move on to the next choice.
  const selected =
    items.length > 1 ? <MultiSelectionPanel items={items} /> : items[0] && <ItemPanel item={items[0]} />;
  // The tool decides first. The line pen, the stamps and the brushes ignore the selection, the
  // region pen gives way to a selected item, and the label tool shows both. For select and pan the
  // order is pin, then items, then the sheet.
  switch (tool) {
    case "line":
      return <LinePenPanel />;
    case "region":
      return selected ?? <RegionPenPanel />;
    case "stamp":
      return <StampPalette />;
    case "label":
      return (
        <>
          <LetteringPanel />
          {selected}
        </>
      );
    case "brush":
    case "eraser":
      return <BrushPanel isEraser={tool === "eraser"} />;
    case "measure":
      return <MeasurePanel />;
    case "rect":
    case "ellipse":
      return (
        <>
          <PanelHead title={tool === "rect" ? "Rectangle" : "Ellipse"} />
          <p className="hvk-note">Drag from corner to corner. With Shift it is as wide as it is tall.</p>
        </>
      );
    case "pin":
      return pin ? (
        <PinPanel pin={pin} />
      ) : (
        <>
          <PanelHead title="Pins" />
          <p className="hvk-note">
            Click to pin a place, or press Enter and move the pin with the arrow keys. Then link it to its
            entry.
          </p>
          {hiddenCount > 0 && (
            <p className="hvk-note">{`The spoiler filter hides ${counted(hiddenCount, "pin")} of this map.`}</p>
          )}
        </>
      );
    case "select":
    case "pan":
      return pin ? <PinPanel pin={pin} /> : (selected ?? <SheetPanel drawing={drawing} />);
  }
}
