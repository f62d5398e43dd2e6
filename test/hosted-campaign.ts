/** A campaign on disk for the tests of the hosted table. */
import { onTestFinished, vi } from "vitest";

import { campaignFileRelativePath } from "../core/world/bin/campaign-paths.ts";
import type { BattleMap, MapPiece } from "../ui/campaign/store/battle-maps.ts";
import { encodeCampaignFile } from "../ui/campaign/store/campaign-file.ts";
import { type Campaign, newCampaign } from "../ui/campaign/store/campaign-record.ts";
import type { CampaignPlayer } from "../ui/campaign/store/roster-record.ts";
import type { CampaignScene } from "../ui/campaign/store/scene-deck.ts";

const WORLD_UID = "5f0c1b7e-52a1-4d0c-9a53-0f6f4f1d2c11";
const CAMPAIGN_UID = "8a7d3c52-91be-4c3f-8b1d-6e2a9c4f7d22";

export const WORLD_FILES = { "_world/world.yaml": `manifest_version: 1\nworld_uid: ${WORLD_UID}\n` };
export const CAMPAIGN_FILE = campaignFileRelativePath(WORLD_UID, CAMPAIGN_UID);

export function campaignOf(scenes: CampaignScene[], rest: Partial<Campaign>): Campaign {
  const sceneDeck = { sections: [], scenes, selectedSceneUid: scenes[0]?.scene_uid ?? null };
  return { ...newCampaign(CAMPAIGN_UID, "The Eleven Days"), sceneDeck, ...rest };
}

export function filesOf(campaign: Campaign): Record<string, string> {
  return { ...WORLD_FILES, [CAMPAIGN_FILE]: encodeCampaignFile(WORLD_UID, CAMPAIGN_UID, campaign) };
}

export function playerOf(playerUid: string, rest: Partial<CampaignPlayer> = {}): CampaignPlayer {
  return {
    playerUid,
    displayName: playerUid,
    groupUids: [],
    inParty: true,
    primaryEntryVisibleFields: [],
    ...rest,
  };
}

export function tokenAt(cx: number, cy: number, rest: Partial<MapPiece> = {}): MapPiece {
  const token = { id: crypto.randomUUID(), name: "", initialCell: { cx, cy }, initiallyHidden: false };
  return { ...token, side: "npc", presentation: "name", ...rest };
}

/** Eight cells by six, with its top left corner uncovered. */
export function mapOf(path: string, cellSizePx: number, rest: Partial<BattleMap> = {}): BattleMap {
  return {
    map_uid: crypto.randomUUID(),
    name: "Sundry Gate",
    art: { path },
    grid: { cols: 8, rows: 6, cellSizePx, originXPx: 0, originYPx: 0, feetPerCell: 5 },
    walls: [],
    tokens: [],
    markers: [],
    fog: { revealed: [{ x: 0, y: 0, w: 3, h: 2 }] },
    permissions: { playersMayMoveOwnTokens: true },
    status: "ready",
    ...rest,
  };
}

/** Outside a browser nothing draws. This canvas writes down each pixel of the picture that is copied onto it. */
export function stubCanvas(): void {
  vi.stubGlobal(
    "Image",
    class {
      naturalWidth = 8;
      naturalHeight = 6;
      onload = () => {};
      set src(_address: string) {
        queueMicrotask(() => this.onload());
      }
    },
  );
  vi.stubGlobal("createImageBitmap", async () => ({ width: 8, height: 6, close() {} }));
  vi.stubGlobal(
    "OffscreenCanvas",
    class {
      #copied = "";
      getContext() {
        return {
          drawImage: (_art: unknown, left: number, top: number, width: number, height: number) => {
            for (let y = top; y < top + height; y++)
              for (let x = left; x < left + width; x++) this.#copied += pixelMarker(x, y);
          },
        };
      }
      transferToImageBitmap = () => ({ width: 8, height: 6, copied: this.#copied });
    },
  );
  if (!("document" in globalThis)) {
    // Other files of the same process would take it for a page.
    vi.stubGlobal("document", { baseURI: "http://tavro.test" });
    onTestFinished(() => void Reflect.deleteProperty(globalThis, "document"));
  }
  vi.stubGlobal(
    "Worker",
    class {
      #picture = "";
      onmessage = (_event: { data: Blob | null }) => {};
      postMessage(message: "pack" | { band?: { copied: string } }) {
        if (message !== "pack") this.#picture = message.band?.copied ?? "";
        const data = message === "pack" ? new Blob([this.#picture]) : null;
        queueMicrotask(() => this.onmessage({ data }));
      }
      terminate() {}
    },
  );
}

export const pixelMarker = (x: number, y: number): string => `<pixel ${x},${y}>`;
