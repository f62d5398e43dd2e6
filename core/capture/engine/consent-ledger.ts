/** Who has agreed in one capture. A Discord id is only evidence of which voice is theirs; being in the call is never consent. */
import type { ConsentBinding, ConsentState } from "../../../common/capture/capture-wire.ts";
import type { CaptureContext, CaptureParticipant, ConsentDecision } from "./product-seams.ts";

type Host = Pick<CaptureContext, "hostParticipantRef" | "hostDiscordUserId">;
type ConsentGrant = Pick<ConsentDecision, "decidedByAccountUid" | "verifiedDiscordUserId">;

export interface ConsentEvaluation {
  allows: boolean;
  binding: ConsentBinding;
}

const CONTRADICTED: ConsentEvaluation = { allows: false, binding: "contradicted" };

export class ConsentLedger {
  private readonly captureId: string;
  private readonly host: Host;
  private readonly decided = new Map<string, ConsentGrant | "revoked">();

  constructor(captureId: string, host: Host) {
    this.captureId = captureId;
    this.host = host;
  }

  /** Answers whether anything changed. The host agrees by starting and withdraws by stopping. */
  apply({
    captureId,
    participantRef,
    granted,
    decidedByAccountUid,
    verifiedDiscordUserId: claimed,
  }: ConsentDecision): boolean {
    if (captureId !== this.captureId || participantRef === this.host.hostParticipantRef) return false;
    const before = this.decided.get(participantRef);
    // A withdrawal counts whoever relays it: it can only make us hear less.
    if (!granted) {
      this.decided.set(participantRef, "revoked");
      return before !== "revoked";
    }
    if (!decidedByAccountUid) return false;
    const verifiedDiscordUserId = claimed !== null && /^\d{1,20}$/.test(claimed) ? claimed : null;
    this.decided.set(participantRef, { decidedByAccountUid, verifiedDiscordUserId });
    return (
      typeof before !== "object" ||
      before.decidedByAccountUid !== decidedByAccountUid ||
      before.verifiedDiscordUserId !== verifiedDiscordUserId
    );
  }

  consentOf(participantRef: string): ConsentState {
    if (participantRef === this.host.hostParticipantRef) return "host";
    const decided = this.decided.get(participantRef) ?? "pending";
    return typeof decided === "object" ? "granted" : decided;
  }

  allows(participantRef: string): boolean {
    return ["host", "granted"].includes(this.consentOf(participantRef));
  }

  evaluate(
    participant: CaptureParticipant,
    { alreadyAllowed }: { alreadyAllowed: boolean },
  ): ConsentEvaluation {
    const { participantRef, discordUserId, mappingVerified } = participant;
    if (discordUserId === null) return { allows: false, binding: "none" };
    if (!this.allows(participantRef))
      return { allows: false, binding: mappingVerified ? "verified" : "unverified" };

    const grant = this.decided.get(participantRef);
    // Only one's own consent counts.
    if (typeof grant === "object" && grant.decidedByAccountUid !== participant.halvekAccountUid)
      return CONTRADICTED;
    const evidence = typeof grant === "object" ? grant.verifiedDiscordUserId : this.host.hostDiscordUserId;
    if (evidence !== null && evidence !== discordUserId) return CONTRADICTED;
    const binding = mappingVerified || evidence !== null ? "verified" : "unverified";
    // Whoever drops out of the call stays allowed, so that what is on its way is not lost.
    return { allows: participant.present || alreadyAllowed, binding };
  }
}
