/*
 * Checks that a hidden picture leaves a text with its caption and any link around it, however its
 * path is written, while other pictures stay.
 */
import { expect, test } from "vitest";

import { withoutPicturesIn } from "./hidden-pictures.ts";

/**
 * In lower case and without `./`, since addresses are brought to that form before they are
 * compared.
 */
const files = new Set(["images/spy.png", "images/spy (2.png"]);

test.each([
  ["a ![b](images/spy.png) ![c](open.png)", "a  ![c](open.png)"],
  ["a [![b](images/spy.png)](https://merrow.org) c", "a  c"],
  ["a ![b [c] \\[d\\]](./Images/spy.png 'e') f", "a  f"],
  ["a ![b](<images/spy (2.png> 'c (d)') e", "a  e"],
  // Its words tell as much where the link is none.
  ["a \\[b](images/spy.png) ![c \\[ d](images%2Fspy.png)", "a \\ "],
  ["a <img alt='b < c' src='images/spy.png'> d\n\n> [e]: images/spy.png\n", "a  d\n\n\n"],
  ["<!-- <img src='images/spy.png' --> a", "<!-- --> a"],
  ["a <b and c = 3 ![d](images/spy.png) e", "a <b and c = 3  e"],
  ["a\n\nb](images/spy.png) c", "a\n\n c"],
  ["[e]:images/spy.png\n[f]:\n  <images/spy.png>\n[g]:\nh", "\n\n[g]:\nh"],
])("a hidden picture goes from %j with its words", (text, shown) => {
  expect(withoutPicturesIn(text, files)).toBe(shown);
});

test.each(["\\[", "[", "<img ", "[a](", "[a](<", '<!--<a b="-->'])(
  "a stranger's long row of %j holds up nobody",
  (sign) => {
    // No time is measured: a search of quadratic cost would run past the test runner's limit.
    const row = sign.repeat(100_000);
    expect(withoutPicturesIn(row, files)).toBe(row);
    // How much of the row goes with the picture is left open.
    expect(withoutPicturesIn(`${row}![a](images/spy.png)`, files).length).toBeLessThanOrEqual(row.length);
  },
);
