/** The scale of a map, its ways of travelling, and what they make of a measured way. */
import { Button } from "../../widgets/button.tsx";
import { Facts } from "../../widgets/facts.tsx";
import { IconButton } from "../../widgets/icon-button.tsx";
import { TextInput } from "../../widgets/text-input.tsx";
import type { MapDrawing, MapScale, TravelSpeed } from "../drawing/drawing.ts";
import { journeyOf, roundedText, speedsOf, unitOf } from "../drawing/travel.ts";
import { useMapEditor, useMapMakerStore } from "../maker/session-context.ts";
import { useMeasuredWay } from "../maker/use-measured-way.ts";
import { AmountField, AmountInput, LeftInput, PanelHead } from "./panel-fields.tsx";

/**
 * The lower bound for both sides of the scale. A typed 0 becomes 0.01, so neither the pixels nor
 * the distance can be set to zero here.
 */
const LEAST = 0.01;
/**
 * The singular is chosen by the rounded text, not by the number, so that word and figure agree:
 * whatever rounds to "1" reads "1 day". A null shows as a dash.
 */
const daysText = (days: number | null) =>
  days === null ? "–" : roundedText(days) === "1" ? "1 day" : `${roundedText(days)} days`;

/**
 * Shows the measured way and lets it set the scale. Until a way is measured there is a hint only.
 * With one, the facts list the distance and the days for each way of travelling, and the amount
 * field asks how long the way really is. The typed distance is stored next to the length in
 * pixels: a way of 250 pixels given as 50 makes 5 pixels to one unit.
 */
export function MeasurePanel() {
  const editor = useMapEditor();
  const drawing = useMapMakerStore((state) => state.drawing);
  const way = useMeasuredWay();
  // Without a way there is no journey. A way without a journey is possible too, and the label of
  // the amount field then says that the map has no scale yet.
  const journey = way && journeyOf(drawing, way.length);
  // The same unit is shown beside the distance and stored with the scale, so setting the scale
  // from a way does not change the unit.
  const unit = unitOf(drawing);
  // The field for the scale needs a way of at least 1 pixel. It always starts empty, because its
  // value is an answer to give and not one that is stored.
  return (
    <>
      <PanelHead title="Measure" />
      <p className="hvk-note">
        {!way
          ? "Click where a journey begins, then where it ends. It follows roads, tracks, rivers and sea lanes."
          : way.isByRoute
            ? "By the shortest route."
            : "No route joins these places, so this is as the crow flies."}
      </p>
      {journey && (
        <Facts
          facts={[
            ["Distance", `${roundedText(journey.distance)} ${unit}`],
            ...journey.ways.map(({ name, days }) => [name, daysText(days)] as const),
          ]}
        />
      )}
      {way && way.length >= 1 && (
        <AmountField
          label={journey ? "Set the scale: this way is" : "This map has no scale yet. How long is this way?"}
          unit={unit}
          min={LEAST}
          value={undefined}
          onCommit={(distance) =>
            editor.commit({
              drawing: { ...drawing, scale: { ...drawing.scale, pixels: way.length, distance, unit } },
            })
          }
        />
      )}
      <ScaleFields drawing={drawing} />
      <SpeedsPanel drawing={drawing} />
    </>
  );
}

/**
 * Having no scale is a valid state, stored as undefined, and the button switches between that and
 * a starting scale of 100 pixels to 10 miles, which is 10 pixels to a mile. Each field commits the
 * whole scale with its own part changed, so the other two parts stay. A unit that is emptied
 * becomes miles.
 */
export function ScaleFields({ drawing }: { drawing: MapDrawing }) {
  const editor = useMapEditor();
  const { scale } = drawing;
  // Builds on the drawing that was passed in, so the caller has to hand over the current one.
  const commit = (next: MapScale | undefined) => editor.commit({ drawing: { ...drawing, scale: next } });
  return (
    <>
      <PanelHead title="Scale">
        <Button
          look="quiet"
          size="small"
          onClick={() => commit(scale ? undefined : { pixels: 100, distance: 10, unit: "miles" })}
        >
          {scale ? "Remove" : "Set a scale"}
        </Button>
      </PanelHead>
      {scale && (
        <div className="map-row">
          <AmountInput
            label="Pixels"
            unit="px ="
            min={LEAST}
            value={scale.pixels}
            onCommit={(pixels) => commit({ ...scale, pixels })}
          />
          <AmountInput
            label="Distance"
            min={LEAST}
            value={scale.distance}
            onCommit={(distance) => commit({ ...scale, distance })}
          />
          <LeftInput
            aria-label="Unit"
            value={scale.unit}
            onCommit={(unit) => commit({ ...scale, unit: unit || "miles" })}
          />
        </div>
      )}
    </>
  );
}

/**
 * Edits the ways of travelling as one list. The rows come from speedsOf, which gives a list even
 * while the drawing has no speeds of its own. The first edit then writes the whole list into the
 * drawing, not only the changed row, and from there on the Defaults button can be used.
 */
export function SpeedsPanel({ drawing }: { drawing: MapDrawing }) {
  const editor = useMapEditor();
  const speeds = speedsOf(drawing);
  // Undefined takes the list out of the drawing again, which also disables the Defaults button.
  const commit = (next: readonly TravelSpeed[] | undefined) =>
    editor.commit({ drawing: { ...drawing, speeds: next } });
  // Rows are keyed by their place, not by name, so the input keeps the focus while its name is
  // being typed.
  return (
    <div className="hvk-stack">
      <PanelHead title="Speeds, per day">
        <Button look="quiet" size="small" disabled={!drawing.speeds} onClick={() => commit(undefined)}>
          Defaults
        </Button>
      </PanelHead>
      {speeds.map((speed, place) => (
        <div key={place} className="map-speed">
          <TextInput
            aria-label="Way of travelling"
            value={speed.name}
            onChange={(name) => commit(speeds.with(place, { ...speed, name }))}
          />
          <AmountInput
            label={`${speed.name}, per day`}
            unit={unitOf(drawing)}
            value={speed.perDay}
            onCommit={(perDay) => commit(speeds.with(place, { ...speed, perDay }))}
          />
          <IconButton
            icon="x"
            look="quiet"
            small
            label="Remove"
            onClick={() => commit(speeds.toSpliced(place, 1))}
          />
        </div>
      ))}
      <Button
        size="small"
        onClick={() => commit([...speeds, { id: `speed-${Date.now()}`, name: "New", perDay: 20 }])}
      >
        + Speed
      </Button>
    </div>
  );
}
