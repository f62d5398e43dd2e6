/* Entries as large as patient people make them. */
import { mkdir, writeFile } from "node:fs/promises";
import { join } from "node:path";

/**
 * Adds two oversized entries to an existing world: one very long text, and one form with many
 * filled fields together with the schema for its type. The paragraph repeated in the text links to
 * the form by its id, `large-form`.
 */
const PARAGRAPH =
  "For three years no tide came in. The flats were ploughed, **fenced**, sold, and then drowned in an afternoon, " +
  "and [[large-form|the ledger]] of what was lost was begun that night.\n\n";

/** A text of 200 KB. */
export async function writeLongText(world) {
  const head = "---\nid: long-text\nname: The long text\n---\n";
  // The paragraph has 180 characters, so 1,112 copies make 200,160. The folder `places` must
  // already exist.
  await writeFile(
    join(world, "places", "long-text.md"),
    head + PARAGRAPH.repeat(Math.ceil(200_000 / PARAGRAPH.length)),
  );
}

/** An entry type with 100 fields, and an entry that fills them all. */
export async function writeLargeForm(world) {
  // One list of ids feeds both the schema and the entry, so their fields always match.
  const fields = Array.from({ length: 100 }, (_, index) => `field_${index + 1}`);
  const type = [
    "id: ledger\nname: Ledger\nplural_name: Ledgers\nfolder: ledgers\nicon: L\nsort_order: 200",
    "description: What was lost\ncustom: true\nfields:",
    ...fields.map((id, index) => `  - { id: ${id}, name: Field ${index + 1}, type: text }`),
  ];
  const entry = [
    "---",
    "id: large-form",
    "name: The ledger",
    ...fields.map((id) => `${id}: One boat`),
    "---",
    "",
  ];
  await mkdir(join(world, "_schemas"), { recursive: true });
  // Without `recursive` this throws when the folder exists, so a world can take the form only
  // once.
  await mkdir(join(world, "ledgers"));
  await writeFile(join(world, "_schemas", "ledger.yaml"), `${type.join("\n")}\n`);
  await writeFile(join(world, "ledgers", "large-form.md"), entry.join("\n"));
}
