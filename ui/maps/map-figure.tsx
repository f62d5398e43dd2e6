/** A map on the page that one reads: its drawing, and pins that lead to their entries. */
import { useCallback, useEffect, useMemo, useState } from "react";
import { useNavigate } from "react-router";

import { messageOf } from "../../common/unknown-values.ts";
import { startEditing } from "../editing/start-editing.ts";
import { entryAddress } from "../store/entry-address.ts";
import type { MapPin } from "../store/rules/map-pins.ts";
import type { ShownEntry } from "../store/rules/visible-entries.ts";
import { useSpoilerThreshold } from "../store/use-visible-entries.ts";
import { useEntry } from "../store/world-store.ts";
import { EmptyState } from "../widgets/empty-state.tsx";
import { SeverityNotice } from "../widgets/severity-notice.tsx";
import { openDrawing, type OpenedDrawing } from "./files/map-files.ts";
import { backingPictureOf, pictureAddress, rewrittenPictureAddress } from "./files/world-pictures.ts";
import { paintMapDrawing } from "./picture/paint-drawing.ts";
import { shown } from "./picture/picture-view.tsx";
import { MapPins } from "./pins/map-pins.tsx";
import { linksOf, useShownPins } from "./pins/shown-pins.ts";

/** In a window of the usual size. In a larger one, the marks stand a little freer. */
const FIGURE_WIDTH = 640;
/**
 * Kept outside the component, so that the pins get the same object on each render while no drawing
 * is open.
 */
const NO_SHEET = { width: 0, height: 0 };

/**
 * Opens the drawing in an effect, paints it in a memo, and lays the pins over it as a separate
 * layer. The opened state has three forms: null while loading, a problem when reading failed, and
 * the drawing itself.
 */
export function MapFigure({ row: { entry } }: { row: ShownEntry }) {
  const navigate = useNavigate();
  const threshold = useSpoilerThreshold();
  // Under the map lies its first picture, and where that is hidden, none. Only the whole entry tells which one it is.
  const map = useEntry(entry.id, "map")?.entry ?? entry;
  const backingPath = backingPictureOf(map, threshold)?.path;
  const { pins } = useShownPins(entry["pins"]);
  const goToEntry = useCallback(
    (pin: MapPin) => {
      // A pin may link to several entries; a click follows the first. A pin without links does
      // nothing.
      const [id] = linksOf(pin);
      if (id !== undefined) void navigate(entryAddress(id));
    },
    [navigate],
  );
  const [opened, setOpened] = useState<OpenedDrawing | { problem: string } | null>(null);
  // The catch stands before the then, so a failure is stored as a problem through the same path as
  // a drawing. Once the map changes or the figure is gone, isCurrent is false and a late answer is
  // dropped, which keeps an older drawing from replacing a newer one.
  useEffect(() => {
    let isCurrent = true;
    void openDrawing(map)
      .catch((error: unknown) => ({ problem: messageOf(error) }))
      .then((found) => isCurrent && setOpened(found));
    return () => void (isCurrent = false);
  }, [map]);
  // Painting is repeated only when the drawing, the backing picture or the threshold changes, not
  // when the pins do.
  const [picture, sheet] = useMemo(() => {
    if (!opened || "problem" in opened) return [null, NO_SHEET];
    const { width, height } = opened.drawing;
    const context = {
      imageHref: pictureAddress(backingPath, threshold),
      // Pictures used as stamps go through the threshold just as the backing picture does.
      stampImageHref: (file: string) => pictureAddress(file, threshold),
      paintHref: (_layer: string, file: string) => rewrittenPictureAddress(file),
    };
    // The svg scales itself by its viewBox, but the pins need a size in figure units with the same
    // proportions. A drawing of 1600 by 1000 gives a sheet of 640 by 400.
    return [
      paintMapDrawing(opened.drawing, context).map(shown),
      { width: FIGURE_WIDTH, height: (FIGURE_WIDTH * height) / width },
    ];
  }, [opened, backingPath, threshold]);

  // Nothing is shown while the drawing loads, so the empty state does not flash up first.
  if (!opened) return null;
  if ("problem" in opened)
    return (
      <SeverityNotice severity="warn">{`The drawing could not be read. ${opened.problem}`}</SeverityNotice>
    );
  const { drawing, text, warnings } = opened;
  // All four must be lacking. The pins counted are those that may be shown, so a map with nothing
  // but hidden pins looks empty here. A warning keeps the figure, because then something was there
  // to read.
  if (text === null && warnings.length === 0 && !backingPath && pins.length === 0) {
    return (
      <EmptyState
        icon="map"
        title="Nothing is drawn yet"
        body="Draw this map, or pin places onto a picture of your own."
        action={{ label: "Open the map maker", onClick: startEditing }}
      />
    );
  }
  return (
    <>
      {warnings.length > 0 && (
        <SeverityNotice severity="warn">
          Not all of this drawing could be read. The map maker says more.
        </SeverityNotice>
      )}
      <figure className="map-figure">
        <svg viewBox={`0 0 ${drawing.width} ${drawing.height}`} role="img" aria-label={entry.name}>
          {picture}
        </svg>
        <MapPins pins={pins} sheet={sheet} onPick={goToEntry} />
      </figure>
    </>
  );
}
