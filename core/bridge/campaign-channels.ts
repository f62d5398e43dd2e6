/** The campaign files of the open world. The page never names a world or a path, and no answer is an error. */
import { campaignCalls } from "../../common/bridge/campaigns.ts";
import type { CampaignFailure, CampaignWriteExpectation } from "../../common/campaign/campaign-files.ts";
import { isMapping, isText, messageOf } from "../../common/unknown-values.ts";
import type { Dialogs } from "../../runtime/index.ts";
import { testSwitch } from "../base/development-switches.ts";
import { diskErrorInWords } from "../base/disk-problem.ts";
import { UndecodableTextError } from "../base/utf8-text.ts";
import { exportCampaignFolder } from "../campaign/campaign-export.ts";
import {
  CampaignFileChanged,
  type CampaignWorld,
  CampaignWriteRefused,
  deleteCampaignFile,
  listCampaignFiles,
  readCampaignBytes,
  writeCampaignBytes,
} from "../campaign/campaign-files.ts";
import { liveTableRefusal, recordingRefusal } from "../campaign/live-guard.ts";
import { requireWorldThere } from "../disk/world-file-access.ts";
import { CampaignPathRefused } from "../world/bin/campaign-paths.ts";
import { identitiesWithCampaigns } from "../world/copied-campaigns.ts";
import { takeOverReturnedCampaigns } from "../world/world-identity.ts";
import { activeWorldRoot } from "../world/world-lease.ts";
import { loadManifest } from "../world/world-manifest.ts";
import type { BridgeRegistry } from "./registry.ts";

/**
 * For requests turned down before any file is touched. Such an answer carries no isStale, which
 * only the catch of inOpenWorld sets.
 */
const refused = (detail: string): CampaignFailure => ({ outcome: "refused", detail });
const IDENTITY_LOST =
  "This world has lost its file world.yaml, by which Tavro finds its campaigns and transcripts. They are still in its folder. If you have a copy of the file, put it back. Otherwise give the world a new identity.";
const NO_ID = refused("a campaign id must be a string");
const NO_ID_OR_BYTES = refused("a campaign id and its bytes must be strings");

/**
 * Every handler here runs inside this. It hands the work the open world's root and identity, and
 * turns a missing world, a missing identity or a thrown error into an outcome, so the work itself
 * may simply throw.
 */
async function inOpenWorld<const Answer>(
  work: (world: CampaignWorld) => Promise<Answer>,
): Promise<Answer | CampaignFailure> {
  const root = activeWorldRoot();
  if (root === null) {
    const detail = "No world is open, so there is nothing for a campaign to belong to. Open a world first.";
    return { outcome: "no-world", detail };
  }
  try {
    const identity = await loadManifest(root);
    // The await matters: without it a rejected promise would leave the try unhandled and reach the
    // page as an error.
    if (identity.state === "valid") return await work({ root, worldUid: identity.manifest.world_uid });
    // On a drive that was pulled out, the campaigns are as they were.
    if (identity.state === "absent") await requireWorldThere(root);
    // A missing file is called lost only if the folder holds campaigns under some identity. A
    // world without campaigns, or with a manifest that is there but not valid, gets the more
    // general answer below.
    if (identity.state === "absent" && (await identitiesWithCampaigns(root)).length > 0)
      return { outcome: "identity-lost", detail: IDENTITY_LOST };
    const detail = `This world has no readable identity (${identity.state}), so Tavro cannot tell which world a campaign would belong to. Campaigns are stamped with it, and a campaign stamped with a guess would be refused later.`;
    return { outcome: "world-unidentified", detail };
  } catch (error) {
    // Three kinds of failure are told apart: a refused write or path is "refused", a file changed
    // on the disk is "failed" with isStale true, and all else is "failed" with isStale false. The
    // page can use isStale to tell a conflict from a broken disk.
    const isRefusal = error instanceof CampaignWriteRefused || error instanceof CampaignPathRefused;
    const isStale = error instanceof CampaignFileChanged;
    return { outcome: isRefusal ? "refused" : "failed", detail: messageOf(diskErrorInWords(error)), isStale };
  }
}

/**
 * Reads what the page believes is on the disk: no file, or exactly these bytes. Anything else
 * gives null, on which the callers refuse the change. An empty text counts as bytes, so an empty
 * file is not mistaken for an absent one.
 */
function readExpectation(sent: unknown): CampaignWriteExpectation | null {
  if (!isMapping(sent)) return null;
  const { kind, bytes } = sent;
  if (kind === "absent") return { kind };
  return kind === "bytes" && isText(bytes) ? { kind, bytes } : null;
}

