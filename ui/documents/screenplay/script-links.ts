/** Links to entries inside the text of a screenplay. */
import { extractWikiLinks, type WikiLinkInText } from "../../store/rules/wiki-links.ts";
import { linkWords, withLinksAs, type NameOf } from "../link-names.ts";
import type { ScriptElement } from "./elements.ts";

/** A link stands in one line: brackets around several are another program's note, and stay text. */
export function scriptLinks(text: string): WikiLinkInText[] {
  return extractWikiLinks(text).filter(({ start, end }) => !text.slice(start, end).includes("\n"));
}

export function withLinksAsNames(text: string, nameOf: NameOf): string {
  return withLinksAs(text, (link) => linkWords(link, nameOf).replace(/[\r\n]+/g, " "), scriptLinks(text));
}

/** An element as it stands on paper. */
export function printedElement({ type, text }: ScriptElement, nameOf: NameOf): ScriptElement {
  const named = withLinksAsNames(text, nameOf);
  const isInCapitals = type === "scene_heading" || type === "character" || type === "transition";
  return { type, text: isInCapitals ? named.toUpperCase() : named };
}
