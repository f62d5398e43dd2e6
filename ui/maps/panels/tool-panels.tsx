/** What each tool lets one choose before it is used. */
import { memo, useMemo } from "react";

import { useSpoilerThreshold } from "../../store/use-visible-entries.ts";
import { Button } from "../../widgets/button.tsx";
import { Segments } from "../../widgets/segments.tsx";
import { longColour, PAPER, PICTURE_STAMP } from "../drawing/drawing.ts";
import {
  INKS,
  LETTERINGS,
  LINE_PRESETS,
  pathFromWorldPoints,
  scaledStyle,
  WASHES,
  type LinePreset,
} from "../drawing/new-items.ts";
import { importMapPicture } from "../files/import-picture.ts";
import { isPictureHidden, pictureAddress } from "../files/world-pictures.ts";
import { finishPenDraft } from "../gestures/pen.ts";
import type { MapMakerState } from "../maker/map-editor.ts";
import { useMapEditor, useMapMakerStore } from "../maker/session-context.ts";
import { paintPath } from "../picture/paint-items.ts";
import { shown } from "../picture/picture-view.tsx";
import { stampBody, STAMPS, type Stamp } from "../picture/stamp-set.ts";
import { AmountField, ColourField, PanelHead, PercentField, Swatches } from "./panel-fields.tsx";

/**
 * Nothing is shown before the first point. Closing takes three points, the fewest that enclose an
 * area, and finishing an open line takes two. Only a caller that sets canFinish offers the open
 * ending.
 */
function DraftButtons({ closeLabel, canFinish }: { closeLabel: string; canFinish?: boolean }) {
  const editor = useMapEditor();
  const count = useMapMakerStore((state) => state.penDraft?.points.length ?? 0);
  if (count === 0) return null;
  return (
    <div className="map-line">
      <span className="hvk-note">{count === 1 ? `${count} point` : `${count} points`}</span>
      <Button size="small" disabled={count < 3} onClick={() => finishPenDraft(editor, { close: true })}>
        {closeLabel}
      </Button>
      {canFinish && (
        <Button size="small" disabled={count < 2} onClick={() => finishPenDraft(editor, { close: false })}>
          Finish
        </Button>
      )}
    </div>
  );
}

/**
 * Draws a preset through pathFromWorldPoints and paintPath, so the sample follows the style of the
 * preset and needs no picture of its own. The points fit the view box of 36 by 20, and the style
 * is scaled to 0.7 for it. A smooth preset gets four points that rise and fall, so that its curve
 * can be seen; for the others a straight line is enough.
 */
function LineSample({ kind }: { kind: LinePreset }) {
  const style = scaledStyle(kind.style, 0.7);
  const sample = pathFromWorldPoints(
    kind.id,
    kind.smooth
      ? [
          [3, 13],
          [13, 8],
          [23, 12],
          [33, 7],
        ]
      : [
          [3, 10],
          [33, 10],
        ],
    { style, smooth: kind.smooth, closed: false },
  );
  const painted = paintPath(sample, { paperColour: PAPER });
  return (
    <svg viewBox="0 0 36 20" aria-hidden>
      {shown(painted, kind.id)}
    </svg>
  );
}

/**
 * Choosing a preset also clears the selection, so the choice is for the next line and not tied to
 * one that was selected. The pressed button is found by identity, which works as long as the
 * active preset is one of the objects in LINE_PRESETS.
 */
export function LinePenPanel() {
  const editor = useMapEditor();
  const active = useMapMakerStore((state) => state.activePreset);
  return (
    <>
      <PanelHead title="Line pen" />
      <p className="hvk-note">
        Click to add points. Double click, Enter or Finish ends the line; click the first point to close it;
        Esc cancels. Pick what the line is first:
      </p>
      <div className="hvk-line-kinds">
        {LINE_PRESETS.map((kind) => (
          <Button
            key={kind.id}
            look="quiet"
            pressed={kind === active}
            onClick={() => editor.set({ activePreset: kind, selection: [] })}
          >
            <LineSample kind={kind} />
            {kind.name}
          </Button>
        ))}
      </div>
      <DraftButtons closeLabel="Close shape" canFinish />
      <p className="hvk-note">
        With a line selected, clicking on it with the pen adds a point there. Drag a point to move it; Alt and
        click removes it.
      </p>
      <p className="hvk-note">Hold the button down to draw freehand. A river begins at its source.</p>
    </>
  );
}

