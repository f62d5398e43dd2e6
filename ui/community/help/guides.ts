/**
 * The guides, which ship inside the page. To add one, write `guides/<slug>.md` and give it a line here. It begins with
 * `group:` in its front matter, its title as a heading, and one line in italics on what it covers.
 */
import { markdownBlocks, plainLine } from "../../entries/entry-body-blocks.ts";
import { type HelpGuide, NO_GROUP, readGuideFrontMatter } from "./guide-search.ts";
import accessibilitySettings from "./guides/accessibility-settings.md?raw";
import accountAndSync from "./guides/account-and-sync.md?raw";
import askAndHighscribe from "./guides/ask-and-highscribe.md?raw";
import calendars from "./guides/calendars.md?raw";
import classesAndFactions from "./guides/classes-and-factions.md?raw";
import collaboration from "./guides/collaboration.md?raw";
import creatingYourFirstCharacter from "./guides/creating-your-first-character.md?raw";
import dialoguesAndQuests from "./guides/dialogues-and-quests.md?raw";
import dictationAndTranscripts from "./guides/dictation-and-transcripts.md?raw";
import gettingStarted from "./guides/getting-started.md?raw";
import historyAndTheBin from "./guides/history-and-the-bin.md?raw";
import howLinkingWorks from "./guides/how-linking-works.md?raw";
import importing from "./guides/import.md?raw";
import languages from "./guides/languages.md?raw";
import manuscriptsAndExport from "./guides/manuscripts-and-export.md?raw";
import maps from "./guides/maps.md?raw";
import packs from "./guides/packs.md?raw";
import preparingACampaign from "./guides/preparing-a-campaign.md?raw";
import theLiveTable from "./guides/the-live-table.md?raw";
import theProvingGround from "./guides/the-proving-ground.md?raw";
import theSpoilerSystem from "./guides/the-spoiler-system.md?raw";
import trees from "./guides/trees.md?raw";
import validationWarnings from "./guides/validation-warnings.md?raw";
import worldBuilder from "./guides/world-builder.md?raw";

/** By slug. Their order is that of the lists, and breaks ties in a search. */
const SOURCES = {
  "getting-started": gettingStarted,
  "creating-your-first-character": creatingYourFirstCharacter,
  "world-builder": worldBuilder,
  "how-linking-works": howLinkingWorks,
  "the-spoiler-system": theSpoilerSystem,
  "validation-warnings": validationWarnings,
  calendars,
  trees,
  maps,
  "classes-and-factions": classesAndFactions,
  languages,
  "ask-and-highscribe": askAndHighscribe,
  "manuscripts-and-export": manuscriptsAndExport,
  "dialogues-and-quests": dialoguesAndQuests,
  "preparing-a-campaign": preparingACampaign,
  "the-live-table": theLiveTable,
  "the-proving-ground": theProvingGround,
  "dictation-and-transcripts": dictationAndTranscripts,
  "account-and-sync": accountAndSync,
  collaboration,
  packs,
  import: importing,
  "history-and-the-bin": historyAndTheBin,
  "accessibility-settings": accessibilitySettings,
};

/**
 * Built once, when the module loads. The same guide objects therefore go into every search, which
 * the cache of plain texts in `guide-search.ts` depends on. `Object.entries` keeps the written
 * order for these slugs, but would move a slug that is a whole number, such as "7", to the front.
 */
export const HELP_GUIDES: readonly (HelpGuide & { covers: string })[] = Object.entries(SOURCES).map(
  ([slug, markdown]) => {
    // The front matter has to be cut first, because the title and the summary are found by their
    // place at the top of the body.
    const { body, fields } = readGuideFrontMatter(markdown);
    // The first block is the title and the second is what the guide covers; later blocks are not
    // looked at. The slug stands in only when the body has no blocks at all, since a default
    // replaces `undefined` and not the empty string that a block without `text` gives.
    const [title = slug, covers = ""] = markdownBlocks(body)
      .slice(0, 2)
      .map((block) => ("text" in block ? plainLine(block.text) : ""));
    // `markdown` stays whole, front matter included, because the search and the article each cut
    // it themselves. A missing `group` stays undefined here.
    return { slug, title, covers, group: fields.get("group"), markdown };
  },
);

/**
 * The groups with their guides, built anew at each call. The fallback name is the one that search
 * hits use, so a guide without a group is labelled alike in both places.
 */
export function guideGroups() {
  const groupOf = ({ group }: HelpGuide) => group ?? NO_GROUP;
  // A `Set` keeps the order of first appearance, so a group stands where its first guide does.
  // Guides in groups A, B, A give A with two guides, then B with one. Names are unique and no
  // group is empty.
  return [...new Set(HELP_GUIDES.map(groupOf))].map((name) => ({
    name,
    guides: HELP_GUIDES.filter((guide) => groupOf(guide) === name),
  }));
}
