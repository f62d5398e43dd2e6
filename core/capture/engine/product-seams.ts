/** All that the engine knows of a product. Every answer comes from the core's own state, never from the window. */
import type { CaptureNotice, CaptureProduct } from "../../../common/capture/capture-wire.ts";

export interface CaptureParticipant {
  participantRef: string;
  /** The stream that is taken for their voice. */
  discordUserId: string | null;
  halvekAccountUid: string | null;
  displayName: string;
  present: boolean;
  mappingProvenance: "participant-assertion" | "host-manual" | null;
  /** The service confirmed the mapping. A label only: it grants nothing. */
  mappingVerified: boolean;
}

export interface CaptureDirectory {
  participants(): CaptureParticipant[];
  onChange(listener: () => void): () => void;
}

export interface ConsentDecision {
  captureId: string;
  participantRef: string;
  granted: boolean;
  decidedByAccountUid: string;
  verifiedDiscordUserId: string | null;
}

export interface CaptureConsentChannel {
  /** Tells the participants before anything is written. False refuses the start. */
  announce?(captureId: string): Promise<boolean>;
  /** A notice that is not capturing ends the announcement. */
  publishNotice(notice: CaptureNotice): void;
  /** May deliver a decision that already stands before it returns. */
  onDecision(listener: (decision: ConsentDecision) => void): () => void;
}

export type CaptureVerdict = "release" | "hold" | "discard";

/** The time on the host's clock from which somebody's audio is gone. */
export interface CaptureCutoff {
  atMs: number;
  reason: "consent-withdrawn" | "participant-removed";
}

/** On the host's clock, the earliest that a piece of audio can have begun and the latest that it can have ended. */
export interface HostSpan {
  hostStartMs: number;
  hostEndMs: number;
}

/** With one, audio is held until the product's authority has confirmed that its speaker was still consenting. */
export interface CaptureConfirmation {
  verdict(participantRef: string, audio: HostSpan): CaptureVerdict;
  paused(): boolean;
  cutoff(participantRef: string): CaptureCutoff | null;
  onChange(listener: () => void): () => void;
  /** One last read, late enough to confirm the last audio. */
  settle(): Promise<void>;
}

export interface CaptureContext {
  product: CaptureProduct;
  contextId: string;
  worldRoot: string;
  worldUid: string;
  hostParticipantRef: string;
  hostDiscordUserId: string | null;
  mayStart: boolean;
  directory: CaptureDirectory;
  consent: CaptureConsentChannel;
  confirmation?: CaptureConfirmation;
  hostConfirmedConsentAt?: string;
}

export interface CaptureContextProvider {
  product: CaptureProduct;
  /** Never rejects. */
  resolve(): Promise<CaptureContext | null>;
}

export interface LiveCall {
  lobbyId: string;
  product: CaptureProduct;
  contextId: string;
}

export interface CaptureSeams {
  resolveContext: () => Promise<CaptureContext | null>;
  /** The lobby of the live call, when that call is this context's own. */
  voiceCall: (context: CaptureContext) => string | null;
}

export function productionCaptureSeams(
  providers: readonly CaptureContextProvider[],
  activeCall: () => LiveCall | null,
): CaptureSeams {
  return {
    async resolveContext() {
      // A call belongs to one product: another product's context must never get hold of it.
      const call = activeCall();
      for (const provider of providers.filter(({ product }) => !call || product === call.product)) {
        const context = await provider.resolve();
        if (context) return context;
      }
      return null;
    },
    voiceCall({ product, contextId }) {
      const call = activeCall();
      return call?.product === product && call.contextId.toLowerCase() === contextId.toLowerCase()
        ? call.lobbyId
        : null;
    },
  };
}
