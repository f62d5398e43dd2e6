import { useEffect, useState } from "react";

import { placeOfFile } from "../../common/hidden-pictures.ts";
import { splitDrawingFile } from "../../common/maps/drawing-block.ts";
import { mapStringsDeep, textOrEmpty } from "../../common/unknown-values.ts";
import { bridge } from "../bridge/devadidov.ts";
import { useNewestQuestion } from "../services/newest-question.ts";
import type { AnyEntry } from "../store/loaded-entry.ts";
import { hiddenFiles, shownEntry } from "../store/rules/visible-entries.ts";
import { useSpoilerThreshold } from "../store/use-visible-entries.ts";
import { useEntry, useWorldStore } from "../store/world-store.ts";
import { drawnMapAddress } from "./entry-picture.ts";

/** The address of a map as its last save drew it, with every picture that stands on it; null for whoever may not see them all. */
export function useDrawnMap({ type, entry: { id } }: AnyEntry): string | null {
  const threshold = useSpoilerThreshold();
  // Only the whole entry tells that something of it is hidden.
  const map = useEntry(type === "map" ? id : "", "map");
  const address = useWorldStore(({ entries }) =>
    map ? drawnMapAddress(map, shownEntry(map, { entries, threshold })) : null,
  );
  const hidden = useWorldStore(({ entries }) => hiddenFiles(entries, threshold));
  const drawing = textOrEmpty(map?.entry["drawing"]);
  const [searched, setSearched] = useState({ address, hidden, isOpen: false });
  const question = useNewestQuestion();
  useEffect(() => {
    const isWanted = question();
    if (address === null || hidden.size === 0) return;
    void showsNoneOf(hidden, drawing)
      .catch(() => false)
      .then((isOpen) => isWanted() && setSearched({ address, hidden, isOpen }));
  }, [address, hidden, drawing, question]);

  const isOpen = searched.isOpen && searched.address === address && searched.hidden === hidden;
  return hidden.size === 0 || isOpen ? address : null;
}

/** Of a drawing that cannot be read, nobody can tell. */
async function showsNoneOf(hidden: ReadonlySet<string>, drawing: string): Promise<boolean> {
  const file = splitDrawingFile((await bridge().readAttachmentText(drawing)) ?? "");
  const places: string[] = [];
  mapStringsDeep(file && JSON.parse(file.json), (text) => {
    places.push(placeOfFile(text.replace(/^image:/, "")));
    return text;
  });
  return file !== null && !places.some((place) => hidden.has(place));
}
