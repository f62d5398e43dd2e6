/*
 * Edits the sheet itself: its size, its base, its scale and its travel speeds. Every edit starts
 * from the drawing passed in and hands a whole drawing to the editor. The base colour goes through
 * editor.replace because it changes continuously while one picks; size and kind of base are
 * committed as single steps. Whether an uploaded picture can be the base is read from the draft of
 * the edit controller, not from the drawing.
 */
import { useEditController, useEditState } from "../../editing/form/use-edit-controller.ts";
import { SelectField } from "../../widgets/select-field.tsx";
import { resizeSheet } from "../drawing/drawing-edits.ts";
import { FLAT_COLOUR, PAPER, type MapBase, type MapDrawing, type Size } from "../drawing/drawing.ts";
import { backingPictureOf } from "../files/world-pictures.ts";
import { useMapEditor } from "../maker/session-context.ts";
import { ScaleFields, SpeedsPanel } from "./measure-panel.tsx";
import { AmountField, ColourField, PanelHead } from "./panel-fields.tsx";

/**
 * Whatever is neither paper nor colour, undefined included, becomes an image base. Between paper
 * and flat colour the chosen colour is carried over. An image base has no colour to carry, so
 * coming from one the new base starts with PAPER or FLAT_COLOUR.
 */
function baseOfKind(kind: string | undefined, before: MapBase): MapBase {
  if (kind !== "paper" && kind !== "colour") return { kind: "image" };
  return { kind, colour: before.kind !== "image" ? before.colour : kind === "paper" ? PAPER : FLAT_COLOUR };
}

export function SheetPanel({ drawing }: { drawing: MapDrawing }) {
  const editor = useMapEditor();
  const hasPicture = useEditState(
    useEditController(),
    ({ draft }) => backingPictureOf(draft, "all") !== undefined,
  );
  const { base } = drawing;
  // The drawing itself supplies the side that is not changed: a sheet of 3000 by 2000 with a width
  // of 4000 typed is resized to 4000 by 2000.
  const resize = (part: Partial<Size>) =>
    editor.commit({ drawing: resizeSheet(drawing, { ...drawing, ...part }) });
  // The picture is listed if there is one, or if the base is an image already; otherwise the field
  // would have no option for its own value. In that second case it is shown but cannot be chosen.
  const bases = [
    { value: "paper", label: "Parchment" },
    { value: "colour", label: "Flat colour" },
    ...(hasPicture || base.kind === "image"
      ? [{ value: "image", label: "Uploaded picture", disabled: !hasPicture }]
      : []),
  ];
  return (
    <>
      <PanelHead title="Sheet" />
      <p className="hvk-note">Nothing is selected. Click a shape to edit it, or change the sheet here.</p>
      <div className="map-pair">
        <AmountField
          label="Width"
          unit="px"
          min={200}
          max={12_000}
          value={drawing.width}
          onCommit={(width) => resize({ width })}
        />
        <AmountField
          label="Height"
          unit="px"
          min={200}
          max={12_000}
          value={drawing.height}
          onCommit={(height) => resize({ height })}
        />
      </div>
      <SelectField
        label="Base"
        allowEmpty={false}
        value={base.kind}
        options={bases}
        onChange={(kind) => editor.commit({ drawing: { ...drawing, base: baseOfKind(kind, base) } })}
      />
      {base.kind !== "image" && (
        <ColourField
          label={base.kind === "paper" ? "Paper colour" : "Colour"}
          value={base.colour}
          onChange={(colour) => editor.replace({ drawing: { ...drawing, base: { ...base, colour } } })}
        />
      )}
      <p className="hvk-note">
        Pins keep their place when the sheet changes size: they are stored as a fraction of the width and
        height. What is drawn stretches with the sheet.
      </p>
      <ScaleFields drawing={drawing} />
      <SpeedsPanel drawing={drawing} />
    </>
  );
}
