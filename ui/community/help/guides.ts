/**
 * The guides, which ship inside the page. To add one, write `guides/<slug>.md` and give it a line here. It begins with
 * `group:` in its front matter, its title as a heading, and one line in italics on what it covers.
 */
import { markdownBlocks } from "../../entries/entry-body-blocks.ts";
import { type HelpGuide, NO_GROUP, plainLine, readGuideFrontMatter } from "./guide-search.ts";
import accessibilitySettings from "./guides/accessibility-settings.md?raw";
import creatingYourFirstCharacter from "./guides/creating-your-first-character.md?raw";
import gettingStarted from "./guides/getting-started.md?raw";
import howLinkingWorks from "./guides/how-linking-works.md?raw";
import theSpoilerSystem from "./guides/the-spoiler-system.md?raw";
import validationWarnings from "./guides/validation-warnings.md?raw";

/** By slug. Their order is that of the lists, and breaks ties in a search. */
const SOURCES = {
  "getting-started": gettingStarted,
  "creating-your-first-character": creatingYourFirstCharacter,
  "how-linking-works": howLinkingWorks,
  "the-spoiler-system": theSpoilerSystem,
  "validation-warnings": validationWarnings,
  "accessibility-settings": accessibilitySettings,
};

export const HELP_GUIDES: readonly (HelpGuide & { covers: string })[] = Object.entries(SOURCES).map(
  ([slug, markdown]) => {
    const { body, fields } = readGuideFrontMatter(markdown);
    const [title = slug, covers = ""] = markdownBlocks(body)
      .slice(0, 2)
      .map((block) => ("text" in block ? plainLine(block.text) : ""));
    return { slug, title, covers, group: fields.get("group"), markdown };
  },
);

export function guideGroups() {
  const groupOf = ({ group }: HelpGuide) => group ?? NO_GROUP;
  return [...new Set(HELP_GUIDES.map(groupOf))].map((name) => ({
    name,
    guides: HELP_GUIDES.filter((guide) => groupOf(guide) === name),
  }));
}
