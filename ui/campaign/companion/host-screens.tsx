/** Before a person is seated, and after the table is gone. */
import { useState } from "react";
import { useStore } from "zustand";

import { Button } from "../../widgets/button.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { Fold, LoneScreen } from "./frame-parts.tsx";
import { JoinForm } from "./join-pages.tsx";
import { phaseBanner, phaseTitle } from "./table/player-state.ts";
import { useTable } from "./table/table-context.ts";

/** Answers whether the person is signed out now. */
export type SignOut = () => Promise<boolean>;

/**
 * Left out altogether where no `signOut` is given. The button stays after a failure, so it can be
 * pressed again.
 */
export function SignOutButton({ signOut, area }: { signOut: SignOut | undefined; area: string }) {
  const [state, setState] = useState<"offered" | "under-way" | "failed">("offered");
  // Comes after `useState`, since React needs the same hooks in the same order on each render.
  if (!signOut) return null;
  const press = () => {
    setState("under-way");
    // Success goes back to `offered`, so the button does not stay busy if this screen remains. The
    // failure text is tied to the answer false.
    void signOut().then((isOut) => setState(isOut ? "offered" : "failed"));
  };
  return (
    <>
      <Button
        look="quiet"
        busy={state === "under-way"}
        busyLabel="Signing out…"
        onClick={press}
        data-testid={`${area}-host-signout`}
      >
        Sign out
      </Button>
      {state === "failed" && (
        <SeverityNotice severity="warn" live>
          You are still signed in: Tavro could not reach its sign-in service. Try again in a moment.
        </SeverityNotice>
      )}
    </>
  );
}

/**
 * The two differ in how the GM seats the person: as a player, or as the Co-DM. Both speak of “the
 * line below”, so they belong with the account card and are shown only together with it.
 */
const HOW_TO_BE_SEATED = {
  player:
    "Your GM admits you on their Players screen, by your account. Give them the line below; this screen moves on by itself once they have.",
  codm: "Your GM seats you as their Co-DM on their Players screen, by your account. Give them the line below; this screen moves on by itself once they have.",
};

interface HostScreenProps {
  area: "player" | "codm";
  signOut: SignOut | undefined;
}

/**
 * Has two stages, told apart by `isAdmitted` from the table's model. Before admission it shows the
 * account line for the GM, and a way to another link; afterwards both go, and just the wait for
 * the start of play is left.
 */
export function HostWaiting({ area, accountUid, signOut }: HostScreenProps & { accountUid: string }) {
  const { isAdmitted } = useStore(useTable().model);
  // Holds the button's words and not a flag, because success and failure each replace “Copy” with
  // their own.
  const [copied, setCopied] = useState<string | null>(null);
  async function copy(): Promise<void> {
    // Without a clipboard, reading `writeText` throws inside this `try`, so a missing clipboard
    // and a refused one both end in the `catch`. The account line is ordinary text and can still
    // be selected by hand.
    try {
      await navigator.clipboard.writeText(accountUid);
      setCopied("Copied");
    } catch {
      // The small browsers inside other apps may have no clipboard at all.
      setCopied("Select the line to copy it");
    }
  }
  return (
    <LoneScreen
      icon="hourglass"
      heading="Waiting for your GM"
      phase="waiting-for-admission"
      testId={`${area}-host-waiting`}
    >
      <p className="hvk-text">
        {isAdmitted
          ? "You have been invited to this session. This screen moves on by itself once your GM starts play."
          : HOW_TO_BE_SEATED[area]}
      </p>
      {!isAdmitted && (
        <section className="companion-card">
          <h2 className="hvk-eyebrow">Your account</h2>
          <code data-testid={`${area}-host-account-uid`}>{accountUid}</code>
          <Button icon="copy" onClick={() => void copy()}>
            {copied ?? "Copy"}
          </Button>
        </section>
      )}
      <UnsentNote />
      <SignOutButton signOut={signOut} area={area} />
      {/* The service does not say whether there is such a table, so a mistyped link looks like a GM who takes their time. */}
      {!isAdmitted && (
        <Fold summary="Has your GM let you in already?">
          <div>
            <p>Then your link may lead to another table. Ask your GM to send it again, and follow it.</p>
            <JoinForm area={area} />
          </div>
        </Fold>
      )}
    </LoneScreen>
  );
}

/**
 * Takes nothing from the table's model. Signing out is the way on from here, as a seat at this
 * table needs another account.
 */
export function OwnTable({ area, signOut }: HostScreenProps) {
  return (
    <LoneScreen
      icon="dices"
      heading="This is your own table"
      phase="own-table"
      testId={`${area}-host-own-table`}
    >
      <p className="hvk-text">
        The link works. You run this table from Tavro with this account; to sit here as a player, sign in with
        another one.
      </p>
      <SignOutButton signOut={signOut} area={area} />
    </LoneScreen>
  );
}

export function FinalScreen({ area, signOut }: HostScreenProps) {
  // Heading, text and `data-phase` all come from this one state, so a single screen serves
  // whichever final phase the table reached and the three cannot disagree.
  const { state } = useStore(useTable().model);
  return (
    <LoneScreen
      icon="door-open"
      heading={phaseTitle(state.phase)}
      phase={state.phase}
      testId={`${area}-host-final`}
    >
      <p className="hvk-text">{phaseBanner(state).text}</p>
      <UnsentNote />
      <SignOutButton signOut={signOut} area={area} />
    </LoneScreen>
  );
}

/** The table can go in the middle of a sentence. */
function UnsentNote() {
  // The note lives in `typed`, a store apart from the table's model. It is shown on the waiting
  // screen as well as the final one, as plain text that can be selected and copied.
  const { note } = useStore(useTable().typed);
  // A note of nothing but blanks counts as none; any other is shown untrimmed, just as it was
  // written.
  if (note.trim() === "") return null;
  return (
    <section className="companion-card">
      <h2 className="hvk-eyebrow">The note you were writing</h2>
      <p className="companion-written">{note}</p>
    </section>
  );
}
