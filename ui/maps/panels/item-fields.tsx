/** The fields that one kind of item has. */
import { useEffect, useRef } from "react";

import { Button } from "../../widgets/button.tsx";
import { humanizeLabel } from "../../widgets/labels.ts";
import { Segments } from "../../widgets/segments.tsx";
import { TextAreaField } from "../../widgets/text-area-field.tsx";
import { TextField } from "../../widgets/text-field.tsx";
import { TickBox } from "../../widgets/tick.tsx";
import { guideOf } from "../drawing/drawing-edits.ts";
import {
  DASHES,
  HATCHES,
  PAPER,
  PICTURE_STAMP,
  type LabelItem,
  type PathItem,
  type PathStyle,
  type RegionItem,
  type ShapeItem,
  type StampItem,
} from "../drawing/drawing.ts";
import { INKS, isRoute, labelSize, WASHES } from "../drawing/new-items.ts";
import { curveLabel, straightenLabel } from "../maker/selection-edits.ts";
import { useMapEditor, useMapMakerStore } from "../maker/session-context.ts";
import { LinkedEntries } from "./linked-entries.tsx";
import { AmountField, ColourField, PercentField } from "./panel-fields.tsx";

/**
 * The part handed to change holds only the fields that differ; the caller merges it into the item.
 */
export interface FieldsProps<Item> {
  item: Item;
  change: (part: Partial<Item>) => void;
}

/**
 * Keeps the exact words as the type of the values, so a control can only hand back a word from its
 * list.
 */
const choices = <Word extends string>(words: readonly Word[]) =>
  words.map((value) => ({ value, label: humanizeLabel(value) }));

/**
 * Shared by shapes and regions, and therefore typed by just the four fields that it touches. A
 * colour typed in changes the fill alone, while a picked one brings its own opacity, and both go
 * out in a single change.
 */
function AreaFields({
  item,
  change,
}: FieldsProps<Pick<ShapeItem, "fill" | "fillOpacity" | "stroke" | "strokeWidth">>) {
  return (
    <>
      <ColourField
        label="Fill"
        value={item.fill}
        swatches={WASHES}
        onChange={(fill) => change({ fill })}
        onPick={({ colour, opacity }) => change({ fill: colour, fillOpacity: opacity })}
      />
      <PercentField
        label="Strength"
        value={item.fillOpacity}
        onChange={(fillOpacity) => change({ fillOpacity })}
      />
      <ColourField
        label="Edge"
        value={item.stroke}
        swatches={INKS}
        onChange={(stroke) => change({ stroke })}
      />
      <AmountField
        label="Edge width"
        unit="px"
        max={200}
        value={item.strokeWidth}
        onCommit={(strokeWidth) => change({ strokeWidth })}
      />
    </>
  );
}

/**
 * An ellipse has no corners, so the radius is offered for rectangles only.
 */
export function ShapeFields({ item, change }: FieldsProps<ShapeItem>) {
  return (
    <>
      <AreaFields item={item} change={change} />
      {item.shape === "rect" && (
        <AmountField
          label="Corner radius"
          unit="px"
          value={item.cornerRadius}
          onCommit={(cornerRadius) => change({ cornerRadius })}
        />
      )}
    </>
  );
}

/**
 * A stamp made from a picture has no ink to choose. Mirroring is kept in the sign of scaleX, so
 * ticking turns 1.5 into -1.5 and unticking turns it back, with the size unchanged.
 */
export function StampFields({ item, change }: FieldsProps<StampItem>) {
  return (
    <>
      {!item.stamp.startsWith(PICTURE_STAMP) && (
        <ColourField label="Ink" value={item.tint} swatches={INKS} onChange={(tint) => change({ tint })} />
      )}
      <TickBox checked={item.scaleX < 0} onChange={() => change({ scaleX: -item.scaleX })}>
        Mirrored
      </TickBox>
    </>
  );
}

/**
 * The outline is an optional part of the style, and its width field decides whether it exists.
 * Without one, entering 3 gives a paper-coloured outline of width 3. With one, the old colour
 * overrides the paper and only the width is new. Entering 0 removes the outline, and its colour
 * field with it.
 */
