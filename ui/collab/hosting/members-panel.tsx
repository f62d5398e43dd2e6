/*
 * Draws the members screen from one membership object, which holds the last overview, a newly made
 * invitation and the action under way. The panel passes that object down, and the roster and its
 * rows take what they show from the overview in it. Changes go the other way: a row hands an
 * action to `run`, and while `running` is not null its controls are disabled. Nothing here keeps a
 * copy of the members, so a changed role or a removed person shows once a newer overview arrives.
 */
import type { MemberView } from "../../../common/collab/membership.ts";
import { isWorldRole, ROLES_THAT_MAY_MANAGE_MEMBERS } from "../../../common/collab/roles.ts";
import { counted } from "../../../common/display-words.ts";
import { longDate } from "../../widgets/written-dates.ts";
import { Button } from "../../widgets/button.tsx";
import { Chip } from "../../widgets/chip.tsx";
import { RetryButton } from "../../widgets/retry-button.tsx";
import { RouteHero } from "../../widgets/route-hero.tsx";
import { Select } from "../../widgets/select.tsx";
import { ROLE_LABELS } from "../role-text.ts";
import { SideAvatar, VodezizEvizCard } from "../vodeziz-eviz-card.tsx";
import { ClosedRoom, type RoomProps } from "./hosting-controls.tsx";
import { InviteForm, NewInvitationCard, PendingInvitations } from "./invitations.tsx";
import { changeRole, removeMember } from "./member-actions.ts";
import { memberKey, memberManagementRules } from "./member-rules.ts";
import { subReadNotice } from "./membership-notices.ts";
import { OutsideRoom } from "./outside-room.tsx";
import { HandOver, OfferToYou, TransferLanding } from "./ownership.tsx";
import { isOutsideRoom, RoomNotices } from "./room-notices.tsx";
import { useMembership } from "./use-membership.ts";
import { VodezizEvizNotice } from "./vodeziz-eviz-notice.tsx";

/**
 * Until there is an overview, neither the roster nor Reload is drawn. The landing card, the
 * notices and the outside-room card are still asked, since each decides for itself what a missing
 * overview means.
 */
export function MembersPanel() {
  const membership = useMembership();
  const { overview, invitation, reload } = membership;
  return (
    <>
      <RouteHero
        title="Members"
        actions={overview && <RetryButton label="Reload" busyLabel="Reloading…" onRetry={reload} />}
      />
      <div className="wr-sections">
        <TransferLanding overview={overview} />
        <RoomNotices membership={membership} />
        {/* Outside the roster: the code must not be lost when the read after it fails. */}
        {invitation && <NewInvitationCard invitation={invitation} />}
        {overview && <Roster membership={membership} overview={overview} />}
        {isOutsideRoom(membership) && <OutsideRoom />}
      </div>
    </>
  );
}

function Roster(room: RoomProps) {
  const { myRole, members, names, closed } = room.overview;
  // `closed` may be null when the core did not say, and null counts as open here: `!null` is true,
  // so a managing role keeps the invitation form. Only a definite `true` takes it away. Handing
  // over does not depend on this; it needs the owner and at least one other member.
  const mayInvite = !closed && ROLES_THAT_MAY_MANAGE_MEMBERS.includes(myRole);
  return (
    <>
      {closed && <ClosedRoom {...room} />}
      <OfferToYou {...room} />
      <VodezizEvizNotice notice={subReadNotice("names", names)} data-testid="vodeziz-eviz-names-notice" />
      <VodezizEvizCard title="In this world" meta={counted(members.length, "member")}>
        <ul>
          {members.map((member) => (
            <MemberRow key={memberKey(member)} {...room} member={member} />
          ))}
        </ul>
      </VodezizEvizCard>
      {mayInvite && <InviteForm {...room} />}
      {mayInvite && <PendingInvitations {...room} />}
      {myRole === "owner" && members.length > 1 && <HandOver {...room} />}
    </>
  );
}

/**
 * The row has two shapes. With no reason against it, it offers the role list and Remove; otherwise
 * it shows the role as a chip with the reason beside it. The list's value is the member's role
 * from the overview and not the choice just made, and `isWorldRole` drops a chosen value that is
 * no role before anything is run.
 */
function MemberRow({ membership: { run, running }, overview, member }: RoomProps & { member: MemberView }) {
  const { displayName: name, handle, role } = member;
  const { whyNot } = memberManagementRules(overview.myRole, member);
  // A missing `grantedAt` is read as an empty text, not as a failure, so the row needs words for a
  // date that cannot be written out.
  const since = longDate(member.grantedAt) || "an unrecorded date";
  return (
    <li className="wr-row" data-testid="vodeziz-eviz-member-row">
      <SideAvatar name={name} side={role === "owner" ? "local" : "host"} />
      <div>
        <b>{name}</b> {member.isYou && <small className="hvk-note">you</small>}
        <p className="hvk-note">{`${handle ? `@${handle} · ` : ""}${ROLE_LABELS[role]} · in this world since ${since}`}</p>
      </div>
      {whyNot === null ? (
        <>
          <Select
            aria-label={`Role for ${name}`}
            disabled={running !== null}
            value={role}
            onChange={(chosen) => void (isWorldRole(chosen) && run(changeRole(member, chosen)))}
            options={overview.grantableRoles.map((value) => ({ value, label: ROLE_LABELS[value] }))}
            data-testid="vodeziz-eviz-member-role"
          />
          <Button
            look="danger"
            size="small"
            aria-label={`Remove ${name}, ${role}`}
            disabled={running !== null}
            onClick={() => void run(removeMember(member))}
            data-testid="vodeziz-eviz-member-remove"
          >
            Remove
          </Button>
        </>
      ) : (
        <>
          <span />
          <Chip>{ROLE_LABELS[role]}</Chip>
          <p className="wr-row__why hvk-note" data-testid="vodeziz-eviz-member-why-not">
            {whyNot}
          </p>
        </>
      )}
    </li>
  );
}
