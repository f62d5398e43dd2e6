/** A world in which all that is hidden carries a marker, for tests that look where it turns up. */
import { drawingBlock } from "../common/maps/drawing-block.ts";
import type { Schema, SchemaFieldDef } from "../common/schemas.ts";
import { dump, load } from "../common/yaml.ts";
import { BUNDLED_SCHEMAS } from "../core/formats/entry-types/built-in-schemas.ts";

export const MARKER = "Zqxsecret";
/** In the names of all hidden entries, and nowhere else. */
export const HIDDEN_NAME = `${MARKER}name`;
/** A type of the world's own, with what no built-in one has: a table, and a text that was a long one before. */
const LEDGER = {
  id: "ledger",
  name: "Ledger",
  folder: "ledgers",
  sort_order: 99,
  fields: [
    { id: "was_long", name: "Told", type: "text" },
    { id: "accounts", name: "Accounts", type: "data_table", columns: [{ id: "a", name: "A", type: "text" }] },
  ],
} as unknown as Schema;
export const TYPES = [
  ...BUNDLED_SCHEMAS.map(({ yaml }) => load(yaml) as Schema).filter(({ id }) => id !== "asset"),
  LEDGER,
];

const PICTURE = "images/open.svg";
const VIEW = "images/view.svg";
const HIDDEN_PICTURE = `images/${MARKER}.svg`;
const DRAWING = "images/maps/open.map.svg";
/** Its picture has a hidden one in it. */
export const HIDDEN_RENDER = "open.map.png";
const EMPTY_SVG = '<svg xmlns="http://www.w3.org/2000/svg" width="1" height="1"/>';

/** In an item, in the midst of a quote, and in a comment that ends below. */
const HIDDEN_WITHIN = `- Said.\n\n  > [spoiler:hidden] ${MARKER}\n\n> Said.\n>\n> [spoiler:hidden] ${MARKER} <!-- and\n\n${MARKER} --> ${MARKER}\n`;

/**
 * What only the one reader of Markdown knows: a footnote, and links by a reference, in HTML and without words. The words of
 * a link are the story's own on paper, so they hide nothing here.
 */
const ODD_WAYS = `\n\nSaid.[^1] [they][spy] <a href="#/entries/hidden-character">they</a> [[hidden-character|]]\n\n[^1]: > [spoiler:hidden] ${MARKER}\n\n[spy]: #/entries/hidden-character\n`;

/** In a label, a link is no link on the page, and its words name what it leads to. */
const HIDDEN_LINK = `[[hidden-character|${MARKER}]]`;

/** What single types have beside their fields. */
const OWN_KEYS: Readonly<Record<string, object>> = {
  event: { participants: [{ character: "[[hidden-character]]", role: MARKER }] },
  // Of those who hide their factions.
  faction: {
    roles: [{ id: "ringer", title: "Ringer" }],
    tenures: [{ id: "held", role_id: "ringer", character: "[[closed-character]]", notes: MARKER }],
  },
  class: {
    class_stats: [{ key: "might", label: HIDDEN_LINK, type: "number", default: 1 }],
    class_levels: [
      {
        title: HIDDEN_LINK,
        features: [
          { id: "gift", type: "text", name: HIDDEN_LINK, description: "" },
          { id: "rise", type: "affect_stat", stat: "might", op: "add", value: 1 },
          { id: "pick", type: "choose_type", count: 1, entry_type: "spell", label: HIDDEN_LINK },
        ],
      },
    ],
  },
  language: {
    translator_enabled: true,
    registers: [{ id: "court", name: HIDDEN_LINK }],
    translation_modes: [{ id: "free", name: HIDDEN_LINK }],
  },
};

const withPassage = (words: string): string => `${words}\n\n> [spoiler:hidden]\n> ${MARKER}\n`;

function sampleOf(field: SchemaFieldDef, words: string): unknown {
  if (field.id === "was_long") return withPassage(words);
  if (field.type === "data_table") return [{ a: withPassage(words) }];
  if (field.type === "link") return `[[hidden-${field.target_type}]]`;
  if (field.type === "link_list")
    // The last one as people write it by hand.
    return ["[[open-x]]", "[[hidden-x]]", "hidden-x"].map((link) =>
      link.replace("x", field.target_type ?? "place"),
    );
  if (field.type === "long_text") return withPassage(words);
  if (field.type === "date") return 612;
  return field.type === "choice" ? field.options[0] : undefined;
}

