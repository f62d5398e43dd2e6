/*
 * Pins down how a chosen microphone is matched to the window's devices, and when a microphone may
 * be called confirmed.
 */
import { expect, test } from "vitest";

import { NO_AUDIO_DEVICES } from "../../common/discord/audio-devices.ts";
import { matchWindowMicrophone, microphoneLine, readAudioDevicesSnapshot } from "./audio-device-rules.ts";

// Each row holds the chosen name, the labels by device id, and the expected result. A null name
// stands for the system default.
test.each<[string | null, Record<string, string>, string]>([
  [null, { default: "Default - Headset", communications: "Communications - Headset" }, "default"],
  [null, { default: "Default - Headset", communications: "Communications - Webcam" }, "ambiguous"],
  ["Headset", { default: "Headset", a: "Headset" }, "a"],
  ["Headset", { a: "Headset", b: "Headset" }, "ambiguous"],
  ["Headset", { a: "" }, "no-labels"],
  ["Headset", {}, "no-match"],
])("the microphone %s among %j is %s", (name, labels, expected) => {
  const inputs = Object.entries(labels).map(([deviceId, label]) => ({
    kind: "audioinput" as const,
    deviceId,
    label,
  }));
  // A match is reduced to its device id and anything else to its kind, so one string column can
  // express both.
  const match = matchWindowMicrophone({ systemDefault: name === null, name }, inputs);
  expect(match.kind === "match" ? match.deviceId : match.kind).toBe(expected);
});

test("a microphone is called confirmed only when Discord names it", () => {
  const lineOf = (said: object) =>
    microphoneLine(readAudioDevicesSnapshot({ ...NO_AUDIO_DEVICES, available: true, ...said }));
  // An id that is not text makes the active device unreadable, so the line falls back to the
  // selected one.
  expect(lineOf({ activeInput: { id: 7 } })).toMatchObject({
    text: "Microphone: System Default",
    confirmed: false,
  });
  expect(lineOf({ activeInput: { id: "a", name: "Built-in" }, fallback: { input: "Headset" } })).toEqual({
    text: "Microphone: Built-in",
    detail: "Your chosen microphone “Headset” isn’t connected.",
    confirmed: true,
  });
  // One unreadable selection discards the whole snapshot, even though it says available.
  expect(lineOf({ selectedOutput: null })).toBeNull();
});
