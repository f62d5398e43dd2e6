/*
 * Holds one kill scenario for a change that spans four kinds of file: an entry is renamed, a
 * second entry that links to it is rewritten, the list of event types is shortened and a picture
 * is added. All four go in as members of a single intent, so that recovery has to bring them to
 * one common state. Each member says what it expects to find, and `prepare` writes exactly those
 * texts.
 */
import { mkdir, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";

import { DEFAULT_EVENT_TYPES } from "../../common/world-settings.ts";
import { sha256OfBytes } from "../../core/disk/file-content-hash.ts";
import { entryByteHash } from "../../core/disk/byte-token.ts";
import { persistCrossFamilyIntent } from "../../core/entries/cross-family/cross-family-landing.ts";
import { recoverInterruptedTransactions } from "../../core/disk/landing-recovery.ts";
import type { KillScenario } from "./kill-at-every-step.ts";

const feast = "---\nid: feast\ntype: festival\n---\n";
const dance = "---\nid: dance\npart_of: '[[feast]]'\n---\n";
/**
 * Kept as one string because its hash is taken from the same characters that go to disk. Writing
 * the file with another indentation would make the expected hash wrong, though the settings were
 * the same.
 */
const types = JSON.stringify(DEFAULT_EVENT_TYPES, null, 2);
const picture = Buffer.from([0x89, 0x50, 0xff]);

/** An entry gets a new file name, and with it change a link to it, a settings file and a picture. */
export const renameAcrossFamilies: KillScenario = {
  async prepare(folder) {
    // The picture is missing from this list on purpose of the last member, which expects its path
    // to be `absent`.
    const files = { "events/feast.md": feast, "events/dance.md": dance, "event-types.json": types };
    for (const [path, content] of Object.entries(files)) {
      await mkdir(dirname(join(folder, path)), { recursive: true });
      await writeFile(join(folder, path), content);
    }
  },
  async operate(folder) {
    // The index refers to the order of `members`: 0 is the rename, which caused the other three.
    // It has to stay first in the list.
    const generated = { derivation: "generated", causedByIndex: 0 } as const;
    const outcome = await persistCrossFamilyIntent(
      folder,
      {
        intent: "Change file name event feast → great-feast",
        subsystem: "entry:rename",
        members: [
          {
            family: "entry-rename",
            type: "event",
            fromId: "feast",
            toId: "great-feast",
            frontmatter: { id: "great-feast" },
            body: "",
            expected: entryByteHash(feast),
            derivation: "authored",
          },
          {
            family: "entry",
            type: "event",
            id: "dance",
            frontmatter: { id: "dance", part_of: "[[great-feast]]" },
            body: "",
            expected: entryByteHash(dance),
            ...generated,
          },
          {
            family: "singleton",
            action: { family: "event-types", types: DEFAULT_EVENT_TYPES.slice(2) },
            expected: entryByteHash(types),
            ...generated,
          },
          {
            family: "opaque",
            relativePath: "images/feast.png",
            sourceBytes: picture,
            contentHash: sha256OfBytes(picture),
            size: picture.length,
            media: "image",
            expected: "absent",
            ...generated,
          },
        ],
      },
      { event: "events" },
    );
    // Keeps a refused intent from counting as a finished operation.
    if (!outcome.ok) throw new Error(outcome.error);
  },
  recover: recoverInterruptedTransactions,
};
