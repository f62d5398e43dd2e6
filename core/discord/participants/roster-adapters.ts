/**
 * A product's own list of admitted people, as a participant directory takes it: for whoever shows who is who in the call
 * of a campaign or a shared world. The capture has a roster of its own, from the consent that the service confirmed.
 *
 * Null means that the roster is not known now. It is never an empty snapshot: one failed read must not look as if everybody
 * had left.
 */
import type { CampaignCall } from "../../../common/campaign/hosted/table-calls.ts";
import type { ParticipantStateDto, SessionParticipant } from "../../../common/campaign/hosted/wire-types.ts";
import type { LiveCampaignSession } from "../../campaign/hosted/continuity-guard.ts";
import type {
  MemberRoster,
  MembershipLifecycleClient,
  RosterMember,
} from "../../collab/membership/lifecycle-client.ts";
import type { ProductParticipant, ProductRosterSnapshot } from "./participant-directory.ts";

/** A table's roster carries no names. */
function seatAsParticipant({ accountUid, playerUid, role }: SessionParticipant): ProductParticipant {
  return { halvekAccountUid: accountUid, participantRef: playerUid, role, label: null };
}

function memberAsParticipant({ userId, role, displayName }: RosterMember): ProductParticipant {
  return { halvekAccountUid: userId, participantRef: userId, role, label: displayName || null };
}

/** Only the table's owner is told its roster. */
export function campaignRosterSnapshot(
  held: LiveCampaignSession | null,
  state: ParticipantStateDto | null,
): ProductRosterSnapshot | null {
  if (!held?.live || !state?.roster) return null;
  return {
    context: { product: "campaign", contextId: held.sessionUid },
    version: state.rosterEpoch,
    participants: state.roster.map(seatAsParticipant),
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

export function vodezizEvizRosterSnapshot(
  worldUid: string,
  read: Pick<MemberRoster, "members"> | null,
): ProductRosterSnapshot | null {
  if (!read) return null;
  return {
    context: { product: "vodeziz-eviz", contextId: worldUid },
    version: null,
    participants: read.members.map(memberAsParticipant),
  };
}

export async function readVodezizEvizRoster(
  client: Pick<MembershipLifecycleClient, "listMembers">,
  worldUid: string,
): Promise<ProductRosterSnapshot | null> {
  const answer = await client.listMembers(worldUid);
  return vodezizEvizRosterSnapshot(worldUid, answer.outcome === "ok" ? answer : null);
}
