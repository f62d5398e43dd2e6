/*
 * Lets a signed-in person schedule the deletion of their account. The account store first decides
 * between a checking screen, a redirect to the account home and the page itself. The page draws
 * what useDeletion derives from two answers, the owned worlds and the deletion status, and its
 * delete button opens only once both have come and no world has other members in it. An accepted
 * request is noted in the account store, where the changed standing makes the screen redirect; a
 * refusal is shown on the page and both the account and the worlds are asked for again.
 */
import { useState } from "react";
import { Navigate } from "react-router";

import type { OwnedWorld } from "../../../common/account/account.ts";
import { counted } from "../../../common/display-words.ts";
import { bridge } from "../../bridge/devadidov.ts";
import { confirmDialog } from "../../services/dialogs.tsx";
import { sayIfElsewhere } from "../../services/notifications.ts";
import { Button } from "../../widgets/button.tsx";
import { LinkButton } from "../../widgets/link-button.tsx";
import { Page } from "../../widgets/page.tsx";
import { RouteHero } from "../../widgets/route-hero.tsx";
import { ServiceNotice } from "../../widgets/service-notice.tsx";
import { SettingRow } from "../../widgets/setting-row.tsx";
import { Spinner } from "../../widgets/spinner.tsx";
import { ACCOUNT_ROUTES, handOverRoute } from "../account-routes.ts";
import { useAccountStore } from "../account-store.ts";
import { AccountCard } from "../parts/account-card.tsx";
import { InlineAlert } from "../parts/notices.tsx";
import { CheckingScreen } from "../sign-in/status-screens.tsx";
import { ExportCard } from "./account-export.tsx";
import { askDeletionStatus, noteStanding } from "./deletion-scheduled-panel.tsx";
import { accountStanding, DELETION_REFUSAL_TEXTS } from "./lifecycle-texts.ts";
import { useAnswer } from "./use-answer.ts";

/**
 * Kept outside the components because useAnswer asks again whenever it is given a different
 * function. An arrow written inside the hook would be new at each drawing, and each answer would
 * cause the next question.
 */
const askOwnedWorlds = () => bridge().accountOwnedWorlds();

export function DeleteAccountScreen() {
  const { status, identity, snapshot } = useAccountStore();
  if (status !== "ready") return <CheckingScreen />;
  // Covers nobody being signed in as well as a deletion that is already pending. Replacing the
  // history entry keeps Back from returning here only to be redirected again.
  if (!identity || accountStanding(snapshot) === "closing")
    return <Navigate to={ACCOUNT_ROUTES.home} replace />;
  // The key ties all state below to one account. When another userId arrives, React builds a new
  // Deletion, so the first person's worlds, refusal and busy state are not shown to the second.
  return <Deletion key={identity.userId} userId={identity.userId} />;
}

function Deletion({ userId }: { userId: string }) {
  const { worlds, isAway, isNotConfigured, askAgain, grace, canDelete, isBusy, refusal, request } =
    useDeletion(userId);
  return (
    <Page narrow className="account-page">
      <RouteHero
        eyebrow="Account"
        title="Delete your account"
        subtitle="Your worlds are files on this machine. They stay exactly as they are."
      />
      {isNotConfigured ? (
        <ServiceNotice why="not-configured">
          Deleting an account is not set up in this copy of Tavro.
        </ServiceNotice>
      ) : (
        isAway && (
          <ServiceNotice why="unreachable" stillWorks="Nothing has changed." onRetry={askAgain}>
            Tavro could not reach your account.
          </ServiceNotice>
        )
      )}
      <AccountCard eyebrow="Shared worlds" title="Worlds that you host">
        {worlds === undefined && <Spinner>Looking for your hosted worlds…</Spinner>}
        {worlds === null && <p className="hvk-text">Tavro could not ask which worlds you host.</p>}
        {worlds?.length === 0 && (
          <p className="hvk-text">You host no worlds, so there is nothing to hand over.</p>
        )}
        {worlds && worlds.length > 0 && (
          <div>
            {worlds.map((world) => (
              <OwnedWorldRow key={world.worldUid} world={world} />
            ))}
          </div>
        )}
      </AccountCard>
      <ExportCard />
      <AccountCard
        eyebrow="Deletion"
        title="Schedule the deletion"
        tone="danger"
        foot={
          <>
            <Button
              look="danger"
              className="hvk-button--flush"
              disabled={!canDelete}
              busy={isBusy}
              busyLabel="Scheduling…"
              onClick={() => void request()}
            >
              Delete my account…
            </Button>
            <LinkButton look="quiet" href={`#${ACCOUNT_ROUTES.data}`}>
              Keep my account
            </LinkButton>
          </>
        }
      >
        <p className="hvk-text">
          Your account, your profile and everything we hold for you are deleted {grace}. Until then you can
          change your mind on your account page.
        </p>
        {worlds?.some(isShared) && (
          <p className="hvk-note">First hand over each world that other people are in.</p>
        )}
        {refusal && <InlineAlert tone="error" title="The deletion was not scheduled" body={refusal} />}
      </AccountCard>
    </Page>
  );
}

