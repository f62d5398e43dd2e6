/** What a feature is given at the start, and what it says in return. `features.ts` lists them. */
import type { OwnerGateDecision } from "../../common/owner/vocabulary.ts";
import type { AssetHandler } from "../../runtime/index.ts";
import type { BridgeRegistry } from "../bridge/registry.ts";
import type { CoreServices, FromFeatures } from "../bridge/register-channels.ts";
import type { ConvertPictureToWebp } from "../shell/picture-conversion.ts";

export interface FeatureServices extends CoreServices {
  registry: BridgeRegistry;
  /** Brings the main window in front of the person. */
  bringForward: () => void;
  /** One for all features: its hidden page stays open once it is made. */
  convertPicture: ConvertPictureToWebp;
  /** Call it after a write has landed. It never fails, and takes two seconds at most. */
  recordAchievementCandidate: FromFeatures["achievements"]["recordAchievementCandidate"];
}

/** What the floors below need of a feature above them. They are handed it at the start and never import it. */
export interface Provided extends FromFeatures {
  /** A `halvek://auth/…` link was opened. Never throws. */
  handleAuthLink: (rawUrl: string) => void;
  /** Whether the link was accepted. Never throws. */
  handleDiscordLink: (rawUrl: string) => boolean;
  serveCatalogueArt: AssetHandler;
  decideOwner: () => Promise<OwnerGateDecision>;
}

/** Nothing here is waited for: the window never waits for a feature. Each catches its own failures. */
export interface FeatureLife {
  provides?: Partial<Provided>;
  /** The settings are read and the remembered world is open. */
  beforeWindow?: () => void;
  /** The main window exists; a link on the command line is dispatched next. */
  afterWindow?: () => void;
  /** The windows are closed and the process is about to end. */
  atQuit?: () => void;
}

/** Builds its services and registers its channels. There is no window yet, and the settings are not read. */
export type Feature = (core: FeatureServices) => FeatureLife;
