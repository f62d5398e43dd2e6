/*
 * Pins the mapping between one-file addresses and their world-relative paths in both directions.
 * The table checks that the two functions undo each other. The other tests hold them to their ways
 * of failing: null for a path, a throw for an address.
 */
import type { OneFileObjectAddress } from "../../common/one-file.ts";
import { expect, test } from "vitest";
import { oneFileAddressOfPath, oneFileObjectPath } from "./one-file-address.ts";

test.each<[OneFileObjectAddress, string]>([
  [{ kind: "vocabulary", id: "sun", scope: "elvish" }, "languages/elvish/vocabulary/sun.md"],
  [{ kind: "edge", id: "types" }, "relationships/types.yaml"],
  [{ kind: "schema", id: "Big Name" }, "_schemas/Big Name.yaml"],
  [{ kind: "calendar", id: ".hidden" }, "calendars/.hidden.yaml"],
  [{ kind: "enum_list", id: "x.md" }, "_enums/x.md.yaml"],
])("%j lives at %s, and nothing else does", (address, relativePath) => {
  expect(oneFileObjectPath(address)).toBe(relativePath);
  expect(oneFileAddressOfPath(relativePath)).toEqual(address);
});

test("a path that no object can have names none", () => {
  // These fail at two stages. `/_enums/a.yaml` matches no shape, because it splits into three
  // parts instead of two. `_enums/a..b.yaml` does match one, but building its path again throws,
  // and that becomes null.
  const paths = [
    "_enums/colours.yml",
    "calendars/_config.json",
    "_schemas/sub/x.yaml",
    "languages/elvish/words/sun.md",
    "languages//vocabulary/sun.md",
    "_enums/.yaml",
    "_enums/a..b.yaml",
    "/_enums/a.yaml",
    "characters/a.yaml",
  ];
  expect(paths.filter((relativePath) => oneFileAddressOfPath(relativePath) !== null)).toEqual([]);
});

test("an address that names no single file is refused, its id first", () => {
  for (const id of ["", ".", "..", "a..b", "a/b", "a\\b", "a\0b"]) {
    // The scope `a/b` is unusable too, so an error that names the id proves that the id is checked
    // first.
    expect(() => oneFileObjectPath({ kind: "vocabulary", id, scope: "a/b" })).toThrow(
      `'${id}' is not a usable object id: it would not name one file inside its folder`,
    );
  }
  expect(() => oneFileObjectPath({ kind: "vocabulary", id: "sun", scope: "a/b" })).toThrow(
    "usable language id",
  );
  expect(() => oneFileObjectPath({ kind: "vocabulary", id: "sun" })).toThrow(
    "a vocabulary word needs its language id",
  );
  expect(() => oneFileObjectPath({ kind: "entry" as "edge", id: "x" })).toThrow(
    "'entry' is not a one-file object family",
  );
});
