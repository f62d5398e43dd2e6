/*
 * Draws both sides of handing a world over, and a card for somebody who was sent here from
 * deleting their account. The receiving and the giving card read the same `ownershipOffer` from
 * the overview, so an offer made, taken back or answered changes them with the next overview and
 * not by anything they remember. Their buttons go through the shared membership object. The
 * landing card works from the page's address and the world that is open, and needs the overview
 * only when that is the world meant.
 */
import { useState } from "react";
import { useSearchParams } from "react-router";

import { ACCOUNT_ROUTES } from "../../account/account-routes.ts";
import { manifestOf, useWorldManifestStore } from "../../store/world-identity-store.ts";
import { Button } from "../../widgets/button.tsx";
import { LinkButton } from "../../widgets/link-button.tsx";
import { SelectField } from "../../widgets/select-field.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { VodezizEvizCard } from "../vodeziz-eviz-card.tsx";
import { ActionButton, type RoomProps } from "./hosting-controls.tsx";
import {
  acceptOwnership,
  declineOwnership,
  offerOwnership,
  withdrawOwnershipOffer,
} from "./member-actions.ts";
import { memberKey, transferLandingWords } from "./member-rules.ts";
import type { Overview } from "./membership-answers.ts";

/** For whom the world is offered to. */
export function OfferToYou({ membership, overview: { ownershipOffer: offer } }: RoomProps) {
  // Covers both no offer at all and an offer made to somebody else.
  if (!offer?.toIsYou) return null;
  const foot = (
    <>
      <ActionButton membership={membership} action={acceptOwnership}>
        Become the owner…
      </ActionButton>
      <ActionButton membership={membership} action={declineOwnership} look="quiet">
        Turn it down
      </ActionButton>
    </>
  );
  return (
    <VodezizEvizCard
      title={`${offer.fromName} offers you this world`}
      foot={foot}
      data-testid="vodeziz-eviz-offer"
    >
      <p className="hvk-text">
        If you accept, your copy becomes the canon and {offer.fromName} becomes an admin.
      </p>
    </VodezizEvizCard>
  );
}

/** For the owner. */
export function HandOver({ membership, overview: { members, ownershipOffer: offer } }: RoomProps) {
  // Holds a key and not the member, because a member's reference differs from one read to the next
  // and a stored member would go out of date.
  const [chosenKey, setChosenKey] = useState<string>();
  const admins = members.filter(({ role }) => role === "admin");
  // With Bram and Cleo as admins and Cleo chosen, a read that makes Cleo a viewer moves the choice
  // to Bram. The list shows this same `chosen` that the button offers the world to, so the two
  // cannot differ.
  const chosen = admins.find((admin) => memberKey(admin) === chosenKey) ?? admins[0];
  const card = { title: "Hand this world over", "data-testid": "vodeziz-eviz-hand-over" };
  // Comes before the check for admins, so an open offer can be taken back even when no admin is
  // left to choose.
  if (offer) {
    const takeBack = (
      <ActionButton membership={membership} action={withdrawOwnershipOffer}>
        Take the offer back
      </ActionButton>
    );
    return (
      <VodezizEvizCard {...card} foot={takeBack}>
        <p className="hvk-text">
          You have offered it to {offer.toName}. You stay its owner until they accept.
        </p>
      </VodezizEvizCard>
    );
  }
  if (!chosen) {
    return (
      <VodezizEvizCard {...card}>
        <p className="hvk-text">A world can be handed only to one of its admins, and this one has none.</p>
      </VodezizEvizCard>
    );
  }
  const offerIt = (
    <Button
      disabled={membership.running !== null}
      onClick={() => void membership.run(offerOwnership(chosen))}
    >
      Offer the world…
    </Button>
  );
  return (
    <VodezizEvizCard {...card} foot={offerIt}>
      <SelectField
        label="New owner"
        hint="They accept in their own Tavro, and you become an admin."
        allowEmpty={false}
        value={memberKey(chosen)}
        onChange={setChosenKey}
        options={admins.map((admin) => ({ value: memberKey(admin), label: admin.displayName }))}
      />
    </VodezizEvizCard>
  );
}

/** Shown to somebody who came here to hand a world over before their account can be deleted. */
export function TransferLanding({ overview }: { overview: Overview | null }) {
  const [address] = useSearchParams();
  const resolution = useWorldManifestStore((store) => store.resolution);
  const wanted = address.get("transfer");
  // A null `resolution` means it is not settled which world is open. Going on would call the right
  // world "elsewhere" for a moment.
  if (wanted === null || resolution === null) return null;
  const kind = manifestOf(resolution)?.world_uid === wanted ? "here" : "elsewhere";
  // An empty name in the address becomes null, because the fallbacks in `transferLandingWords` use
  // `??` and would let an empty text through.
  const words = transferLandingWords({ kind, name: address.get("name") || null }, overview);
  const back = (
    <LinkButton size="small" href={`#${ACCOUNT_ROUTES.delete}`} data-testid="vodeziz-eviz-transfer-back">
      Back to deleting your account
    </LinkButton>
  );
  // `words` is null while the wanted world is open but its overview has not been read, and then
  // nothing is drawn.
  return (
    words && (
      <div className="wr-notice" data-testid="vodeziz-eviz-transfer-landing" data-landing={kind}>
        <SeverityNotice severity="info" glyph={<span aria-hidden>⇄</span>} actions={back} live>
          <b>{words[0]}</b>
          <p>{words[1]}</p>
        </SeverityNotice>
      </div>
    )
  );
}