/**
 * The buttons come without canFinish, because a region has to be closed.
 */
export function RegionPenPanel() {
  return (
    <>
      <PanelHead title="Region pen" />
      <p className="hvk-note">
        Click around the area: a kingdom, a forest, a sea. Click the first point, press Enter or Close to
        finish; Esc cancels. Then link it to the entry it stands for.
      </p>
      <DraftButtons closeLabel="Close region" />
    </>
  );
}

/**
 * The ink is not a prop: the button around it sets the ink as its CSS colour. With memo, a new ink
 * therefore does not draw every stamp again, as the stamp objects stay the same.
 */
const StampArt = memo(function StampArt({ stamp }: { stamp: Stamp }) {
  return (
    <svg viewBox="0 0 100 100" aria-hidden>
      {stampBody(stamp, PAPER).map(shown)}
    </svg>
  );
});

/** The pictures that this map is stamped with, and the one in hand: none has to be imported twice. */
function usePictureStamps(): MapMakerState["stamp"][] {
  const layers = useMapMakerStore((state) => state.drawing.layers);
  const inHand = useMapMakerStore((state) => state.stamp);
  const threshold = useSpoilerThreshold();
  return useMemo(() => {
    // The aspect is worked out from the size of the placed stamp: 200 by 100 gives 2. Items of
    // other kinds drop out through the empty array.
    const placed = layers
      .flatMap(({ items }) => items)
      .flatMap((item) => (item.kind === "stamp" ? { id: item.stamp, aspect: item.width / item.height } : []));
    // The prefix tells picture stamps from the built-in ones, and what follows it is the path by
    // which the spoiler check knows the picture.
    const pictures = [...placed, inHand].filter(
      ({ id }) => id.startsWith(PICTURE_STAMP) && !isPictureHidden(id.slice(PICTURE_STAMP.length), threshold),
    );
    // A Map keeps one stamp for each id, in the place where the id first came, but with the value
    // that came last. The stamp in hand is last, so its aspect wins while the order of the palette
    // holds: a 1.5, b 1, a 2 becomes a 2, b 1.
    return [...new Map(pictures.map((stamp) => [stamp.id, stamp])).values()];
  }, [layers, inHand, threshold]);
}

/**
 * Offers the built-in stamps by group and then the pictures. Either choice sets the whole stamp in
 * the editor, id and aspect together, and the pressed button is found by the id alone.
 */
export function StampPalette() {
  const editor = useMapEditor();
  const active = useMapMakerStore((state) => state.stamp.id);
  const tint = useMapMakerStore((state) => state.tint);
  const pictures = usePictureStamps();
  // The imported picture only becomes the stamp in hand; nothing is placed. Since usePictureStamps
  // counts the one in hand, it appears in the palette at once. A picture of 800 by 400 gets the
  // aspect 2.
  async function choosePicture(): Promise<void> {
    const taken = await importMapPicture();
    if (!taken) return;
    const { picture, size } = taken;
    editor.set({ stamp: { id: PICTURE_STAMP + picture.path, aspect: size.width / size.height } });
  }
  // The Set keeps groups in the order in which they first occur in STAMPS. Built-in stamps are
  // taken with the aspect 1, in line with their square view box, while a picture keeps its own.
  return (
    <>
      <PanelHead title="Stamps">
        <Swatches
          label="Ink"
          swatches={INKS}
          value={tint}
          onPick={({ colour }) => editor.set({ tint: colour })}
        />
      </PanelHead>
      <div>
        {[...new Set(STAMPS.map(({ group }) => group))].map((group) => (
          <div key={group}>
            <h3 className="hvk-note">{group}</h3>
            <div className="hvk-stamps">
              {STAMPS.filter((stamp) => stamp.group === group).map((stamp) => (
                <button
                  key={stamp.id}
                  type="button"
                  style={{ color: tint }}
                  title={stamp.label}
                  aria-label={stamp.label}
                  aria-pressed={stamp.id === active}
                  onClick={() => editor.set({ stamp: { id: stamp.id, aspect: 1 } })}
                >
                  <StampArt stamp={stamp} />
                </button>
              ))}
            </div>
          </div>
        ))}
        {pictures.length > 0 && (
          <div>
            <h3 className="hvk-note">Your pictures</h3>
            <div className="hvk-stamps">
              {pictures.map((stamp) => {
                const path = stamp.id.slice(PICTURE_STAMP.length);
                // "maps/inn.png" gives "inn.png". Without a slash lastIndexOf gives -1, so the
                // slice starts at 0 and the whole path is the name.
                const name = path.slice(path.lastIndexOf("/") + 1);
                return (
                  <button
                    key={stamp.id}
                    type="button"
                    title={name}
                    aria-label={name}
                    aria-pressed={stamp.id === active}
                    onClick={() => editor.set({ stamp })}
                  >
                    <img src={pictureAddress(path, "all")} alt="" />
                  </button>
                );
              })}
            </div>
          </div>
        )}
        <p className="hvk-note">Click to place a stamp, or drag to size it.</p>
      </div>
      <Button size="small" icon="image" onClick={() => void choosePicture()}>
        Stamp with a picture…
      </Button>
    </>
  );
}

