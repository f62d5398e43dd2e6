/**
 * Whose voice is whose in one world's meeting. The only source is the link that Discord itself confirmed for an account:
 * never a name, never the host's guess. Anybody else in the call belongs to no participant and is never transcribed.
 */
import type { ProductContext, VoiceParticipant } from "../../../common/discord/voice.ts";
import {
  createParticipantDirectory,
  type ParticipantAssertionSource,
  type ParticipantDirectory,
} from "../../discord/participants/participant-directory.ts";
import type { CaptureDirectory } from "../engine/product-seams.ts";
import type { CaptureConsentRow } from "./consent-client.ts";

const VODEZIZ_EVIZ_LINK_ASSERTIONS: ParticipantAssertionSource = Object.freeze({
  sourceId: "vodeziz-eviz-capture-authority",
  description:
    "The Vodeziz’ Eviz capture authority: each account’s Discord id as Discord itself confirmed it when the account was linked.",
});

function captureDirectoryFor(directory: ParticipantDirectory): CaptureDirectory {
  return {
    onChange: (listener) => directory.onChange(listener),
    participants: () =>
      directory.entries().flatMap(({ discordUserId, label, present, mapping }) =>
        mapping
          ? {
              participantRef: mapping.participantRef ?? mapping.halvekAccountUid,
              discordUserId,
              halvekAccountUid: mapping.halvekAccountUid,
              displayName: label,
              present,
              mappingProvenance: mapping.provenance,
              mappingVerified: mapping.provenance === "participant-assertion",
            }
          : [],
      ),
  };
}

export class MeetingVoices {
  readonly forCapture: CaptureDirectory;
  hostDiscordUserId: string | null = null;
  private readonly context: ProductContext;
  private readonly accountId: string;
  private readonly directory: ParticipantDirectory;

  constructor(worldUid: string, accountId: string) {
    this.accountId = accountId;
    this.context = { product: "vodeziz-eviz", contextId: worldUid };
    this.directory = createParticipantDirectory({
      context: this.context,
      trustedAssertionSources: [VODEZIZ_EVIZ_LINK_ASSERTIONS],
    });
    this.forCapture = captureDirectoryFor(this.directory);
    this.applyRoster([]);
  }

  applyRoster(rows: readonly CaptureConsentRow[]): void {
    // Who is linked to another Discord user by now goes off the roster for a moment, and their earlier voice with it.
    const isRelinked = ({ accountUid, verifiedDiscordUserId }: CaptureConsentRow) =>
      this.directory
        .entries()
        .some(
          ({ discordUserId, mapping }) =>
            mapping?.halvekAccountUid === accountUid && discordUserId !== verifiedDiscordUserId,
        );
    const unchanged = rows.filter((row) => !isRelinked(row));
    if (unchanged.length < rows.length) this.admit(unchanged);
    this.admit(rows);
  }

  /** A link is taken only once its Discord user has been seen in the call, so all are offered again each time. */
  observe(inCall: readonly VoiceParticipant[], rows: readonly CaptureConsentRow[]): void {
    const { directory, context } = this;
    for (const { discordUserId, displayName } of inCall) {
      directory.observeDiscordParticipant({ discordUserId, displayName: displayName ?? "", present: true });
    }
    for (const { discordUserId, present } of directory.entries()) {
      const hasLeft = present && !inCall.some((participant) => participant.discordUserId === discordUserId);
      if (hasLeft) directory.observeDiscordParticipant({ discordUserId, displayName: "", present: false });
    }
    const own = { accountUid: this.accountId, verifiedDiscordUserId: this.hostDiscordUserId, removed: false };
    for (const { accountUid, verifiedDiscordUserId, removed } of [own, ...rows]) {
      if (removed || verifiedDiscordUserId === null) continue;
      directory.acceptAssertion(VODEZIZ_EVIZ_LINK_ASSERTIONS, {
        context,
        discordUserId: verifiedDiscordUserId,
        halvekAccountUid: accountUid,
      });
    }
  }

  close(): void {
    this.directory.close();
  }

  private admit(rows: readonly CaptureConsentRow[]): void {
    const accounts = new Set([
      this.accountId,
      ...rows.filter(({ removed }) => !removed).map(({ accountUid }) => accountUid),
    ]);
    const participants = [...accounts].map((account) => ({
      halvekAccountUid: account,
      participantRef: account,
      role: account === this.accountId ? "host" : "member",
      label: null,
    }));
    this.directory.applyRoster({ context: this.context, version: null, participants });
  }
}
