/* What the core does without a window, each beside the least that the disk and the parser need for it. */
import { readFileSync } from "node:fs";
import { open } from "node:fs/promises";
import { join } from "node:path";
import { ABSENT } from "../../common/persistence.ts";
import { loadAllEntries } from "../../core/formats/entry-file-format.ts";
import { persistEntryIntent } from "../../core/entries/entry-intents.ts";
import { splitFrontMatter } from "../../common/front-matter.ts";
import { listMarkdownFiles } from "../../core/disk/markdown-files.ts";
import { yamlCompat } from "../../common/yaml.ts";

/** The median of some runs in milliseconds, after one that warms up. */
async function timeOf(work, runs = 5) {
  await work();
  const times = [];
  for (let run = 0; run < runs; run += 1) {
    const started = performance.now();
    await work();
    times.push(performance.now() - started);
  }
  return times.toSorted((one, other) => one - other)[runs >> 1];
}

export async function measureLoading(world) {
  const files = (await listMarkdownFiles(world)).map((file) => join(world, file));
  const readAll = () => files.map((file) => readFileSync(file, "utf8"));
  return {
    read: await timeOf(readAll),
    // Asked for a schema, the core's reader takes no short cut of its own.
    readAndParse: await timeOf(() =>
      readAll().map((text) =>
        yamlCompat.load(splitFrontMatter(text).block, { schema: yamlCompat.CORE_SCHEMA }),
      ),
    ),
    load: await timeOf(() => loadAllEntries(world)),
  };
}

export async function measureSaving(world) {
  const body = "The sea lends back a country for eleven days at a time. ".repeat(60);
  let expectedByteHash = ABSENT;
  const save = async () => {
    const member = {
      type: "character",
      id: "hesper",
      frontmatter: { id: "hesper", name: `Hesper ${performance.now()}` },
      body,
      expectedByteHash,
      derivation: "authored",
    };
    const request = { intent: "Save hesper", subsystem: "entries:save", members: [member] };
    const answer = await persistEntryIntent(world, request, { character: "characters" });
    if (!answer.ok) throw new Error(answer.error);
    expectedByteHash = answer.results[0].byteHash;
  };
  const writeFlushed = async () => {
    const file = await open(join(world, "plain.md"), "w");
    await file.writeFile(body);
    await file.sync();
    await file.close();
  };
  return { save: await timeOf(save, 101), flushedWrite: await timeOf(writeFlushed, 101) };
}