/** Of each type an open entry with hidden passages, fields and neighbours, and one that is hidden whole. */
export function markedWorld(): Record<string, string> {
  const files = TYPES.flatMap(({ id: type, name, folder, fields }) => {
    const filled = (words: string) =>
      Object.fromEntries(
        fields.map((field) => [field.id, sampleOf(field, words)]).filter(([, value]) => value !== undefined),
      ) as object;
    const texts = fields.filter(({ id, type }) => type === "text" && id !== "was_long").map(({ id }) => id);
    const hiddenFields = {
      ...Object.fromEntries(texts.map((id) => [id, MARKER])),
      field_spoilers: Object.fromEntries(texts.map((id) => [id, "hidden"])),
    };
    const open = {
      id: `open-${type}`,
      name: `Open ${name}`,
      ...filled("Plain words."),
      ...hiddenFields,
      // The form of a character is looked at closely, and its picture would move the page.
      ...(type !== "character" && {
        images: [
          { path: PICTURE, caption: MARKER, spoiler_level: "hidden" },
          { path: HIDDEN_PICTURE, caption: `${MARKER} by [[hidden-character]]` },
        ],
      }),
      relationships: ["hidden", "closed"].map((one) => ({
        person: `[[${one}-character]]`,
        type: "parent",
        label: MARKER,
      })),
      ...(type === "map" && { drawing: DRAWING }),
      ...OWN_KEYS[type],
    };
    const pictures = type === "character" ? "" : "[[open-picture]]\n\n[[open-view]]\n\n";
    const hidden = {
      id: `hidden-${type}`,
      name: `${HIDDEN_NAME} ${name}`,
      aliases: [MARKER],
      tags: [MARKER],
      spoiler_level: "hidden",
      ...filled(MARKER),
    };
    return [
      [
        `${folder}/open-${type}.md`,
        `---\n${dump(open)}---\n> [spoiler:hidden]\n> ${MARKER}\n\nKnown to [[hidden-character]].<!-- ${MARKER} -->\n\n![${MARKER}](${HIDDEN_PICTURE})\n\n${pictures}${HIDDEN_WITHIN}${ODD_WAYS}`,
      ],
      [`${folder}/hidden-${type}.md`, `---\n${dump(hidden)}---\n${MARKER} knows [[open-${type}]].\n`],
    ];
  });
  const assets = [
    { id: "hidden-picture", name: MARKER, spoiler_level: "hidden", file_path: HIDDEN_PICTURE },
    { id: "open-picture", file_path: PICTURE, caption: MARKER, field_spoilers: { caption: "hidden" } },
    { id: "open-view", file_path: VIEW, caption: withPassage("Seen.") },
  ].map((asset) => [`assets/${asset.id}.md`, `---\n${dump(asset)}---\n`]);
  // Tavro writes a tie or a membership into both of its ends, and an office into the faction. These hide them.
  const closed = {
    id: "closed-character",
    name: "Closed Character",
    relationships: [{ person: "[[open-character]]", type: "child", label: MARKER }],
    field_spoilers: { relationships: "hidden", factions: "hidden" },
  };
  const guild = {
    id: "guild",
    name: "Guild",
    members: [{ character: "[[closed-character]]", role: MARKER }],
  };
  const closedGuild = { id: "closed-guild", name: "Closed Guild", field_spoilers: { roles: "hidden" } };
  const held = [{ id: "a", class: "[[open-class]]", level: 1 }];
  const friend = {
    id: "friend",
    name: "Friend",
    classes: held,
    relationships: [{ person: "[[apprentice]]", type: "custom", label: HIDDEN_LINK }],
    faction_memberships: [{ faction: "[[closed-guild]]", role: MARKER }],
  };
  const apprentice = {
    id: "apprentice",
    name: "Apprentice",
    classes: held,
    class_stats: { might: MARKER },
    class_values: { skills: { added: [MARKER] } },
    class_entries: [MARKER],
    field_spoilers: { classes: "hidden" },
  };
  const stamp = { kind: "stamp", id: "s", stamp: `image:${HIDDEN_PICTURE}`, x: 1, y: 1 };
  const layers = [{ id: "layer-1", name: "Layer 1", visible: true, items: [stamp] }];
  const word = { headword: "Veth", meanings: [{ english: `name of [[hidden-character|${MARKER}]]` }] };
  return {
    ...(Object.fromEntries(files) as Record<string, string>),
    ...(Object.fromEntries(assets) as Record<string, string>),
    "_schemas/ledger.yaml": dump(LEDGER),
    "characters/closed-character.md": `---\n${dump(closed)}---\n`,
    "factions/guild.md": `---\n${dump(guild)}---\n`,
    "factions/closed-guild.md": `---\n${dump(closedGuild)}---\n`,
    "characters/friend.md": `---\n${dump(friend)}---\n`,
    "characters/apprentice.md": `---\n${dump(apprentice)}---\n`,
    [DRAWING]: EMPTY_SVG.replace("/>", `>${drawingBlock({ version: 1, width: 9, height: 9, layers })}</svg>`),
    "languages/open-language/vocabulary/veth.md": `---\n${dump(word)}---\n`,
    [PICTURE]: EMPTY_SVG,
    [VIEW]: EMPTY_SVG,
    [HIDDEN_PICTURE]: EMPTY_SVG,
  };
}
