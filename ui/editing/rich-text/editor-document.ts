import type { Schema, Node } from "@tiptap/pm/model";
import { DOMParser as DocumentParser } from "@tiptap/pm/model";

/** Makes a document of the HTML that `markdownToEditorHtml` writes. */
export function parseEditorHtml(schema: Schema, html: string): Node {
  // As safe as the browser's parser for whole pages, and several times quicker.
  const { body } = document.implementation.createHTMLDocument();
  body.innerHTML = html;
  return DocumentParser.fromSchema(schema).parse(body, { preserveWhitespace: "full" });
}
