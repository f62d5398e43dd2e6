/** What every export of a screenplay begins with: its words as they stand on paper. */
import type { NameOf } from "../link-names.ts";
import type { PageSize } from "../page-sizes.ts";
import type { ScriptElement } from "./elements.ts";
import { parseScript } from "./read-script.ts";
import { printedElement, withLinksAsNames } from "./script-links.ts";
import {
  titlePageFields,
  titleValue,
  withTitleValues,
  writeTitlePage,
  type TitlePageField,
} from "./title-page.ts";
import { writeScript } from "./write-script.ts";

export interface ScriptExportOptions {
  /** The document's name. */
  title: string;
  nameOf: NameOf;
  titlePage: boolean;
  pageSize: PageSize;
}

/** In the middle of the title page, under the title. */
export const CREDIT_KEYS = ["Credit", "Author", "Source"] as const;
export const FOOT_KEYS = ["Draft date", "Contact", "Copyright"] as const;

export function exportScriptElements(source: string, nameOf: NameOf): ScriptElement[] {
  return parseScript(source).elements.map((element) => printedElement(element, nameOf));
}

/** The script's own title page, with the document's name where it has no title. */
export function exportTitleFields(source: string, title: string, nameOf: NameOf): TitlePageField[] {
  const fields = titlePageFields(parseScript(source).titlePage)
    .map(({ key, value }) => ({ key, value: withLinksAsNames(value, nameOf) }))
    .filter(({ value }) => value !== "");
  const added = new Map<string, string>();
  if (titleValue(fields, "Title") === "" && title.trim() !== "") added.set("Title", title.trim());
  if (titleValue(fields, "Credit") === "" && titleValue(fields, "Author") !== "")
    added.set("Credit", "Written by");
  return withTitleValues(fields, added);
}

/** Other programs take `[[…]]` for a note and hide it, so links are written as names here too. */
export function scriptFountainText(source: string, title: string, nameOf: NameOf): string {
  return writeScript({
    titlePage: writeTitlePage(exportTitleFields(source, title, nameOf)),
    elements: exportScriptElements(source, nameOf),
  });
}
