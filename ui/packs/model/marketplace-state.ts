/** What the Marketplace's store holds and can do. No action throws: a call that fails is the reason `unreachable`. */
import type { PackDownloadOutcome } from "../../../common/packs/downloads.ts";
import type { PackGameSystemCheck } from "../../../common/packs/game-systems.ts";
import type { PackInstallOutcome, PackUninstallPlan } from "../../../common/packs/installed.ts";
import type { PackSupportChoices, PackSupportPlan } from "../../../common/packs/support.ts";
import type { PackUpdateDispositions, PackUpdatePlan } from "../../../common/packs/update.ts";
import type { MarketplaceModel, PackScopes } from "./marketplace-model.ts";

export type UpdateReviewState =
  | { kind: "resting" }
  | { kind: "previewing"; packUid: string }
  | { kind: "plan" | "applying"; packUid: string; plan: PackUpdatePlan }
  | { kind: "refused"; packUid: string; reason: string }
  | ({ kind: "applied"; packUid: string; toVersion: string } & ReplacedByUpdate)
  /** `message` is there where the reason has no sentence of its own. */
  | { kind: "apply-refused"; packUid: string; plan: PackUpdatePlan; reason: string; message?: string };

/** What the person had changed and let the update replace. */
export interface ReplacedByUpdate {
  /** How many entries the Bin has as they were. */
  binnedEntries: number;
  /** The folder with the other things; null when there are none. */
  othersIn: string | null;
}

export type UninstallState =
  | { kind: "resting" }
  | { kind: "checking"; packUid: string }
  | { kind: "confirm" | "removing"; packUid: string; plan: PackUninstallPlan }
  | { kind: "done"; packUid: string; removed: number; kept: number; images: number }
  /** `message` is the core's sentence, where only the core knows whether anything was removed. */
  | { kind: "refused"; packUid: string; reason: string; message?: string };

export type DownloadFailure = Exclude<PackDownloadOutcome, { record: unknown }>["kind"];
export type InstallAnswer = PackInstallOutcome | { kind: "unreachable" };

export interface InstallResult {
  packUid: string;
  answer: InstallAnswer;
  /** How many entries got another file name because the world had one of theirs. */
  landedBeside: number;
  /** How many pictures of another pack of the same id, or of an earlier copy of this one, were written over. */
  replacedPictures: number;
}

export interface InstallOptions {
  acknowledgedGameSystem?: boolean;
  supportChoices?: PackSupportChoices;
}

export interface MarketplaceData extends PackScopes {
  status: "loading" | "ready";
  /** Of `data`: anything but the catalogue means the samples. */
  origin: "catalogue" | "preview-unavailable" | "preview-unconfigured";
  data: MarketplaceModel;
  /** Whether `cached` and `installed` could be read; until then their being empty says nothing. */
  scopes: "unread" | "read" | "unreadable";
  /** A version key. */
  downloading: string | null;
  /** From 0 to 1. */
  downloadedShare: number;
  downloadProblem: { packUid: string; version: string; kind: DownloadFailure | "not-removed" } | null;
  /** A version key. */
  installing: string | null;
  /** `packs` own entries that this pack would replace. */
  installClash: { packUid: string; packs: string[]; entryCount: number } | null;
  installSystemWarning: { packUid: string; version: string; check: PackGameSystemCheck } | null;
  installSupportAsk: { packUid: string; version: string; plan: PackSupportPlan } | null;
  installResult: InstallResult | null;
  updateReview: UpdateReviewState;
  uninstall: UninstallState;
}

export interface DownloadActions {
  downloadPack: (packUid: string, version: string) => Promise<void>;
  /** What has arrived is kept for the next try. */
  stopDownload: () => void;
  removeDownload: (packUid: string, version: string) => Promise<void>;
}

export interface InstallActions {
  installPack: (packUid: string, version: string, options?: InstallOptions) => Promise<void>;
  dismissInstallSystemWarning: () => void;
  dismissInstallSupportAsk: () => void;
}

export interface ReviewActions {
  previewUpdate: (packUid: string, toVersion: string) => Promise<void>;
  previewRollback: (packUid: string) => Promise<void>;
  applyUpdate: (dispositions: PackUpdateDispositions) => Promise<void>;
  closeUpdateReview: () => void;
  startUninstall: (packUid: string) => Promise<void>;
  confirmUninstall: () => Promise<void>;
  closeUninstall: () => void;
}

export interface MarketplaceState extends MarketplaceData, DownloadActions, InstallActions, ReviewActions {
  load: () => Promise<void>;
  /** Reads this world's packs and this computer's downloads again. */
  refreshInstalled: () => Promise<void>;
}

export interface MarketplaceAccess {
  get: () => MarketplaceState;
  set: (part: Partial<MarketplaceData>) => void;
}

export const UNREACHABLE = { kind: "unreachable" } as const;
export const RESTING = { kind: "resting" } as const;
export const NO_INSTALL_NEWS = {
  installClash: null,
  installSystemWarning: null,
  installSupportAsk: null,
  installResult: null,
};

/** Takes away the questions and results of what was done before. A change that is being written stays. */
export function withoutNews({ updateReview, uninstall }: MarketplaceData): Partial<MarketplaceData> {
  return {
    ...NO_INSTALL_NEWS,
    updateReview: updateReview.kind === "applying" ? updateReview : RESTING,
    uninstall: uninstall.kind === "removing" ? uninstall : RESTING,
  };
}