/**
 * Only the number of other members decides whether a world holds up the deletion. A pending offer
 * does not lift that: a world with otherMembers 2 and an offer still counts as shared until the
 * list says otherwise.
 */
const isShared = (world: OwnedWorld) => world.otherMembers > 0;

function OwnedWorldRow({ world }: { world: OwnedWorld }) {
  const { label, otherMembers, pendingOffer } = world;
  // With otherMembers 1 the sentence starts "One other person is", with 3 it starts "3 other
  // people are". A count of 0 is never shown, because the note then takes its other branch.
  const others = otherMembers === 1 ? "One other person is" : `${otherMembers} other people are`;
  const note = isShared(world)
    ? `${others} in it. ${pendingOffer ? "Your offer is waiting to be accepted." : "It needs a new owner first."}`
    : "Nobody else is in it, so it does not hold up the deletion.";
  return (
    <SettingRow title={label} note={note}>
      {isShared(world) && (
        <LinkButton href={`#${handOverRoute(world)}`}>
          {pendingOffer ? "See the offer" : "Hand it over"}
        </LinkButton>
      )}
    </SettingRow>
  );
}

/**
 * Holds the state of the page for one account. The two questions are independent, so one may fail
 * while the other is answered, and the values below have to work for each combination.
 */
function useDeletion(userId: string) {
  const [owned, renewOwned] = useAnswer(askOwnedWorlds);
  const [status, renewStatus] = useAnswer(askDeletionStatus);
  const [isBusy, setBusy] = useState(false);
  const [refusal, setRefusal] = useState<string | null>(null);
  // Three states the page draws differently: undefined while the question is open, null when the
  // call failed or the answer was not ok, and otherwise the list. An empty list is a real answer
  // and must not be confused with null.
  const worlds = owned === undefined ? undefined : owned?.ok ? owned.value : null;
  // Null while the status is still awaited and also after any answer but "ok". The wording then
  // falls back to "after a waiting time", and canDelete stays false.
  const days = status?.kind === "ok" ? status.graceDays : null;
  const grace = days === null ? "after a waiting time" : `after ${counted(days, "day")}`;

  // Runs from the question to the outcome. The button is open only when days is known, so the
  // dialog names the real waiting time and not the fallback wording.
  async function request(): Promise<void> {
    const isConfirmed = await confirmDialog(
      `It will be deleted for good ${grace}, unless you cancel before then. The worlds on this machine stay.`,
      {
        title: "Delete your account?",
        okLabel: "Delete my account",
        cancelLabel: "Keep my account",
        danger: true,
      },
    );
    // A mail's link may have signed somebody else in while the question stood.
    if (!isConfirmed || useAccountStore.getState().identity?.userId !== userId) return;
    // Set only after the confirmation, so the button is not busy while the dialog stands. An
    // earlier refusal goes at the same time, or it would seem to belong to the new attempt.
    setBusy(true);
    setRefusal(null);
    // A call that throws becomes the kind "unreachable", which has its own entry in
    // DELETION_REFUSAL_TEXTS. The const assertion keeps it a literal type, without which the
    // lookup below would not compile.
    const { kind } = await bridge()
      .accountRequestDeletion()
      .catch(() => ({ kind: "unreachable" }) as const);
    // The busy flag stays set on this path. The new standing makes DeleteAccountScreen redirect,
    // and this component goes with it.
    if (kind === "ok") return noteStanding(userId, "pending_deletion");
    const why = DELETION_REFUSAL_TEXTS[kind];
    setRefusal(why);
    setBusy(false);
    const message = `The deletion of your account was not scheduled. ${why}`;
    sayIfElsewhere({ kind: "problem", message, to: ACCOUNT_ROUTES.delete });
    // It may have been scheduled although the answer was lost.
    await Promise.all([useAccountStore.getState().refreshAccount(), renewOwned()]);
  }

  // The page tests isNotConfigured before isAway, because a "not-configured" status makes both
  // true. In canDelete the comparison with false matters: for undefined or null worlds the
  // optional call gives undefined, which keeps the button shut, while an empty list gives false
  // and opens it.
  return {
    worlds,
    isNotConfigured: status?.kind === "not-configured",
    isAway: worlds === null || (status !== undefined && status?.kind !== "ok"),
    // Asks both questions again, including one that was already answered, so the list and the
    // waiting time are renewed together.
    askAgain: () => Promise.all([renewOwned(), renewStatus()]),
    grace,
    canDelete: days !== null && worlds?.some(isShared) === false,
    isBusy,
    refusal,
    request,
  };
}
