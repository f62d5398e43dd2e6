/**
 * The only reader and writer of campaign files. It never parses one: a write or a delete happens only over the exact
 * text that the caller says it read.
 *
 * A write, and what the disk holds if the process dies there:
 * 1. The new text goes into a temporary file beside the campaign and is flushed. The campaign is as it was.
 * 2. The campaign is compared again, since flushing takes a while and another program may have written.
 * 3. A new campaign gets its name by a hard link, which cannot replace anything; an old one is replaced by a rename.
 *    Either way its name stands for the whole old text or the whole new one.
 */
import { link, open, readdir, rm } from "node:fs/promises";
import { dirname, join } from "node:path";

import {
  type CampaignWriteExpectation,
  isPathSafeCampaignUid,
  UNNAMED_CAMPAIGN,
} from "../../common/campaign/campaign-files.ts";
import { createKeyedQueue } from "../../common/keyed-queue.ts";
import { codeOrMessage } from "../../common/unknown-values.ts";
import { noteWritten } from "../base/held-files.ts";
import { renamePatiently } from "../base/patient-rename.ts";
import { decodeUtf8Strictly } from "../base/utf8-text.ts";
import { readPlainFile, requireReadableAt } from "../base/plain-files.ts";
import { WITHOUT_HARD_LINKS } from "../disk/landing.ts";
import { syncDirectory } from "../disk/recovery-records.ts";
import { prepareFileInWorld, resolveInsideRoot } from "../disk/world-file-access.ts";
import { persistBuiltCrossFamilyIntent } from "../entries/cross-family/cross-family-landing.ts";
import { fileTrashToken } from "../world/bin/bin-file-scopes.ts";
import { campaignFileRelativePath, campaignsFolderRelativePath } from "../world/bin/campaign-paths.ts";

export interface CampaignWorld {
  root: string;
  worldUid: string;
}

export class CampaignWriteRefused extends Error {
  override readonly name = "CampaignWriteRefused";

  constructor(location: string, why: string) {
    super(
      `campaign persistence: refusing to write "${location}": ${why}. The existing file is unchanged. A save that cannot prove what it would overwrite must not overwrite it.`,
    );
  }
}

const EXTENSION = ".json";

const inFlight = createKeyedQueue();

export function campaignFilePath({ root, worldUid }: CampaignWorld, campaignUid: string): string {
  return resolveInsideRoot(root, campaignFileRelativePath(worldUid, campaignUid));
}

async function unlessMissing<Value>(reading: Promise<Value>): Promise<Value | null> {
  try {
    return await reading;
  } catch (error) {
    if (codeOrMessage(error) === "ENOENT") return null;
    throw error;
  }
}

/** Null only when there is no such file. */
async function textAt(file: string): Promise<string | null> {
  const bytes = await unlessMissing(readPlainFile(file));
  return bytes && decodeUtf8Strictly(bytes, file);
}

export async function readCampaignBytes(world: CampaignWorld, campaignUid: string): Promise<string | null> {
  return await textAt(campaignFilePath(world, campaignUid));
}

export async function listCampaignFiles({ root, worldUid }: CampaignWorld) {
  const folder = resolveInsideRoot(root, campaignsFolderRelativePath(worldUid));
  const names = ((await unlessMissing(readdir(folder))) ?? []).toSorted();
  const uidOf = (name: string) => name.slice(0, -EXTENSION.length);
  const isCampaign = (name: string) => name.endsWith(EXTENSION) && isPathSafeCampaignUid(uidOf(name));
  return {
    campaignUids: names.filter(isCampaign).map(uidOf),
    unrecognisedFiles: names.filter((name) => !isCampaign(name)),
  };
}

/** The file is not what the caller last read of it. */
export class CampaignFileChanged extends CampaignWriteRefused {}

