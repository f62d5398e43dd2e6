/** From when and until when a thing stands on a map is written in the world's calendar, and follows when that changes. */
import { drawingBlock, splitDrawingFile } from "../../../common/maps/drawing-block.ts";
import { isMapDrawingPath } from "../../../common/maps/map-paths.ts";
import { isMapping, isText } from "../../../common/unknown-values.ts";
import { bridge } from "../../bridge/devadidov.ts";
import { useWorldStore } from "../../store/world-store.ts";
import type { CalendarChange, DatesElsewhere } from "../../views/calendar/dates-elsewhere.ts";
import type { ChangedDates } from "../../views/calendar/dates-that-follow.ts";
import { mapWriter } from "./map-files.ts";
import { drawingPathOf } from "./world-pictures.ts";

const DATES = new Set(["from", "to", "at"]);
const mayHoldDates = (json: string): boolean => [...DATES].some((key) => json.includes(`"${key}"`));

/** Changes the drawing in place. */
function followIn(drawing: unknown, dates: ChangedDates): { changed: number; lost: number } {
  const count = { changed: 0, lost: 0 };
  const visit = (value: unknown): void => {
    if (Array.isArray(value)) return value.forEach(visit);
    if (!isMapping(value)) return;
    for (const [key, part] of Object.entries(value)) {
      if (!DATES.has(key) || !isText(part)) {
        visit(part);
        continue;
      }
      const followed = dates.text(part);
      if (followed === null) count.lost += 1;
      const next = followed ?? dates.lostText(part);
      if (next === part) continue;
      value[key] = next;
      count.changed += 1;
    }
  };
  visit(drawing);
  return count;
}

export async function datesOnMaps({ isActive, dates }: CalendarChange): Promise<DatesElsewhere> {
  const write = mapWriter();
  const maps = useWorldStore.getState().entries.filter(({ type }) => isActive && type === "map");
  const paths = new Set(maps.map(({ entry }) => drawingPathOf(entry)).filter(isMapDrawingPath));

  /** Only the drawing follows; its picture is painted anew when the map is saved. */
  async function followed(path: string) {
    const file = splitDrawingFile((await bridge().readAttachmentText(path)) ?? "");
    if (!file || !mayHoldDates(file.json)) return { changed: 0, lost: 0, text: "" };
    const drawing = JSON.parse(file.json) as object;
    const count = followIn(drawing, dates);
    return { ...count, text: file.before + drawingBlock(drawing) + file.after };
  }

  let lost = 0;
  const concerned: string[] = [];
  for (const path of paths) {
    const now = await followed(path).catch(() => null);
    lost += now?.lost ?? 0;
    // What cannot be read is told of when it should follow.
    if (now?.changed !== 0) concerned.push(path);
  }
  return {
    lost,
    async follow() {
      const failures: unknown[] = [];
      for (const path of concerned) {
        try {
          // Read again: the person may have thought long about what is lost.
          const { changed, text } = await followed(path);
          if (changed > 0) await write(path, text);
        } catch (error) {
          failures.push(error);
        }
      }
      if (failures.length > 0) throw failures[0];
    },
  };
}
