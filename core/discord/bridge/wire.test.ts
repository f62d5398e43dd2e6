/*
 * Pins down what goes over the wire in both directions: commands leave as JSON lines, and frames
 * come in with JSON messages or binary audio. The layers are tested apart: FrameDecoder cuts bytes
 * into frames, parseBridgeLine judges the text of a message, and parseAudioFrame the payload of an
 * audio frame. Both parsers answer bad input with a reason, whereas encodeCommand throws. The last
 * test covers where the bridge program is looked for.
 */
import { expect, test } from "vitest";

import { readAudioDiagnostics } from "./audio-diagnostics.ts";
import { parseAudioFrame } from "./audio-frames.ts";
import { resolveDiscordAvailability } from "./availability.ts";
import { encodeJsonFrame, frame, FrameDecoder } from "./frames.ts";
import { parseBridgeLine } from "./messages.ts";
import { encodeCommand } from "./protocol.ts";

test("a command is one flat line within the limit", () => {
  const restore = { type: "auth.restore", accessToken: "a\n", refreshToken: "r", expiresAt: 5 } as const;
  // The newline inside the token is escaped, so the only raw one ends the command. An undefined
  // field is left out, while a null one is refused below.
  expect(encodeCommand(7, { ...restore, allowRefresh: undefined })).toBe(
    '{"id":7,"type":"auth.restore","accessToken":"a\\n","refreshToken":"r","expiresAt":5}\n',
  );
  expect(() => encodeCommand(1, { ...restore, expiresAt: null as never })).toThrow("'expiresAt' is not");
  const withSecret = (length: number) =>
    encodeCommand(1, { type: "lobby.join", lobbySecret: "x".repeat(length) });
  // The limit counts the whole line with its newline. The empty command takes 46 characters, which
  // leaves room for a secret of 65,490.
  const room = 65_536 - withSecret(0).length;
  expect(withSecret(room)).toHaveLength(65_536);
  expect(() => withSecret(room + 1)).toThrow("exceeds the line limit");
});

test("frames are the same however the reads cut them, and nothing is read after a violation", () => {
  const stream = Buffer.concat([
    encodeJsonFrame("é"),
    frame(2, Buffer.of(1, 2)),
    frame(3, Buffer.of()),
    encodeJsonFrame(1),
  ]);
  // A size of 1 splits the two bytes of "é" between reads, so text must not be decoded before its
  // frame is whole. The last size gives everything in one read.
  for (const size of [1, 3, 7, stream.length]) {
    const decoder = new FrameDecoder();
    // There are as many reads as bytes, so with larger sizes the later ones are empty. Those must
    // add nothing either, even after the violation.
    const reads = Array.from({ length: stream.length }, (_, index) =>
      stream.subarray(index * size, (index + 1) * size),
    );
    expect(reads.flatMap((bytes) => decoder.push(bytes))).toEqual([
      { kind: "json", text: '"é"' },
      { kind: "audio", payload: Buffer.of(1, 2) },
      { kind: "violation", reason: "unknown frame kind" },
    ]);
  }
  // These are a kind and a length with no payload behind them, so the refusal rests on the header
  // alone. Read low byte first, the length is 65,537.
  expect(new FrameDecoder().push(Buffer.of(1, 1, 0, 1, 0))).toEqual([
    { kind: "violation", reason: "oversized JSON frame" },
  ]);
});

/** Capture "c1", the largest user id, chunk 1, from 10 to 20 ms, 16,000 a second, two samples, both flags. */
const AUDIO = "026331 ffffffffffffffff 01000000 0a000000 14000000 803e0000 02000000 03 0100feff";
/**
 * The spaces only make the fields readable. They have to go, since hex decoding stops at the first
 * character that is not a hex digit.
 */
const audioOf = (hex: string) => parseAudioFrame(Buffer.from(hex.replaceAll(" ", ""), "hex"));

test("an audio frame is read by its fixed layout", () => {
  // The user id stays a string because a number could not hold it exactly. Samples are signed and
  // low byte first, so feff is -2.
  expect(audioOf(AUDIO)).toEqual({
    ok: true,
    value: {
      captureId: "c1",
      userId: "18446744073709551615",
      seq: 1,
      startedAtMs: 10,
      endedAtMs: 20,
      sampleRate: 16_000,
      samples: Int16Array.of(1, -2),
      localMicrophone: true,
      cutAtMaxLength: true,
    },
  });
});