/**
 * Bytes that are no text hold no campaign, and the page shows such a file as damaged. An error would hide the other
 * campaigns with it. No save can follow, for that reads the file again.
 */
function asDamaged(error: unknown): "" {
  if (error instanceof UndecodableTextError) return "";
  throw error;
}

export function registerCampaignIpc(registry: BridgeRegistry, dialogs: Pick<Dialogs, "showOpen">): void {
  registry.handle(campaignCalls.campaignList, () =>
    inOpenWorld(async (world) => {
      // Comes before the listing, so that the list is read from the folder as this step leaves it.
      await takeOverReturnedCampaigns(world.root, world.worldUid);
      return { outcome: "listed", worldUid: world.worldUid, ...(await listCampaignFiles(world)) };
    }),
  );

  registry.handle(campaignCalls.campaignRead, (campaignUid) =>
    inOpenWorld(async (world) => {
      if (!isText(campaignUid)) return NO_ID;
      const bytes = await readCampaignBytes(world, campaignUid).catch(asDamaged);
      const { worldUid } = world;
      // Compared with null and not tested for being empty, since asDamaged gives an empty text for
      // a file that is there but cannot be decoded. That one must be answered as "bytes" and not
      // as "absent".
      return bytes === null ? { outcome: "absent", worldUid } : { outcome: "bytes", worldUid, bytes };
    }),
  );

  registry.handle(campaignCalls.campaignWrite, (campaignUid, text, sentExpectation) =>
    inOpenWorld(async (world) => {
      if (!isText(campaignUid) || !isText(text)) return NO_ID_OR_BYTES;
      const expected = readExpectation(sentExpectation);
      if (!expected) {
        return refused(
          "a save must say what it believes is already on disk. Without that Tavro cannot tell an edit from an overwrite, and will not guess.",
        );
      }
      // The expectation goes along with the text, so that the writer can compare it with the disk.
      // If the file has changed, CampaignFileChanged reaches the page as a failure with isStale
      // true.
      await writeCampaignBytes(world, campaignUid, text, expected);
      return { outcome: "written", worldUid: world.worldUid };
    }),
  );

  registry.handle(campaignCalls.campaignDelete, (campaignUid, sentExpectation, label) =>
    inOpenWorld(async (world) => {
      if (!isText(campaignUid)) return NO_ID;
      // Both checks give a sentence when the campaign is in use and null when it is not. The
      // second runs only if the first found nothing, and both come before the expectation is read,
      // so a campaign in use is refused for that reason first.
      const inUse = (await liveTableRefusal(campaignUid)) ?? recordingRefusal(campaignUid);
      if (inUse !== null) return refused(inUse);
      const expected = readExpectation(sentExpectation);
      if (!expected) {
        return refused(
          "a delete must show the bytes it is deleting. A campaign nobody has read is a campaign nobody can consent to losing.",
        );
      }
      // A label that is no text is replaced by an empty one, since it must not stop the deletion.
      await deleteCampaignFile(world, campaignUid, expected, isText(label) ? label : "");
      return { outcome: "written", worldUid: world.worldUid };
    }),
  );

  // Registered with handleFrom because the folder dialog needs the window of the sender.
  registry.handleFrom(campaignCalls.campaignExport, (sender, campaignUid, expectedText, mediaRefs, label) =>
    inOpenWorld(async (world) => {
      if (!isText(campaignUid) || !isText(expectedText)) return NO_ID_OR_BYTES;
      // One entry that is no text refuses the whole list, so that no export leaves out a file
      // without saying so.
      if (!Array.isArray(mediaRefs) || !mediaRefs.every(isText))
        return refused("the media list must be a list of strings");
      // A path from the test switch takes the place of the dialog. With the switch unset or empty,
      // the dialog asks, and an empty list from it leaves parent undefined, which counts as
      // cancelled.
      const parent =
        testSwitch("DEVADIDOV_CAMPAIGN_EXPORT_DEFAULT_PATH") ||
        (
          await dialogs.showOpen(
            { title: "Export campaign", choose: "folder", canCreateFolder: true },
            sender.window,
          )
        )[0];
      if (!parent) return { outcome: "cancelled" };
      // The text the page expects goes along with the id, as it does for a save, and the folder is
      // the one settled above and not one named by the page.
      return exportCampaignFolder({
        ...world,
        campaignUid,
        expectedText,
        mediaRefs,
        label: isText(label) ? label : "",
        parent,
      });
    }),
  );
}
