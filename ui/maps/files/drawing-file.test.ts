/*
 * Runs drawings through `parseMapDrawing` and `serialiseMapDrawing` to pin down the layout of the
 * file, what is mended on reading and what is painted on saving. Small helpers wrap a JSON block
 * or a few items in a bare SVG, so each case states only the part it is about. Cases that look at
 * the painting cut off the metadata first.
 */
import { expect, test } from "vitest";

import { newDrawing } from "../drawing/drawing.ts";
import { parseMapDrawing, serialiseMapDrawing } from "./drawing-file.ts";

const fileOf = (block: unknown) =>
  `<svg><tavro:document><![CDATA[${JSON.stringify(block)}]]></tavro:document></svg>`;
const withItems = (...items: unknown[]) =>
  parseMapDrawing(fileOf({ layers: [{ id: "l", name: "L", items }] }));
/**
 * The JSON block repeats the stored texts, so a pattern run over the whole file could match there
 * instead of in the picture.
 */
const pictureIn = (text: string) => text.slice(text.indexOf("</metadata>"));
const TRIANGLE = [
  [0, 0],
  [9, 0],
  [0, 9],
];

test("the layout of the file, which people's maps rely on", () => {
  // The height of 200.00004 shows the rounding: the file must say 200.
  const drawing = newDrawing({ width: 300, height: 200.00004 }, { kind: "image" });
  const text = serialiseMapDrawing(
    { ...drawing, layers: drawing.layers.slice(0, 1) },
    { imageHref: "a.png" },
  );
  expect(text).toContain(`width="300" height="200" viewBox="0 0 300 200" data-tavro-map="1">
  <metadata>
    <tavro:document><![CDATA[
    {
      "version": 1,`);
  expect(text).toContain(`    ]]></tavro:document>
  </metadata>
  <g data-tavro-base-group="true">
    <image x="0" y="0" width="300" height="200" href="a.png" preserveAspectRatio="none" data-tavro-base="image"/>
  </g>
  <g data-tavro-layer="layer-1" data-name="Land and water"/>
</svg>
`);
});

test("a save keeps every text, and whatever a newer Tavro wrote", () => {
  // The x of an item of unknown kind keeps all its digits, although the x of a known one is
  // rounded.
  const portal = { kind: "portal", id: "p", x: 0.123456 };
  // The text holds the end mark of a CDATA section and two characters that XML does not allow.
  // They must not stand in the file as they are, yet must come back unchanged.
  const label = { kind: "label", id: "t", text: "]]> <&\u0001\uffff", glow: 0.123456 };
  const first = parseMapDrawing(
    fileOf({ version: 2, moon: 1, layers: [{ id: "l", blend: "x", items: [portal, label] }] }),
  );
  expect(first.warnings).toHaveLength(2);
  const text = serialiseMapDrawing(first.drawing!);
  expect([text.includes("\u0001"), text.includes("\uffff")]).toEqual([false, false]);
  const { drawing } = parseMapDrawing(text);
  expect(drawing).toMatchObject({ moon: 1, layers: [{ blend: "x", items: [{ raw: portal }, label] }] });
  // Saving what was just read gives the same text, so opening and saving alone does not alter a
  // file.
  expect(serialiseMapDrawing(drawing!)).toBe(text);
});

// Each row has a stored item, the expected result and the warning. An undefined result means that
// the item is dropped; an undefined warning means that it is mended in silence.
test.each([
  [
    { kind: "shape", shape: "rect", x: 1, y: 1, scaleX: 0, opacity: 1.7 },
    { scaleX: 1, opacity: 1 },
    undefined,
  ],
  [{ kind: "shape", shape: "star", x: 1, y: 1 }, undefined, 'shape "star" is not rect or ellipse, dropped'],
  [{ kind: "stamp", stamp: "hill" }, undefined, "has no position, dropped"],
  [{ kind: "label", size: 2, from: " 7 " }, { size: 4, width: 4, from: "7" }, undefined],
  [{ kind: "label", id: "l" }, { kind: "label" }, 'tag "l" is already used, renamed "label-'],
  [
    { kind: "path", points: [[0, 1], { x: 2, y: 3 }, ["4", 5]] },
    {
      points: [
        [0, 1],
        [2, 3],
      ],
    },
    "had 1 unreadable point(s), skipped",
  ],
  [
    { kind: "region", points: TRIANGLE, linked_entries: ["", 7, "a"] },
    { linked_entry: "a", linked_entries: ["a"] },
    undefined,
  ],
  [
    { kind: "region", points: TRIANGLE, shapes: [{ points: TRIANGLE }] },
    { shapes: undefined },
    "shape 1 has no day or too few points",
  ],
  [{ kind: "constructor" }, { kind: "unknown" }, "is not known to this build"],
])("repairs %j", (stored, item, warning) => {
  // A row without an id gets "i". The row with "l" clashes with the id of the layer in
  // `withItems`, so layers and items share one set of tags.
  const { drawing, warnings } = withItems({ id: "i", ...stored });
  expect(drawing?.layers[0]?.items).toMatchObject(item ? [item] : []);
  expect(warnings).toHaveLength(warning ? 1 : 0);
  expect(warnings.join()).toContain(warning ?? "");
});

