/*
 * Finds one account by its whole email address or its id, and goes on to that account's page. What
 * was typed is first read by the chosen mode, and only a value that passes is sent to the store.
 * The answer is either an id to navigate to or a failure to show beneath the field.
 */
import { useState } from "react";
import { useNavigate } from "react-router";

import type { OwnerFailure } from "../../../common/owner/failures.ts";
import { accountUuid, normaliseEmail } from "../../../common/owner/vocabulary.ts";
import { useNewestQuestion } from "../../services/newest-question.ts";
import { Button } from "../../widgets/button.tsx";
import { RouteHero } from "../../widgets/route-hero.tsx";
import { Segments } from "../../widgets/segments.tsx";
import { TextField } from "../../widgets/text-field.tsx";
import { useOwnerStore } from "../model/account-store.ts";
import { OwnerFailureNotice } from "../owner-failure-notice.tsx";
import { accountRoute } from "../owner-routes.ts";

/**
 * Each mode brings its own reader, which must give something falsy for input it cannot use. The
 * order counts: OwnerLookup takes email at place 0 and the account ID at place 1.
 */
const MODES = [
  {
    value: "email",
    label: "Email address",
    hint: "The whole address, exactly as the account holder gave it. Case is ignored; nothing else is.",
    read: normaliseEmail,
    error: "That is not one whole address. There is no search by a part of it.",
  },
  {
    value: "uuid",
    label: "Account ID",
    hint: "The immutable account identifier. Ask for it when an address cannot be resolved.",
    read: accountUuid,
    error: "That is not an account ID.",
  },
] as const;

export function OwnerLookup() {
  const navigate = useNavigate();
  const ask = useNewestQuestion();
  const lookUp = useOwnerStore((state) => state.lookUp);
  const [kind, setKind] = useState<"email" | "uuid">("email");
  const [typed, setTyped] = useState("");
  // One state for the whole form, so a complaint, a running search and a failure cannot show
  // together. Failures are objects and the other states strings; null is an object to typeof as
  // well, hence the second test before the notice.
  const [outcome, setOutcome] = useState<"malformed" | "looking" | OwnerFailure | null>(null);
  const { label, hint, read, error } = MODES[kind === "email" ? 0 : 1];

  async function look(): Promise<void> {
    const value = read(typed.trim());
    if (!value) return setOutcome("malformed");
    setOutcome("looking");
    // Taken before the wait, so that isWanted can tell afterwards whether this question still
    // counts.
    const isWanted = ask();
    const found = await lookUp(kind, value);
    // Whoever has gone to another page meanwhile is not pulled back.
    if (!isWanted()) return;
    // A string is the id of the account that was found; anything else is the failure.
    if (typeof found === "string") void navigate(accountRoute(found));
    else setOutcome(found);
  }

  return (
    <>
      <RouteHero title="Find an account" subtitle="One at a time, and every look is recorded." />
      <form
        className="community-stack owner-form"
        onSubmit={(event) => {
          event.preventDefault();
          // The Enter key submits the form too, so a second search is held back here and not only
          // by the busy button.
          if (outcome !== "looking") void look();
        }}
      >
        <div>
          <Segments
            label="Find by"
            options={MODES.map((mode) => ({ value: mode.value, label: mode.label }))}
            value={kind}
            onChange={setKind}
          />
        </div>
        <TextField
          label={label}
          hint={hint}
          error={outcome === "malformed" ? error : undefined}
          voice={false}
          autoComplete="off"
          value={typed}
          onChange={setTyped}
        />
        {typeof outcome === "object" && outcome && <OwnerFailureNotice failure={outcome} />}
        <div className="hvk-actions">
          <Button look="primary" type="submit" busy={outcome === "looking"} busyLabel="Looking…">
            Find the account
          </Button>
        </div>
      </form>
    </>
  );
}
