/** A world in which all that is hidden carries a marker, for tests that look where it turns up. */
import type { Schema, SchemaFieldDef } from "../common/schemas.ts";
import { dump, load } from "../common/yaml.ts";
import { BUNDLED_SCHEMAS } from "../core/formats/entry-types/built-in-schemas.ts";

export const MARKER = "Zqxsecret";
/** In the names of all hidden entries, and nowhere else. */
export const HIDDEN_NAME = `${MARKER}name`;
export const TYPES = BUNDLED_SCHEMAS.map(({ yaml }) => load(yaml) as Schema).filter(
  ({ id }) => id !== "asset",
);

const PICTURE = "images/open.svg";
const HIDDEN_PICTURE = `images/${MARKER}.svg`;
const EMPTY_SVG = '<svg xmlns="http://www.w3.org/2000/svg" width="1" height="1"/>';

/** In an item, in the midst of a quote, and in a comment that ends below. */
const HIDDEN_WITHIN = `- Said.\n\n  > [spoiler:hidden] ${MARKER}\n\n> Said.\n>\n> [spoiler:hidden] ${MARKER} <!-- and\n\n${MARKER} --> ${MARKER}\n`;

function sampleOf(field: SchemaFieldDef, words: string): unknown {
  if (field.type === "link") return `[[hidden-${field.target_type}]]`;
  if (field.type === "link_list")
    // The last one as people write it by hand.
    return ["[[open-x]]", "[[hidden-x]]", "hidden-x"].map((link) =>
      link.replace("x", field.target_type ?? "place"),
    );
  if (field.type === "long_text") return `${words}\n\n> [spoiler:hidden]\n> ${MARKER}\n`;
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
    const texts = fields.filter((field) => field.type === "text").map(({ id }) => id);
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
          { path: HIDDEN_PICTURE, caption: MARKER },
        ],
      }),
      relationships: [{ person: "[[hidden-character]]", type: "parent", label: MARKER }],
      ...(type === "language" && { translator_enabled: true }),
    };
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
        `---\n${dump(open)}---\n> [spoiler:hidden]\n> ${MARKER}\n\nKnown to [[hidden-character]].<!-- ${MARKER} -->\n\n![${MARKER}](${HIDDEN_PICTURE})\n\n${HIDDEN_WITHIN}`,
      ],
      [`${folder}/hidden-${type}.md`, `---\n${dump(hidden)}---\n${MARKER} knows [[open-${type}]].\n`],
    ];
  });
  const picture = { id: "hidden-picture", name: MARKER, spoiler_level: "hidden", file_path: HIDDEN_PICTURE };
  const word = { headword: "Veth", meanings: [{ english: `name of [[hidden-character|${MARKER}]]` }] };
  return {
    ...(Object.fromEntries(files) as Record<string, string>),
    "assets/hidden-picture.md": `---\n${dump(picture)}---\n`,
    "languages/open-language/vocabulary/veth.md": `---\n${dump(word)}---\n`,
    [PICTURE]: EMPTY_SVG,
    [HIDDEN_PICTURE]: EMPTY_SVG,
  };
}
