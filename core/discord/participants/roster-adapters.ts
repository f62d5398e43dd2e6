/**
 * A product's own list of admitted people, as a participant directory takes it. Null means that the roster is not known
 * now. It is never an empty snapshot: one failed read must not look as if everybody had left.
 */
import type { CampaignCall } from "../../../common/campaign/hosted/table-calls.ts";
import type { ParticipantStateDto } from "../../../common/campaign/hosted/wire-types.ts";
import type { LiveCampaignSession } from "../../campaign/hosted/continuity-guard.ts";
import type { RosterMember } from "../../collab/membership/lifecycle-client.ts";
import type { ProductRosterSnapshot } from "./participant-directory.ts";

/** Only the table's owner is told its roster. */
export function campaignRosterSnapshot(
  held: LiveCampaignSession | null,
  state: ParticipantStateDto | null,
): ProductRosterSnapshot | null {
  if (!held?.live || !state?.roster) return null;
  return {
    context: { product: "campaign", contextId: held.sessionUid },
    version: state.rosterEpoch,
    participants: state.roster.map(({ accountUid, playerUid, role }) => ({
      halvekAccountUid: accountUid,
      participantRef: playerUid,
      role,
      label: null,
    })),
  };
}

export async function readCampaignRoster(registry: {
  held(): LiveCampaignSession | null;
  participantState(): Promise<CampaignCall<ParticipantStateDto>>;
}): Promise<ProductRosterSnapshot | null> {
  const asked = registry.held();
  if (!asked?.live) return null;
  const answer = await registry.participantState();
  const held = registry.held();
  const isOfThisTable = answer.outcome === "ok" && held?.sessionUid === asked.sessionUid;
  return isOfThisTable ? campaignRosterSnapshot(held, answer.value) : null;
}

type MemberList = { readonly members: readonly RosterMember[] };

export function vodezizEvizRosterSnapshot(
  worldUid: string,
  read: MemberList | null,
): ProductRosterSnapshot | null {
  if (!read) return null;
  return {
    context: { product: "vodeziz-eviz", contextId: worldUid },
    version: null,
    participants: read.members.map(({ userId, role, displayName }) => ({
      halvekAccountUid: userId,
      participantRef: userId,
      role,
      label: displayName || null,
    })),
  };
}

export async function readVodezizEvizRoster(
  client: { listMembers(worldUid: string): Promise<{ readonly outcome: string } & Partial<MemberList>> },
  worldUid: string,
): Promise<ProductRosterSnapshot | null> {
  const { outcome, members } = await client.listMembers(worldUid);
  return vodezizEvizRosterSnapshot(worldUid, outcome === "ok" && members ? { members } : null);
}
