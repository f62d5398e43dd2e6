import type { Schema, Node } from "@tiptap/pm/model";
import { DOMParser as DocumentParser } from "@tiptap/pm/model";

/** Makes a document of the HTML that `markdownToEditorHtml` writes. */
export function parseEditorHtml(schema: Schema, html: string): Node {
  const { body } = new DOMParser().parseFromString(`<body>${html}</body>`, "text/html");
  return DocumentParser.fromSchema(schema).parse(body, { preserveWhitespace: "full" });
}
