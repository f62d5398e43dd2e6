/*
 * Checks that a decoded picture is reused only while its file is unchanged, using a pretend file
 * whose version, text and number of reads the test controls.
 */
import { afterEach, expect, onTestFinished, test, vi } from "vitest";

import { stubCanvas } from "../../../../test/hosted-campaign.ts";
import { installFakeBridge } from "../../../store/testing/fake-bridge.ts";
import { loadMapArt } from "./map-art.ts";

afterEach(() => void vi.unstubAllGlobals());

test("a map's picture is read once for as long as it is held, and again after every change of its file", async () => {
  stubCanvas();
  const core = installFakeBridge();
  onTestFinished(core.uninstall);
  const file = { version: 1, text: "day", reads: 0, isPaintedOver: false };
  core.answer("attachmentVersion", () => async () => String(file.version));
  core.answer("readAttachmentBytes", () => async () => {
    file.reads += 1;
    const bytes = new TextEncoder().encode(file.text);
    // The file changes after its bytes are taken and before they are handed over, so the versions
    // asked before and after the read differ.
    if (file.isPaintedOver) Object.assign(file, { version: 3, text: "night", isPaintedOver: false });
    return bytes;
  });
  const load = async () => {
    const loaded = await loadMapArt("gate.png");
    if (loaded.kind !== "art") throw new Error(loaded.kind);
    return loaded;
  };
  const day = await load();
  // `day` also keeps the bitmap alive, which the cache itself holds only weakly.
  expect([(await load()).art === day.art, file.reads]).toEqual([true, 1]);

  // What is read while somebody paints over it may be the old picture, and must not pass for the new one.
  Object.assign(file, { version: 2, isPaintedOver: true });
  const old = await load();
  // The third read proves that the unsettled picture was not reused, and the new key that the
  // night was read.
  expect([(await load()).contentKey === old.contentKey, file.reads]).toEqual([false, 3]);
});
