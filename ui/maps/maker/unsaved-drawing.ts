/**
 * A drawing that is not saved yet lies in its entry's draft under a key that no file ever gets. So it counts as unsaved
 * work, is let go of by Cancel and is offered again after a crash, like anything typed.
 */
import { isMapping, recordsIn, textOrEmpty } from "../../../common/unknown-values.ts";
import { colourOr } from "../drawing/drawing.ts";
import { repairMapDrawing } from "../drawing/repair-drawing.ts";
import { numberOr, pointsIn, recordOrEmpty } from "../drawing/repair-values.ts";
import { storedDrawing } from "../files/drawing-file.ts";
import type { MapWork } from "./map-editor.ts";

type Unsaved = Pick<MapWork, "drawing" | "strokes">;

export const packUnsaved = ({ drawing, strokes }: Unsaved) => ({ drawing: storedDrawing(drawing), strokes });

export function unpackUnsaved(packed: unknown): Unsaved | null {
  if (!isMapping(packed) || !isMapping(packed["drawing"])) return null;
  const strokes = recordsIn(packed["strokes"]).map((stroke) => {
    const { width, height } = recordOrEmpty(stroke["sheet"]);
    return {
      layer: textOrEmpty(stroke["layer"]),
      colour: colourOr(stroke["colour"], null),
      size: numberOr(stroke["size"], 1),
      points: pointsIn(stroke["points"]),
      sheet: { width: numberOr(width, 1, 1), height: numberOr(height, 1, 1) },
    };
  });
  return { drawing: repairMapDrawing(packed["drawing"], []), strokes };
}