// A drawing is null only where nothing marks the file as one. With the mark but no readable block,
// the size is taken from the svg tag: the cut-off JSON still gives a width of 640. The row with
// five unusable values expects five warnings.
test.each([
  ["  ", null, 0],
  ["<svg/>", null, 1],
  ['<svg width="640" height="480" data-tavro-map="1"/>', { width: 640, height: 480 }, 1],
  ['<svg width="640"><tavro:document><![CDATA[{"wid]]></tavro:document>', { width: 640 }, 1],
  [
    fileOf({ width: -5, base: 7, scale: { pixels: 5 }, speeds: "x", layers: 1 }),
    { width: 2000, scale: undefined, speeds: undefined, layers: [{ name: "Layer 1" }] },
    5,
  ],
  [fileOf({ scale: { pixels: 5, distance: 1 }, speeds: [] }), { scale: { unit: "miles" }, speeds: [] }, 0],
])("reads %s", (text, drawing, warnings) => {
  expect(parseMapDrawing(text)).toMatchObject({ drawing, warnings: { length: warnings } });
});

test("nothing of a stranger's drawing can run or be fetched", () => {
  const url = "url(https://evil.example/a)";
  const at = { x: 1, y: 1 };
  const items = [
    { kind: "shape", id: "a", shape: "rect", ...at, fill: url, stroke: url },
    { kind: "region", id: `b) ${url}`, points: TRIANGLE, hatch: "lines", stroke: url },
    { kind: "label", id: "c", text: "<script>alert(1)</script>", font: url, from: '" onload="alert(1)' },
    ...["https://evil.example/a.png", "//evil.example/a.png", "../../a.png", "javascript:alert(1)"].map(
      (file) => ({ kind: "stamp", ...at, stamp: `image:${file}`, tint: url }),
    ),
  ];
  const paint = { file: "https://evil.example/p.png", width: 1, height: 1 };
  const { drawing } = parseMapDrawing(
    `<script>alert(1)</script>${fileOf({ base: { kind: "paper", colour: url }, layers: [{ paint, items }] })}`,
  );
  const picture = pictureIn(serialiseMapDrawing(drawing!));
  expect(picture).not.toMatch(/<script|<image|" onload/);
  // The region's id contains a url as plain text in `data-tavro-item`, so that attribute is taken
  // out first. In what is left, each `url(` must point to a name inside the file and each `href`
  // must start with #.
  expect(picture.replace(/data-tavro-item="[^"]*"/g, "")).not.toMatch(/url\((?!#[\w-]+\))|href="[^#]/);
});

// Three lines of size 10 stand 12 apart around 0, and the label is drawn straight because no path
// is called "gone". The taper of width 8 grows from 0.3 to 4 on either side of the line, while a
// closed path is drawn as a plain stroke. `[^]` matches line breaks too.
test.each([
  [{ kind: "label", size: 10, text: "a\nb\nc", pathId: "gone" }, /y="-12">a[^]*y="0">b[^]*y="12">c/],
  [
    { kind: "path", points: TRIANGLE, closed: true, style: { taper: true, width: 0.2 } },
    /d="M0 0L9 0L0 9Z" fill="none"[^>]* stroke-width="0.5"/,
  ],
  [
    {
      kind: "path",
      points: [
        [0, 0],
        [10, 0],
      ],
      style: { taper: true, width: 8 },
    },
    /d="M0 0.3L10 4L10 -4L0 -0.3Z"/,
  ],
  [
    {
      kind: "region",
      points: TRIANGLE,
      strokeWidth: 0,
      dash: "dashed",
      linked_entry: "a",
      linked_entries: ["a", "b"],
    },
    /data-links="a, b"[^]*stroke="none"[^>]*dasharray="4 3"/,
  ],
  [
    { kind: "stamp", x: 0, y: 0, stamp: "hill" },
    /<symbol id="tavro-stamp-hill"[^]*fill="#f1e6cd"[^]*<path[^]*href="#tavro-stamp-hill"/,
  ],
  [{ kind: "stamp", x: 0, y: 0, stamp: "image:images/a b.png" }, /href="..\/a%20b.png"/],
])("paints %j", (item, picture) => {
  expect(pictureIn(serialiseMapDrawing(withItems(item).drawing!))).toMatch(picture);
});
