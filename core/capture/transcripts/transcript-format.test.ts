/*
 * Feeds transcripts to the parser, mostly built line by line from a fixed header and small record
 * makers, and checks both what is kept and which issues are reported. The cases cover removals,
 * records after the end, damaged lines and a header of another version. Two more look at the
 * writing side: what `serialise` drops or refuses, and how a file without an end is sealed on disk
 * and then read back.
 */
import { readFile } from "node:fs/promises";
import { join } from "node:path";

import { expect, test } from "vitest";

import { worldOnDisk } from "../../../test/world-on-disk.ts";
import { sealInterruptedTranscript } from "./transcript-store.ts";
import { parseTranscriptText, serialise } from "./transcript-format.ts";

// People have files like this one. If it no longer reads, neither do theirs.
const HEADER =
  '{"t":"header","formatVersion":1,"captureId":"c1","product":"campaign","contextId":"x","startedAt":"2026-03-01T19:00:00Z"}';
const END = '{"t":"end","status":"complete","endedAt":"2026-03-01T20:00:00.5Z"}';
const speaker = (displayName: string) => ({
  t: "speaker",
  speaker: {
    speakerKey: "s1",
    discordUserId: null,
    halvekAccountUid: null,
    participantRef: null,
    displayName,
  },
});
/**
 * The id is built from the header's capture and the same `seq`, as the parser demands, and
 * `change` can break one field at a time. The U+2028 in the text goes into the line unescaped, so
 * this also shows that only "\n" separates records.
 */
const segment = (seq: number, change: object = {}) => ({
  t: "segment" as const,
  segment: {
    segmentId: `c1:${seq}`,
    seq,
    speakerKey: "s1",
    startedAtMs: seq * 1000,
    endedAtMs: seq * 1000 + 500,
    text: "Words\u2028more.",
    source: "discord-remote" as const,
    ...change,
  },
});
const read = (...lines: unknown[]) =>
  parseTranscriptText(
    [HEADER, ...lines.map((line) => (typeof line === "string" ? line : JSON.stringify(line))), ""].join("\n"),
    null,
  );

test("a removal hides what came before it, and after the end only names and removals count", () => {
  const removal = { t: "remove-speaker", speakerKey: "s1", removedAt: "2026-03-01T19:30:00Z" };
  expect(
    read(
      speaker("Ada"),
      segment(1),
      removal,
      segment(3),
      segment(2),
      segment(1),
      END,
      segment(4),
      speaker(" A\u202Eda L "),
    ),
  ).toMatchObject({
    issues: [
      { kind: "duplicate-segment", seq: 1 },
      { kind: "record-after-end", line: 9 },
    ],
    transcript: {
      status: "complete",
      segments: [{ seq: 2 }, { seq: 3 }],
      speakers: [{ displayName: "Ada L", verified: false }],
      gaps: [],
    },
  });
});

test.for([
  ["a fraction of a millisecond", segment(1, { startedAtMs: 1000.5 })],
  ["another capture's segment", segment(1, { segmentId: "c2:1" })],
  ["blank words", segment(1, { text: "  " })],
  ["a name of invisible characters", speaker("\u200B\u202E")],
  [
    "a removal that is nobody's",
    { t: "gap", gap: { startedAtMs: 0, endedAtMs: 1, speakerKey: null, reason: "participant-removed" } },
  ],
  ["a kind that every object has", { t: "constructor" }],
  ["a second header", HEADER],
])("a line with %s is passed over", ([, line]) => {
  // The end record keeps a missing-end issue and its derived gap out of the result, so the damaged
  // line is the only thing reported.
  expect(read(line, END)).toMatchObject({
    issues: [{ kind: "corrupt-line", line: 2 }],
    transcript: { segments: [], speakers: [], gaps: [] },
  });
});

test("a newer format is refused whole", () => {
  expect(parseTranscriptText(`${HEADER.replace(":1,", ":2,")}\n`, null)).toMatchObject({
    ok: false,
    reason: "unreadable",
  });
});

test("nothing is written that its reader does not know", () => {
  expect(serialise(segment(1, { samples: [1, 2, 3] }), "c1")).not.toContain("samples");
  // JSON writes this character as six, so 16,000 of them make 96,000 bytes and pass the limit of
  // 65,536.
  expect(() => serialise(segment(1, { text: "\u0001".repeat(16_000) }), "c1")).toThrow("over the line limit");
});

test("a transcript that a crash left open is sealed once, and reads as it did before", async () => {
  await using home = await worldOnDisk({ "c1.jsonl": `${HEADER}\n${JSON.stringify(segment(1))}\n` });
  const path = join(home.world, "c1.jsonl");
  const seal = () => sealInterruptedTranscript(path, "2026-03-02T08:00:00Z");
  // The second call finds the end that the first one wrote and leaves the file alone.
  expect([await seal(), await seal()]).toEqual([true, false]);
  expect(parseTranscriptText(await readFile(path, "utf8"), null)).toMatchObject({
    issues: [],
    transcript: { status: "interrupted", gaps: [{ startedAtMs: 1500, reason: "interrupted" }] },
  });
});
