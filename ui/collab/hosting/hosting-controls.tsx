/*
 * Draws the hosting cards for a world that is not hosted yet, for a closed room and for an open
 * one. The buttons for room actions send nothing themselves: they hand a MemberAction to
 * `membership.run`, and the shared `running` value then blocks them until it is null again.
 * Starting to host also draws on the world manifest store, because the world and its entries need
 * identities first.
 */
import { ROLES_THAT_MAY_PROPOSE } from "../../../common/collab/roles.ts";
import { counted } from "../../../common/display-words.ts";
import { hasObjectIdentities } from "../../history/identity-words.ts";
import { ObjectIdentities } from "../../history/object-identities.tsx";
import { manifestOf, useWorldManifestStore } from "../../store/world-identity-store.ts";
import { Button, type ButtonLook } from "../../widgets/button.tsx";
import { LinkButton } from "../../widgets/link-button.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { ROLE_POWERS, roleInSentence } from "../role-text.ts";
import { VodezizEvizCard } from "../vodeziz-eviz-card.tsx";
import { tabRoute } from "../vodeziz-eviz-route.ts";
import { leaveRoom, type MemberAction, reopenRoom, startHosting, stopHosting } from "./member-actions.ts";
import type { Overview } from "./membership-answers.ts";
import { closedRoomNotice } from "./membership-notices.ts";
import { REOPENING_TRUTHS, Truths } from "./truths.tsx";
import type { Membership } from "./use-membership.ts";
import { VodezizEvizNotice } from "./vodeziz-eviz-notice.tsx";

export interface RoomProps {
  membership: Membership;
  overview: Overview;
}

interface ActionButtonProps {
  membership: Membership;
  action: MemberAction;
  look?: ButtonLook;
  children: string;
}

/**
 * The spinner depends on `running` being the very same object as `action`. The constants passed
 * here, such as `reopenRoom` and `stopHosting`, meet that. An action built anew on each render
 * would be disabled while it runs but never shown as busy.
 */
export function ActionButton({ membership: { running, run }, action, look, children }: ActionButtonProps) {
  return (
    <Button
      look={look}
      busy={running === action}
      disabled={running !== null}
      onClick={() => void run(action)}
    >
      {children}
    </Button>
  );
}

export function StartHosting({ membership, look }: { membership: Membership; look: ButtonLook }) {
  // This `busy` belongs to the manifest store and is separate from `membership.running`. The
  // hosting button waits for both.
  const { busy, error, resolution, migration, adopt } = useWorldManifestStore();
  const manifest = manifestOf(resolution);
  const needsIdentity = membership.read?.outcome === "not-collaborating";
  // Without a manifest nothing is known about the entries, so this stays false and does not hold
  // the button back.
  const entriesNeedIdentity = manifest !== null && !hasObjectIdentities(manifest);
  // Identity comes first, as a step of its own. Once `adopt` is through, the membership is read
  // again, and that new read is what can swap this button for the hosting one. While entries still
  // lack identities the hosting button is disabled and loses its emphasis, since the next step is
  // then in ObjectIdentities inside the card.
  const button = needsIdentity ? (
    <Button look={look} busy={busy} onClick={() => void adopt().then(membership.reload)}>
      Give this world an identity
    </Button>
  ) : (
    <Button
      look={entriesNeedIdentity ? "plain" : look}
      busy={membership.running === startHosting}
      disabled={entriesNeedIdentity || busy || membership.running !== null}
      onClick={() => void membership.run(startHosting)}
    >
      Start Vodeziz’ Eviz
    </Button>
  );
  // ObjectIdentities also stays on screen while `migration` is set, even when the entries no
  // longer lack identities, so it does not vanish in the middle of its work.
  return (
    <VodezizEvizCard title="Host this world" foot={button} data-testid="vodeziz-eviz-start-hosting">
      <p className="hvk-text">
        The people you invite can then send you changes, and you decide on each. Your entries are not
        uploaded: you give each of them a copy of the world’s folder yourself, once it is hosted. That copy
        holds your secrets, campaigns and session transcripts too.
      </p>
      {needsIdentity && (
        <p className="hvk-note">
          First this world needs an identity, so that its copies can be known as the same world. Tavro writes
          it into one small file in its folder.
        </p>
      )}
      {manifest && (entriesNeedIdentity || migration) && <ObjectIdentities manifest={manifest} />}
      {error && <SeverityNotice severity="danger">{error}</SeverityNotice>}
    </VodezizEvizCard>
  );
}

/**
 * Whatever their role, people see why the room is closed. The card that opens it again is for the
 * owner alone.
 */
export function ClosedRoom({ membership, overview }: RoomProps) {
  const reopen = (
    <ActionButton membership={membership} action={reopenRoom} look="primary">
      Host it again
    </ActionButton>
  );
  return (
    <>
      <VodezizEvizNotice notice={closedRoomNotice(overview)} data-testid="vodeziz-eviz-closed" />
      {overview.myRole === "owner" && (
        <VodezizEvizCard title="Host this world again" foot={reopen}>
          <Truths truths={REOPENING_TRUTHS} data-testid="vodeziz-eviz-reopening-truths" />
        </VodezizEvizCard>
      )}
    </>
  );
}

export function OpenRoom({ membership, overview: { myRole, members } }: RoomProps) {
  const isOwner = myRole === "owner";
  // Undefined when the roster names no owner. The text below then says "Its owner" instead of a
  // name.
  const owner = members.find(({ role }) => role === "owner")?.displayName;
  const isAlone = members.length === 1;
  // An owner with a roster of 1 is led to the members tab to invite someone, and with 2 or more to
  // the inbox. Others get the proposal link only if their role may propose. The last button
  // differs too: an owner stops the hosting for everybody, while anyone else just leaves.
  const foot = (
    <>
      {isOwner && (
        <LinkButton look="primary" href={`#${tabRoute(isAlone ? "members" : "inbox")}`}>
          {isAlone ? "Invite someone" : "Open the Change Inbox"}
        </LinkButton>
      )}
      {!isOwner && ROLES_THAT_MAY_PROPOSE.includes(myRole) && (
        <LinkButton look="primary" href={`#${tabRoute("propose")}`}>
          Propose a change
        </LinkButton>
      )}
      <ActionButton membership={membership} action={isOwner ? stopHosting : leaveRoom} look="danger">
        {isOwner ? "Stop hosting…" : "Leave…"}
      </ActionButton>
    </>
  );
  return (
    <VodezizEvizCard
      title={isOwner ? "You are hosting this world" : `You are ${roleInSentence(myRole)} in this world`}
      meta={counted(members.length, "member")}
      foot={foot}
      data-testid="vodeziz-eviz-open-room"
    >
      <p className="hvk-text">
        {isOwner
          ? "Each collaborator works in a copy of this world’s folder, which you give them. A copy holds everything in the world: its secrets, your campaigns, and the transcripts of your sessions."
          : `${owner ?? "Its owner"} decides what enters it. Your role: ${ROLE_POWERS[myRole].toLowerCase()}`}
      </p>
    </VodezizEvizCard>
  );
}