// Each row spoils one field of the sound frame. An end of 9 lies before the start of 10, and
// 80bb0000 is 48,000 a second. The flags are matched with their spaces because "03" also occurs
// inside 803e0000. The last row claims 4,294,967,295 samples where only two follow.
test.each([
  [AUDIO, "", "empty audio frame"],
  [" 03 0100feff", "", "truncated audio frame"],
  ["026331", "0263e9", "audio frame with malformed capture id"],
  ["ffffffffffffffff", "0000000000000000", "audio frame without a user"],
  ["14000000", "09000000", "audio frame with malformed times"],
  ["803e0000", "80bb0000", "audio frame at an unexpected sample rate"],
  [" 03 ", " 04 ", "audio frame with unknown flags"],
  ["02000000", "ffffffff", "audio frame length does not match its sample count"],
])("an audio frame with %s made %s is refused", (sound, spoilt, reason) => {
  expect(audioOf(AUDIO.replace(sound, spoilt))).toEqual({ ok: false, reason });
});

const friend = { id: "1", username: "ines", displayName: "" };
/**
 * The given fields are spread last, so a row can turn the event into a reply or spoil its lobbyId.
 */
const event = (fields: object) => parseBridgeLine(JSON.stringify({ type: "event", lobbyId: "9", ...fields }));

// "constructor" is a name that plain objects inherit, so a careless lookup by event name would
// find something. In the friends row the second entry lacks a relationship, and that one entry
// costs the whole event.
test.each([
  [{ type: "reply", id: 1.5, ok: true, result: {} }, "reply without a valid id"],
  [{ type: "reply", id: 1, ok: true, result: [] }, "reply without a result"],
  [{ type: "reply", id: 1, ok: false, error: { code: "odd", message: "" } }, "reply with a malformed error"],
  [{ event: "constructor" }, "unknown event"],
  [{ event: "lobby", state: "left", error: "odd" }, "lobby event with unknown error"],
  [{ event: "call", lobbyId: 9, state: "connected" }, "call event with malformed id"],
  [
    { event: "friends", friends: [{ ...friend, relationship: "friend" }, friend] },
    "friends event with malformed friends",
  ],
  [
    { event: "captureGap", captureId: "c", userId: "1", startedAtMs: 2, endedAtMs: 1 },
    "gap event with malformed times",
  ],
])("%j is dropped", (fields, reason) => {
  expect(event(fields)).toEqual({ ok: false, reason });
});

test("names are cleaned, and no field is passed on that the event does not have", () => {
  const came = { event: "participant", userId: "1", present: true };
  // The direction override is taken out of the username. The display name is a lone zero-width
  // space, so nothing of it is left to pass on.
  expect(event({ ...came, username: "in\u202Ees", displayName: "\u200B", role: "gm" })).toEqual({
    ok: true,
    value: { type: "event", lobbyId: "9", ...came, username: "ines" },
  });
  // An unknown status is softened to "unknown" instead of dropping the event, and an empty display
  // name gives way to the username.
  expect(
    event({ event: "friends", friends: [{ ...friend, relationship: "blocked", status: "odd" }] }),
  ).toMatchObject({
    value: { friends: [{ displayName: "ines", status: "unknown" }] },
  });
  expect(
    event({ event: "devices", input: [{ id: "m", name: "\u200B", isDefault: true }], output: [] }),
  ).toMatchObject({
    value: { input: [{ name: "Unnamed device" }] },
  });
  expect(readAudioDiagnostics({ backend: "sdk", call: null })).toBeNull();
});

test("no variable chooses the program of an installed build", () => {
  const env = { HALVEK_DISCORD_APPLICATION_ID: " 12345678901234567 ", HALVEK_DISCORD_BRIDGE_PATH: "/own" };
  const place = { resourcesFolder: "/r", appFolder: "/a", platform: "linux" };
  const found = (installed: boolean, exists = true) =>
    resolveDiscordAvailability({ ...place, installed }, env, () => exists);
  // Only the build that is not installed follows the path variable. The application id loses the
  // spaces around it.
  expect(found(false)).toMatchObject({ applicationId: "12345678901234567", bridgePath: "/own" });
  expect(found(true)).toMatchObject({ bridgePath: "/r/discord-bridge/halvek-discord-bridge" });
  expect(found(true, false)).toMatchObject({ reason: "bridge-missing" });
});
