/*
 * Runs five layers through the player with fake audio elements, so that the test itself decides
 * when one ends or fails.
 */
import { expect, test } from "vitest";

import { createLayerPlayer, SILENCE } from "./layer-player.ts";

class FakeAudio extends EventTarget {
  src = "";
  loop = false;
  volume = 1;
  currentTime = 0;
  play = () => Promise.resolve();
  pause() {}
  load() {}
  removeAttribute() {
    this.src = "";
  }
}

test("a layer counts as playing only while it is wanted, there, and has not ended or failed", async () => {
  const made: FakeAudio[] = [];
  let state = SILENCE;
  const player = createLayerPlayer(
    () => made[made.push(new FakeAudio()) - 1]!,
    (next) => (state = next),
  );
  const layers = ["stopped", "removed", "ends", "breaks", "stays"].map((layerUid) => ({
    layerUid,
    loop: false,
    volume: 1,
  }));
  for (const layer of layers) player.play(layer, "rain.mp3");
  // Both come before the platform has answered.
  player.stop("stopped");
  // Leaves out the second layer, "removed".
  player.sync(layers.toSpliced(1, 1));
  await Promise.resolve();
  made[2]!.dispatchEvent(new Event("ended"));
  made[3]!.dispatchEvent(new Event("error"));
  expect([state.playing, [...state.problems.keys()], made[1]!.src]).toEqual([["stays"], ["breaks"], ""]);

  // A new start clears the old problem and puts the layer last.
  player.play(layers[3]!, "rain.mp3");
  await Promise.resolve();
  expect([state.playing, state.problems.size]).toEqual([["stays", "breaks"], 0]);
});
