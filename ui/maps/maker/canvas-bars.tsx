/** The bars that float on the canvas. */
import { Fragment, useEffect, useMemo } from "react";

import { useCalendarMath } from "../../editing/dates/use-calendar-math.ts";
import { UndoButtons } from "../../services/undo-buttons.tsx";
import { Button } from "../../widgets/button.tsx";
import { IconButton } from "../../widgets/icon-button.tsx";
import { Menu } from "../../widgets/menu.tsx";
import { Range } from "../../widgets/range.tsx";
import { outOfTime, timeExtent } from "../drawing/map-time.ts";
import { chooseTool } from "../gestures/pen.ts";
import { useShownPins } from "../pins/shown-pins.ts";
import { useMapEditor, useMapMakerStore } from "./session-context.ts";
import { TOOL_GROUPS } from "./tools.ts";
import type { MapPictures } from "./use-map-pictures.ts";

/**
 * The canvas finds its bars by these class names when it measures the room between them, so a
 * changed name must change there too.
 */
const bar = (name: string) => `hvk-canvas__panel hvk-map__bar hvk-map__bar--${name}`;

export function MapToolsBar() {
  const editor = useMapEditor();
  // Each bar selects just the state it shows, so a change elsewhere in the store does not render
  // it again.
  const tool = useMapMakerStore((state) => state.tool);
  return (
    <div className={bar("tools")} role="toolbar" aria-label="Drawing tools" aria-orientation="vertical">
      {TOOL_GROUPS.map((group, place) => (
        <Fragment key={group[0].id}>
          {place > 0 && <span className="hvk-divider" />}
          {group.map(({ id, label, key, icon }) => (
            <IconButton
              key={id}
              icon={icon}
              look="quiet"
              label={`${label} (${key})`}
              pressed={id === tool}
              onClick={() => chooseTool(editor, id)}
            />
          ))}
        </Fragment>
      ))}
    </div>
  );
}

/**
 * Without the right to edit, undo and the backing picture are left out, but the export stays.
 */
export function FileBar({ pictures, isReadOnly }: { pictures: MapPictures; isReadOnly: boolean }) {
  const editor = useMapEditor();
  // Undo takes points off an unfinished pen draft before it touches the history, so the button
  // must work while there is a draft, even with no past.
  const canUndo = useMapMakerStore(({ past, penDraft }) => past.length > 0 || penDraft !== null);
  const canRedo = useMapMakerStore(({ future }) => future.length > 0);
  const { pins } = useShownPins(useMapMakerStore((state) => state.pins));
  const { exporting } = pictures;
  // One button for two uses: with `onClick` it exports at once, without it it is the trigger of
  // the menu.
  const exportButton = (onClick?: () => void) => (
    <Button
      look="quiet"
      size="small"
      icon="image-down"
      busy={exporting !== null}
      busyLabel={exporting?.stage}
      onClick={onClick}
    >
      Export picture…
    </Button>
  );
  // The question of pins is only asked when some are shown. An empty list exports the picture
  // without them.
  return (
    <div className={bar("file")}>
      {!isReadOnly && (
        <>
          <UndoButtons canUndo={canUndo} canRedo={canRedo} undo={editor.undo} redo={editor.redo} />
          <span className="hvk-divider" />
          <Button look="quiet" size="small" icon="image" onClick={() => void pictures.importBackingImage()}>
            Backing picture…
          </Button>
        </>
      )}
      {pins.length === 0 ? (
        exportButton(() => void pictures.exportPicture([]))
      ) : (
        <Menu
          align="end"
          trigger={exportButton()}
          lines={[
            { label: "With pins…", icon: "map-pin", onSelect: () => void pictures.exportPicture(pins) },
            { label: "Without pins…", icon: "map", onSelect: () => void pictures.exportPicture([]) },
          ]}
        />
      )}
      {exporting?.stop && (
        <Button look="quiet" size="small" onClick={exporting.stop}>
          Stop
        </Button>
      )}
    </div>
  );
}

/**
 * The two factors undo each other, since 0.8 × 1.25 = 1: one step out and one step in multiply the
 * zoom by 1.
 */
export function ViewBar({ onZoom, onFit }: { onZoom: (factor: number) => void; onFit: () => void }) {
  // Rounding inside the selector means that a zoom change too small to alter the percentage does
  // not render the bar.
  const percent = useMapMakerStore(({ viewport }) => Math.round(viewport.zoom * 100));
  return (
    <div className={bar("view")}>
      <IconButton icon="minus" look="quiet" small label="Zoom out" onClick={() => onZoom(0.8)} />
      <span className="hvk-count">{percent}%</span>
      <IconButton icon="plus" look="quiet" small label="Zoom in" onClick={() => onZoom(1.25)} />
      <Button look="quiet" size="small" onClick={onFit}>
        Fit
      </Button>
    </div>
  );
}

/**
 * Chooses the day for which the map is shown, and keeps `hiddenItems` in step with it. That set is
 * what takes items of other days out of the pointer's reach.
 */
export function TimeBar() {
  const editor = useMapEditor();
  const math = useCalendarMath();
  const layers = useMapMakerStore((state) => state.drawing.layers);
  const chosen = useMapMakerStore((state) => state.day);
  const extent = useMemo(() => timeExtent({ layers }, math.resolve), [layers, math]);
  // With no extent the chosen day is passed over but stays in the store, so it counts again once
  // the drawing has an extent.
  const day = extent ? chosen : null;
  // This must run even when the bar shows nothing: the day is then null, and whatever was hidden
  // has to come back.
  useEffect(() => {
    const hiddenItems = day === null ? new Set<string>() : outOfTime({ layers }, day, math.resolve);
    // Writes only if something is hidden now or was before. Otherwise each change of the layers
    // would put a new empty set in the store and wake its subscribers for nothing.
    if (hiddenItems.size + editor.get().hiddenItems.size > 0) editor.set({ hiddenItems });
  }, [editor, layers, day, math]);
  // Stands below the hooks because React needs them called in the same order on each render.
  if (!extent) return null;
  // With no day chosen the slider rests at its upper end, so this text is what tells all time from
  // the last day.
  const text = day === null ? "Every day" : math.format(math.dateOfDay(day));
  return (
    <div className={bar("time")}>
      <span className="hvk-field__label">Day</span>
      <Range
        label="Day"
        min={extent.low}
        max={extent.high}
        value={day ?? extent.high}
        spoken={text}
        onChange={(next) => editor.set({ day: next })}
      />
      <output>{text}</output>
      <Button look="quiet" size="small" disabled={day === null} onClick={() => editor.set({ day: null })}>
        All time
      </Button>
    </div>
  );
}
