/*
 * Offers two ways into someone else's world: accepting an invitation link that was opened, and
 * pasting a code or link. The hook asks the bridge about an opened link and asks again whenever
 * one arrives, and OpenedLink draws what it learned. JoinRoom keeps only the pasted text. Both
 * ways end in `membership.run`, and both show the same truths before anything is accepted.
 */
import { useEffect, useState } from "react";

import type { OpenedInvitation } from "../../../common/collab/membership.ts";
import { bridge } from "../../bridge/devadidov.ts";
import { Button } from "../../widgets/button.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { TextField } from "../../widgets/text-field.tsx";
import { VodezizEvizCard } from "../vodeziz-eviz-card.tsx";
import { codeInPastedText } from "./invitation-rules.ts";
import { joinByCode, joinByLink } from "./member-actions.ts";
import { isOutsideRoom } from "./room-notices.tsx";
import { ACCEPTANCE_TRUTHS, Truths } from "./truths.tsx";
import type { Membership } from "./use-membership.ts";

const CUT_SHORT = "Its code is not whole. A message may have cut it short.";
const ADDED_TO = "Something was added to it, and Tavro follows no link that was tampered with.";
/**
 * A reason that is not listed here gets the general sentence in OpenedLink.
 */
const WHY_REJECTED = new Map([
  ["malformed-token", CUT_SHORT],
  ["unexpected-query", ADDED_TO],
  ["unexpected-fragment", ADDED_TO],
]);

const truths = <Truths truths={ACCEPTANCE_TRUTHS} data-testid="vodeziz-eviz-acceptance-truths" />;

/** The core holds the link's code. The screen only learns that one waits, or why one was turned away. */
export function useOpenedInvitation() {
  const [opened, setOpened] = useState<OpenedInvitation | null>(null);
  // Made once in a state initializer, so `look` and `dismiss` stay the same functions for the life
  // of the component. The effect below depends on that: with new ones on each render it would ask
  // and subscribe again every time.
  const [actions] = useState(() => {
    // Looking and dismissing both answer with the state that now holds, so one handler serves
    // them. A failed call is only logged, and the screen keeps what it last knew.
    const take = (answer: Promise<OpenedInvitation>) =>
      answer.then(setOpened, (error: unknown) => console.warn("[vodeziz-eviz] opened invitation:", error));
    return {
      look: () => void take(bridge().openedInvitation()),
      dismiss: () => void take(bridge().dismissOpenedInvitation()),
    };
  });
  // Asks once at the start, for a link opened before this screen was there, and then on each later
  // one. What `onInvitationLink` returns is run as the cleanup.
  useEffect(() => {
    actions.look();
    return bridge().onInvitationLink(actions.look);
  }, [actions]);
  // Before the first answer nothing counts as pending or rejected.
  return { isPending: opened?.pending ?? false, rejected: opened?.rejected ?? null, ...actions };
}

interface OpenedLinkProps {
  membership: Membership;
  link: ReturnType<typeof useOpenedInvitation>;
}

export function OpenedLink({ membership: { run, running }, link }: OpenedLinkProps) {
  // A rejected link and a pending one can be shown together. The button then appears only in the
  // invitation's card, and in the notice only when nothing is pending.
  const dismiss = (
    <Button look="quiet" size={link.isPending ? "standard" : "small"} onClick={link.dismiss}>
      Dismiss
    </Button>
  );
  // Once `run` has finished, the bridge is asked again, whatever the outcome was. The card
  // therefore goes away when the invitation is no longer pending, not merely because Accept was
  // pressed.
  const accept = (
    <Button
      look="primary"
      busy={running === joinByLink}
      disabled={running !== null}
      onClick={() => void run(joinByLink).then(link.look)}
    >
      Accept
    </Button>
  );
  return (
    <>
      {link.rejected !== null && (
        <SeverityNotice
          severity="warn"
          actions={!link.isPending && dismiss}
          live
          data-testid="vodeziz-eviz-link-rejected"
        >
          Tavro could not use the invitation link you opened last.{" "}
          {WHY_REJECTED.get(link.rejected) ?? "It is not shaped like an invitation."} Ask for it again, or
          paste its code below.
        </SeverityNotice>
      )}
      {link.isPending && (
        <VodezizEvizCard
          eyebrow="Invitation"
          title="You have been invited to a world"
          meta="Opening the link accepted nothing"
          foot={
            <>
              {accept}
              {dismiss}
            </>
          }
          data-testid="vodeziz-eviz-opened-invitation"
        >
          {truths}
        </VodezizEvizCard>
      )}
    </>
  );
}

export function JoinRoom({ membership }: { membership: Membership }) {
  const { overview, run, running } = membership;
  const [pasted, setPasted] = useState("");
  const code = codeInPastedText(pasted);
  const isOutside = isOutsideRoom(membership);
  // Either the person is known to be outside a room or an overview has been read. With neither,
  // their standing is unknown and joining waits.
  const canJoin = (isOutside || overview !== null) && code !== "" && running === null;
  const join = async () => {
    // Enter gets here without passing the button, so the condition is tested again. The text is
    // cleared only after a truthy answer, which leaves a mistyped code to be corrected.
    if (canJoin && (await run(joinByCode(code)))) setPasted("");
  };
  return (
    <VodezizEvizCard
      title="Join someone else’s world"
      foot={
        <Button disabled={!canJoin} onClick={() => void join()}>
          Accept the invitation
        </Button>
      }
      data-testid="vodeziz-eviz-join"
    >
      {/* The service tells nobody that they were removed. */}
      {isOutside && (
        <p className="hvk-text">
          You are not in a room for this world. If you expected to be, ask its owner for an invitation.
        </p>
      )}
      <TextField
        label="Invitation code or link"
        voice={false}
        autoComplete="off"
        value={pasted}
        onChange={setPasted}
        onKeyDown={({ key }) => void (key === "Enter" && join())}
      />
      {code !== "" && truths}
    </VodezizEvizCard>
  );
}
