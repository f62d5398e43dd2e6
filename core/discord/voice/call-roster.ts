/** Who is in the call, in order of first appearance. Bounded, whatever the bridge program sends. */
import type { VoiceHostPresence, VoiceParticipant } from "../../../common/discord/voice.ts";
import type { BridgeEvent } from "../bridge/protocol.ts";

const MAX_ROSTER = 64;

type Member = Pick<VoiceParticipant, "displayName" | "muted" | "deafened" | "speaking">;

export class CallRoster {
  /** Null while the host is not known. */
  hostId: string | null;
  readonly #members = new Map<string, Member>();
  #hostSeen = false;

  constructor(hostId: string | null) {
    this.hostId = hostId;
  }

  apply(event: Extract<BridgeEvent, { event: "participant" | "voice" }>): void {
    const { userId } = event;
    if (event.event === "participant" && !event.present) return void this.#members.delete(userId);
    const known = this.#members.get(userId);
    if (!known && this.#members.size >= MAX_ROSTER) return;
    const member = known ?? { displayName: null, muted: false, deafened: false, speaking: false };
    const news =
      event.event === "voice"
        ? { muted: event.muted, deafened: event.deafened, speaking: event.speaking }
        : { displayName: event.displayName ?? event.username ?? member.displayName };
    this.#members.set(userId, { ...member, ...news });
    if (userId === this.hostId) this.#hostSeen = true;
  }

  /** That the host was once there is remembered. */
  clear(): void {
    this.#members.clear();
  }

  /** As a participant sees it. */
  hostPresence(): VoiceHostPresence {
    if (this.hostId === null) return "unknown";
    if (this.#members.has(this.hostId)) return "present";
    return this.#hostSeen ? "left" : "not-joined";
  }

  participants(selfId: string | null): VoiceParticipant[] {
    return Array.from(this.#members, ([discordUserId, { displayName, ...flags }]) => ({
      discordUserId,
      displayName,
      isSelf: discordUserId === selfId,
      isHost: discordUserId === this.hostId,
      ...flags,
    }));
  }
}
