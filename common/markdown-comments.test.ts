import { expect, test } from "vitest";

import { withoutComments } from "./markdown-comments.ts";

test.each([
  ["a<!-- b\nc -->d", "ad"],
  ["a <!-- b\n\nc", "a "],
  ["`<!--` a\n\n```\n<!-- b\n```\n\n~~~\n<!-- c\n~~~", null],
  ["a\n\n[//]: # (b)\n[c]: <> 'd'\n\n[e]: #f", "a\n\n\n\n\n[e]: #f"],
  // The editor writes what is typed as signs: a whole comment is meant as one, a lone beginning is not.
  ["a \\<!-- b --> c", "a  c"],
  ["a \\<!-- b", null],
  // What only looks like code hides nothing less.
  ["\\`a <!-- b -->c\\`", "\\`a c\\`"],
  ["a ``` b\n\n<!-- c -->\n\nd ``` e", "a ``` b\n\n\n\nd ``` e"],
  ["> ```\n> a\n\n<!-- b -->\n\n```\n<!-- c -->\n```", "> ```\n> a\n\n\n\n```\n<!-- c -->\n```"],
  ["a <!-- b\n\n``` -->\n\n<!-- c -->", "a \n\n"],
  [
    "- `` <!-- ` `` <!-- a -->\r\n  ```\r\n  <!--\r\n  ```\r\n\r\n~~~\r\n[//]: # (b)",
    "- `` <!-- ` `` \r\n  ```\r\n  <!--\r\n  ```\r\n\r\n~~~\r\n[//]: # (b)",
  ],
])("the comments go from %j", (text, shown) => {
  expect(withoutComments(text)).toBe(shown ?? text);
});
