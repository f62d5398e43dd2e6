/*
 * Checks that a picture's caption is copied only when the passage it stands in is at least as
 * hidden as the caption itself.
 */
import { expect, test } from "vitest";

import type { LoadedEntry } from "../../store/loaded-entry.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { addPicturesToImages } from "./add-pictures.ts";

test("a caption that is hidden with its picture’s own entry is not copied where more people read it", () => {
  const entry = { id: "gate", file_path: "images/gate.webp", caption: "By masons" };
  // Each call replaces the stored entries with one asset and starts from an empty picture list, so
  // no earlier call makes the picture count as already listed.
  const captionsOf = (hidden: object, level?: "hidden") => {
    const row = { type: "asset", entry: { ...entry, ...hidden } } as unknown as LoadedEntry;
    useWorldStore.setState({ entries: [row] });
    const added: unknown[] = [];
    addPicturesToImages({ images: [], onImagesChange: (images) => added.push(...images) }, ["gate"], level);
    return added;
  };
  const hidden = { field_spoilers: { caption: "hidden" } };
  expect(captionsOf({})).toMatchObject([{ caption: "By masons", spoiler_level: "public" }]);
  expect(captionsOf(hidden)).toMatchObject([{ caption: "", spoiler_level: "public" }]);
  expect(captionsOf(hidden, "hidden")).toMatchObject([{ caption: "By masons", spoiler_level: "hidden" }]);
});