/**
 * The segments know a lettering by its name only, so the chosen name is looked up again to store
 * the whole object. The first lettering is the fallback if none has that name.
 */
export function LetteringPanel() {
  const editor = useMapEditor();
  const { name } = useMapMakerStore((state) => state.lettering);
  return (
    <div className="hvk-stack map-letterings">
      <PanelHead title="Next label" />
      <Segments
        label="Lettering"
        value={name}
        options={LETTERINGS.map((one) => ({ value: one.name, label: one.name }))}
        onChange={(next) =>
          editor.set({ lettering: LETTERINGS.find((one) => one.name === next) ?? LETTERINGS[0] })
        }
      />
      <p className="hvk-note">Click to write a name. On a line, it runs along the line.</p>
    </div>
  );
}

/**
 * Replaces the alpha of a colour or adds one. It needs the form with six digits, as it keeps the
 * first seven characters, and an alpha from 0 to 1. With 0.5 the product 127.5 rounds to 128,
 * which is "80". The padding matters for small values: 0.02 gives 5, and has to read "05" to stay
 * two digits.
 */
const withAlpha = (colour: string, alpha: number) =>
  colour.slice(0, 7) +
  Math.round(alpha * 255)
    .toString(16)
    .padStart(2, "0");

/**
 * Brush and eraser share one brush in the editor state, so a size set for one holds for the other;
 * the eraser just hides the colour. These are settings of a tool and not of the drawing, hence
 * editor.set and not a commit.
 */
export function BrushPanel({ isEraser }: { isEraser: boolean }) {
  const editor = useMapEditor();
  const brush = useMapMakerStore((state) => state.brush);
  const setColour = (colour: string) => editor.set({ brush: { ...brush, colour } });
  // Colour and strength are two views of one text. The strength is read from the digits after the
  // seventh character: "80" is 128, and 128 / 255 shows as 50%. Picking a wash brings its own
  // opacity and so moves the strength, while the colour chooser keeps the strength as it is.
  return (
    <>
      <PanelHead title={isEraser ? "Eraser" : "Brush"} />
      <p className="hvk-note">
        {isEraser
          ? "Rubs out paint on the chosen layer. Lines and stamps stay."
          : "Paints on the ground of the chosen layer, under its lines and stamps."}
      </p>
      <AmountField
        label="Size"
        unit="px"
        min={1}
        max={1000}
        value={brush.size}
        onCommit={(size) => editor.set({ brush: { ...brush, size } })}
      />
      {!isEraser && (
        <>
          <ColourField
            label="Wash"
            value={brush.colour}
            swatches={WASHES}
            onChange={setColour}
            onPick={({ colour, opacity }) => setColour(withAlpha(colour, opacity))}
          />
          <PercentField
            label="Strength"
            value={Number.parseInt(longColour(brush.colour).slice(7), 16) / 255}
            onChange={(alpha) => setColour(withAlpha(brush.colour, alpha))}
          />
        </>
      )}
    </>
  );
}