export function PathFields({ item, change }: FieldsProps<PathItem>) {
  const { style } = item;
  const { outline } = style;
  // The style is a nested object, so it is handed on whole with the changed part laid over it.
  // Passing the part alone would drop the other style fields.
  const restyle = (part: Partial<PathStyle>) => change({ style: { ...style, ...part } });
  return (
    <>
      <ColourField
        label="Ink"
        value={style.stroke}
        swatches={INKS}
        onChange={(stroke) => restyle({ stroke })}
      />
      <div className="map-pair">
        <AmountField
          label="Width"
          unit="px"
          min={0.5}
          max={200}
          value={style.width}
          onCommit={(width) => restyle({ width })}
        />
        <AmountField
          label="Outline"
          unit="px"
          max={200}
          value={outline?.width ?? 0}
          onCommit={(width) =>
            restyle({ outline: width > 0 ? { stroke: PAPER, ...outline, width } : undefined })
          }
        />
      </div>
      {outline && (
        <ColourField
          label="Outline colour"
          value={outline.stroke}
          onChange={(stroke) => restyle({ outline: { ...outline, stroke } })}
        />
      )}
      <Segments
        label="Dash"
        value={style.dash}
        options={choices(DASHES)}
        onChange={(dash) => restyle({ dash })}
      />
      <div className="map-pair">
        <TickBox checked={item.smooth} onChange={(smooth) => change({ smooth })}>
          Smooth
        </TickBox>
        <TickBox
          checked={item.closed}
          disabled={item.points.length < 3}
          onChange={(closed) => change({ closed })}
        >
          Closed
        </TickBox>
        <TickBox checked={style.double} onChange={(double) => restyle({ double })}>
          Double
        </TickBox>
        <TickBox checked={style.taper} onChange={(taper) => restyle({ taper })}>
          Tapered
        </TickBox>
      </div>
      <TickBox checked={isRoute(item)} onChange={(route) => change({ route })}>
        Journeys can go this way
      </TickBox>
    </>
  );
}

/**
 * The name is also handed to the linked entries, and whatever they change goes straight into the
 * region. The hatching labels are looked up by value, so a new kind of hatching needs a word in
 * that table too.
 */
export function RegionFields({ item, change }: FieldsProps<RegionItem>) {
  return (
    <>
      <TextField label="Name" value={item.label} onChange={(label) => change({ label })} />
      <LinkedEntries linked={item} label={item.label} onChange={change} />
      <AreaFields item={item} change={change} />
      <Segments
        label="Dash"
        value={item.dash}
        options={choices(DASHES)}
        onChange={(dash) => change({ dash })}
      />
      <Segments
        label="Hatching"
        value={item.hatch}
        options={HATCHES.map((value) => ({
          value,
          label: { none: "Plain", lines: "Hatched", cross: "Crossed" }[value],
        }))}
        onChange={(hatch) => change({ hatch })}
      />
      <TickBox checked={item.smooth} onChange={(smooth) => change({ smooth })}>
        Smooth
      </TickBox>
    </>
  );
}

/**
 * The keys are fields of the label that are either on or off. Being constant, they let each tick
 * box read and write its field by key.
 */
const MANNERS = [
  ["bold", "Bold"],
  ["italic", "Italic"],
  ["uppercase", "Capitals"],
  ["halo", "Halo"],
] as const;

/**
 * A label may follow a guide line or stand straight, and the button turns one into the other. The
 * place along the guide is stored in percent, while the field works in shares of one: a missing
 * offset shows as 0.5, and a share of 0.375 is stored as 38. A new size goes through labelSize,
 * which supplies the fields to change.
 */
export function LabelFields({ item, change }: FieldsProps<LabelItem>) {
  const editor = useMapEditor();
  // Asks the drawing and not the label alone, because the guide is another item in it.
  const isGuided = useMapMakerStore(({ drawing }) => guideOf(drawing, item) !== undefined);
  // True when the label tool is active and something is chosen, in which case the text is ready to
  // be typed over.
  const isOpened = useMapMakerStore(({ tool, isChosen }) => tool === "label" && isChosen);
  // The ref sits on a wrapper, and the text area is looked up inside it.
  const text = useRef<HTMLDivElement>(null);
  // Runs when isOpened changes and not at each keystroke; otherwise the whole text would be
  // selected again while one types, and the next letter would replace it. When the label is not
  // opened, the field is null and the focus stays where it was.
  useEffect(() => {
    const field = isOpened ? text.current?.querySelector("textarea") : null;
    field?.focus();
    field?.select();
  }, [isOpened]);
  return (
    <>
      <div ref={text}>
        <TextAreaField label="Text" rows={2} value={item.text} onChange={(next) => change({ text: next })} />
      </div>
      {isGuided && (
        <PercentField
          label="Along"
          value={(item.pathOffset ?? 50) / 100}
          onChange={(share) => change({ pathOffset: Math.round(share * 100) })}
        />
      )}
      <Button size="small" onClick={() => (isGuided ? straightenLabel : curveLabel)(editor, item)}>
        {isGuided ? "Set straight" : "Set on a curve"}
      </Button>
      <ColourField label="Ink" value={item.fill} swatches={INKS} onChange={(fill) => change({ fill })} />
      <div className="map-pair">
        <AmountField
          label="Size"
          unit="px"
          min={4}
          max={2000}
          value={item.size}
          onCommit={(size) => change(labelSize(size))}
        />
        <AmountField
          label="Spacing"
          unit="px"
          min={-50}
          max={500}
          value={item.letterSpacing}
          onCommit={(letterSpacing) => change({ letterSpacing })}
        />
      </div>
      <Segments
        label="Font"
        value={item.font}
        options={[
          { value: "display", label: "Engraved" },
          { value: "sans", label: "Plain" },
        ]}
        onChange={(font) => change({ font })}
      />
      <div className="map-pair">
        {MANNERS.map(([key, label]) => (
          <TickBox key={key} checked={item[key]} onChange={(isOn) => change({ [key]: isOn })}>
            {label}
          </TickBox>
        ))}
      </div>
    </>
  );
}