async function requireAsExpected(file: string, expected: CampaignWriteExpectation): Promise<void> {
  const text = await textAt(file);
  if (text === (expected.kind === "absent" ? null : expected.bytes)) return;
  if (expected.kind === "absent") {
    throw new CampaignFileChanged(
      file,
      "the caller expected no file here, and one exists. Creating would destroy it",
    );
  }
  throw new CampaignFileChanged(
    file,
    text === null
      ? "the caller expected an existing file, and there is none. Something removed it since it was read, and recreating it from a half-known state is not a save"
      : "the file changed since it was read. Writing would silently discard whatever that change was",
  );
}

async function createFlushed(file: string, text: string): Promise<void> {
  const handle = await open(file, "wx");
  try {
    await handle.writeFile(text, "utf8");
    await handle.sync();
  } finally {
    await handle.close();
  }
  noteWritten(file, { content: text });
}

async function publishNew(temporary: string, file: string, text: string): Promise<void> {
  try {
    await link(temporary, file);
  } catch (error) {
    if (!WITHOUT_HARD_LINKS.has(codeOrMessage(error))) throw error;
    // Still exclusive, but a crash in the middle of it leaves a file that is cut short.
    await createFlushed(file, text);
  }
}

export async function writeCampaignBytes(
  world: CampaignWorld,
  campaignUid: string,
  text: string,
  expected: CampaignWriteExpectation,
): Promise<void> {
  const file = campaignFilePath(world, campaignUid);
  requireReadableAt(file, text);
  await inFlight.run(file, async () => {
    await requireAsExpected(file, expected);
    if (expected.kind === "bytes" && expected.bytes === text) return;
    await prepareFileInWorld(world.root, campaignFileRelativePath(world.worldUid, campaignUid));
    const temporary = join(dirname(file), `${campaignUid}.${process.pid}.tmp`);
    const removeTemporary = () => rm(temporary, { force: true }).catch(() => undefined);
    try {
      // What a dead process of the same number left may be a second name of the campaign itself.
      await removeTemporary();
      await createFlushed(temporary, text);
      await requireAsExpected(file, expected);
      await (expected.kind === "absent"
        ? publishNew(temporary, file, text)
        : renamePatiently(temporary, file));
      // Until then a power cut could bring back the campaign as it was before.
      await syncDirectory(dirname(file));
    } finally {
      await removeTemporary();
    }
  });
}

/** Never between the two halves of one character. */
export function cutText(text: string, length: number): string {
  return text.slice(0, length).replace(/[\uD800-\uDBFF]$/, "");
}

export function binLabel(label: string): string {
  return cutText(label.trim(), 200) || UNNAMED_CAMPAIGN;
}

/** Moves it to the world's Bin. A refusal of the Bin is never followed by a plain erase. */
export async function deleteCampaignFile(
  world: CampaignWorld,
  campaignUid: string,
  expected: CampaignWriteExpectation,
  givenLabel: string,
): Promise<void> {
  const { root, worldUid } = world;
  const file = campaignFilePath(world, campaignUid);
  await inFlight.run(file, async () => {
    const text = await textAt(file);
    if (text === null) return;
    if (expected.kind !== "bytes" || expected.bytes !== text) {
      throw new CampaignWriteRefused(
        file,
        "the caller cannot show the bytes it is deleting. A campaign nobody has read is a campaign nobody can consent to losing",
      );
    }
    const label = binLabel(givenLabel);
    const scope = { kind: "campaign-file", worldUid, campaignUid } as const;
    const outcome = await persistBuiltCrossFamilyIntent(
      root,
      async () => {
        const token = await fileTrashToken(root, scope, {});
        if (token === null) {
          const error = `${campaignFileRelativePath(worldUid, campaignUid)} could not be read; it was not moved to the Bin`;
          return { ok: false, status: "unreadable-target", error };
        }
        const trashItem = { key: "campaign", kind: "campaign", label } as const;
        return {
          ok: true,
          intent: {
            intent: `Move campaign ${label} to the Bin`,
            subsystem: "campaign:delete",
            members: [
              {
                family: "file-lifecycle",
                action: "trash",
                scope,
                expected: token,
                derivation: "authored",
                trashItem,
              },
            ],
          },
        };
      },
      {},
    );
    if (!outcome.ok) throw new CampaignWriteRefused(file, outcome.error);
  });
}
