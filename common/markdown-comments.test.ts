import { expect, test } from "vitest";

import { withoutComments } from "./markdown-comments.ts";

test.each([
  ["a<!-- b\nc -->d", "ad"],
  ["a <!-- b\n\nc", "a "],
  ["`<!--` a\n\n```\n<!-- b\n```\n\n~~~\n<!-- c\n~~~", null],
  ["a\n\n[//]: # (b)\n[c]: <> 'd'\n\n[e]: #f", "a\n\n\n[e]: #f"],
  // Or it would end the quote that it stands in, and with it what the quote hides.
  ["> a\n> [//]: # (b)\n> c\n\n- [//]: # (d)\n- e", "> a\n> c\n\n- e"],
  // The editor writes what is typed as signs: a whole comment is meant as one, a lone beginning is not.
  ["a \\<!-- b --> c", "a  c"],
  ["a \\<!-- b", null],
  // An arrow in a hidden passage ends the comment, and shows none of the passage.
  ["a \\<!-- b\n\n> [spoiler:hidden] c --> d\n>\n> e\n\nf", "a \n\nf"],
  ["a <!-- b\n> [spoiler:hidden] c -->\nd\n\ne", "a \n\ne"],
  ["<!--\n> [spoiler:hidden] a\n-->\nb", "\nb"],
  ["<!--\n> [spoiler:hidden] a\n-->\n> [spoiler:hidden] b\nc\n\nd", "\n\nd"],
  ["a <!-- b\n> [spoiler:hidden] c\n<!-- beat: d -->\ne", "a \n\ne"],
  // What only looks like code hides nothing less.
  ["\\`a <!-- b -->c\\`", "\\`a c\\`"],
  ["a ``` b\n\n<!-- c -->\n\nd ``` e", "a ``` b\n\n\n\nd ``` e"],
  ["[[a|b`c]] <!-- d --> [[e|f`g]]", "[[a|b`c]]  [[e|f`g]]"],
  ["> ```\n> a\n\n<!-- b -->\n\n```\n<!-- c -->\n```", "> ```\n> a\n\n\n\n```\n<!-- c -->\n```"],
  ["a <!-- b\n\n``` -->\n\n<!-- c -->", "a \n\n"],
  [
    "- `` <!-- ` `` <!-- a -->\r\n  ```\r\n  <!--\r\n  ```\r\n\r\n~~~\r\n[//]: # (b)",
    "- `` <!-- ` `` \r\n  ```\r\n  <!--\r\n  ```\r\n\r\n~~~\r\n[//]: # (b)",
  ],
])("the comments go from %j", (text, shown) => {
  expect(withoutComments(text)).toBe(shown ?? text);
});
