/**
 * The open campaign, and its only writer. Changes apply at once and in order; saves follow one after another, each
 * with the handle of the one before. It stays open while the game master looks at other screens.
 */
import { create } from "zustand";

import { bridge } from "../bridge/devadidov.ts";
import { watchUnsavedWork } from "../services/close-guard.ts";
import { confirmDialog } from "../services/dialogs.tsx";
import { resetWithWorld } from "../store/world-reset.ts";
import { createProjectionRegistry, type ProjectionRegistry } from "./audience/projection-registry.ts";
import { campaignLabel } from "./files/campaign-files.ts";
import { campaignFilesSentence } from "./files/plain-sentences.ts";
import { followSessions } from "./store/campaign-date.ts";
import type { Campaign } from "./store/campaign-record.ts";
import { type CampaignHandle, handleUnderNewIdentity, saveCampaign } from "./store/campaign-store.ts";
import { openSession } from "./store/sessions.ts";
import type { Moment } from "./store/uids.ts";

/** After `stale` nothing more is saved: the file is somebody else's now. After `failed` the next change tries again. */
export type SaveState = { kind: "saved" | "saving" | "stale" } | { kind: "failed"; sentence: string };

interface HeldState {
  campaign: Campaign | null;
  save: SaveState;
}

interface Hold {
  handle: CampaignHandle;
  onDisk: Campaign;
  saving: Promise<void> | null;
}

const SAVED: SaveState = { kind: "saved" };
/** Typing changes the campaign at every key, and each save waits for the disk. */
const REST_BETWEEN_SAVES_MS = 150;

export const useHeldCampaign = create<HeldState>()(() => ({ campaign: null, save: SAVED }));

let hold: Hold | null = null;
let registry = createProjectionRegistry();
/** What the screen's parts draw in the moment between a close and their own end. */
let lastHeld: Campaign | null = null;

export function holdCampaign(handle: CampaignHandle, campaign: Campaign): void {
  if (lastHeld?.campaign_uid !== campaign.campaign_uid)
    registry = createProjectionRegistry(campaign.campaign_uid);
  hold = { handle, onDisk: campaign, saving: null };
  lastHeld = campaign;
  useHeldCampaign.setState({ campaign, save: SAVED });
}

/** What is not saved by now is given up. */
export function releaseCampaign(): void {
  hold = null;
  lastHeld = heldCampaign() ?? lastHeld;
  useHeldCampaign.setState({ campaign: null, save: SAVED });
}
resetWithWorld(releaseCampaign);

export const heldCampaign = (): Campaign | null => useHeldCampaign.getState().campaign;
export const heldHandle = (): CampaignHandle | null => hold?.handle ?? null;
export const heldRegistry = (): ProjectionRegistry => registry;

/** For the parts of the campaign screen, which only stand while one is open. */
export function useCampaign(): Campaign {
  const campaign = useHeldCampaign((state) => state.campaign) ?? lastHeld;
  if (!campaign) throw new Error("No campaign is open.");
  return campaign;
}

export function useSessionInView(): string | null {
  return useHeldCampaign(({ campaign }) => (campaign && openSession(campaign)?.sessionUid) ?? null);
}

export function momentNow(): Moment {
  const campaign = heldCampaign();
  return {
    atIso: new Date().toISOString(),
    sessionUid: (campaign && openSession(campaign)?.sessionUid) ?? null,
  };
}

export function changeCampaign(change: (campaign: Campaign) => Campaign): void {
  const before = heldCampaign();
  if (!before) return;
  const campaign = followSessions(before, change(before));
  if (campaign === before) return;
  useHeldCampaign.setState({ campaign });
  void campaignSaved();
}

/** Saves what is left to save, and answers whether the file now holds everything. */
export async function campaignSaved(): Promise<boolean> {
  const own = hold;
  if (!own) return true;
  if (useHeldCampaign.getState().save.kind === "stale") return false;
  if (own.onDisk !== heldCampaign() || hasFailed()) own.saving ??= saveUntilDone(own);
  await own.saving;
  return hold === own && useHeldCampaign.getState().save.kind !== "stale" && !hasFailed();
}

/** True when all is saved, or the game master gives up what is not. */
export async function mayLeaveCampaign(
  letGo: (discard: () => void) => unknown = (now) => now(),
): Promise<boolean> {
  if (await campaignSaved()) return true;
  const campaign = heldCampaign();
  if (!campaign) return true;
  // It is asked on every screen, where nothing else may name the campaign.
  const givesUp = await confirmDialog(
    `Your latest changes to the campaign “${campaignLabel(campaign)}” are not saved. If you leave now, they are lost.`,
    {
      title: "Leave without saving?",
      okLabel: "Discard and leave",
      cancelLabel: "Stay",
      danger: true,
    },
  );
  if (givesUp) await letGo(releaseCampaign);
  return givesUp;
}

const noteUnsaved = watchUnsavedWork({
  confirmLeave: mayLeaveCampaign,
  save: campaignSaved,
  discard: releaseCampaign,
});
useHeldCampaign.subscribe(({ save }) => noteUnsaved(save.kind !== "saved", save.kind !== "stale"));

const hasFailed = () => useHeldCampaign.getState().save.kind === "failed";

async function saveUntilDone(own: Hold): Promise<void> {
  // A failure stays on the screen until a save has worked.
  if (!hasFailed()) useHeldCampaign.setState({ save: { kind: "saving" } });
  // All the changes of one gesture go into one save.
  await Promise.resolve();
  let save = SAVED;
  for (;;) {
    if (hold !== own) return;
    const campaign = heldCampaign()!;
    const answer = await saveCampaign(bridge(), own.handle, campaign);
    const followed = answer.outcome === "stale" && (await handleUnderNewIdentity(bridge(), own.handle));
    if (followed) {
      own.handle = followed;
      continue;
    }
    if (answer.outcome !== "saved") {
      save =
        answer.outcome === "stale"
          ? { kind: "stale" }
          : { kind: "failed", sentence: campaignFilesSentence(answer.because, answer.detail) };
      break;
    }
    own.handle = answer.handle;
    own.onDisk = campaign;
    if (heldCampaign() === campaign) break;
    await new Promise((resolve) => setTimeout(resolve, REST_BETWEEN_SAVES_MS));
  }
  own.saving = null;
  if (hold === own) useHeldCampaign.setState({ save });
}

/** For a change from outside the screen, which must know what became of it. */
export async function changeIfHeld(
  campaignUid: string,
  change: (campaign: Campaign) => Campaign,
): Promise<"saved" | "unchanged" | "not-saved" | "not-held"> {
  const before = heldCampaign();
  if (before?.campaign_uid !== campaignUid) return "not-held";
  changeCampaign(change);
  if (heldCampaign() === before) return "unchanged";
  return (await campaignSaved()) ? "saved" : "not-saved";
}
