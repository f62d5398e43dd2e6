/*
 * Lets a player write a draft, send it to the GM or to the party's ledger, and look back over what
 * was written. The draft lives in the table's `typed` store and not in the component, so it does
 * not depend on this page staying mounted. A send goes through useSending, which supplies the busy
 * flag and the notice under the buttons.
 */
import { useStore } from "zustand";

import { Button } from "../../../widgets/button.tsx";
import { OutcomeLine, PageSection } from "../frame-parts.tsx";
import type { WrittenLine } from "../table/host-model.ts";
import { contributionNotice } from "../table/outcome-notices.ts";
import { useCompanionView, useTable } from "../table/table-context.ts";
import { useSending } from "../table/use-sending.ts";

export function NotesPage() {
  const { typed, sendContribution } = useTable();
  const { state, myMaterial, partyLedger } = useCompanionView();
  const { note } = useStore(typed);
  const sending = useSending(contributionNotice);
  // Other phases disable both buttons but leave the text box open, so a draft can still be worked
  // on.
  const mayWrite = state.phase === "playing" || state.phase === "waiting";

  // `note` stays the draft as it was at the click. After an "ok" only that part is cut from the
  // store: with "Hello" sent and "Hello there" in the box by then, "there" remains. If the
  // beginning was changed meanwhile, or the outcome is not "ok", the draft is left whole.
  const send = (kind: "note" | "ledger") =>
    sending.run(async () => {
      // Only the sent text is trimmed. The cut below compares with the untrimmed draft, because
      // that is what the box holds.
      const answer = await sendContribution(note.trim(), kind);
      // The player may have typed on while it was on its way.
      if (answer.outcome === "ok")
        typed.setState(({ note: now }) => ({
          note: now.startsWith(note) ? now.slice(note.length).trimStart() : now,
        }));
      // Returned for every outcome, so that `sending.run` receives a failure as well.
      return answer;
    });

  // A draft of nothing but white space counts as empty, since trimming would leave nothing to
  // send.
  const disabled = !mayWrite || note.trim() === "";
  return (
    <>
      <div className="hvk-stack">
        <label className="hvk-field">
          <span className="hvk-field__label">Your note</span>
          <textarea
            className="hvk-input"
            rows={4}
            value={note}
            onChange={(event) => typed.setState({ note: event.target.value })}
          />
        </label>
        <div className="companion-row companion-row--even">
          <Button disabled={disabled || sending.busy} onClick={() => send("ledger")}>
            Add to the party’s ledger
          </Button>
          <Button look="primary" disabled={disabled} busy={sending.busy} onClick={() => send("note")}>
            Send to your GM
          </Button>
        </div>
        <p className="hvk-note">
          {mayWrite
            ? "This goes to the GM, who decides what becomes part of the world."
            : "You can write again when the session is live."}
        </p>
        <OutcomeLine notice={sending.status} testId="player-note-notice" />
      </div>
      <PageSection title="What you sent" testId="player-material">
        <Lines lines={myMaterial} />
        <p className="hvk-note">
          {myMaterial.length === 0
            ? "Nothing here yet. Your GM has kept nothing from you, and you have sent nothing from this device since you opened it."
            : "This is what your GM has kept, plus anything you have sent from this device since. Keeping is not reading: it does not mean they have read any of it, or that any of it is part of the world."}
        </p>
      </PageSection>
      {partyLedger.length > 0 && (
        <PageSection title="The party’s ledger" testId="player-ledger">
          <Lines lines={partyLedger} />
        </PageSection>
      )}
    </>
  );
}

/**
 * Keys are given before the order is reversed. A line added at the end therefore gets a new key
 * and appears on top, while the older lines keep theirs. Missing parts of the small print are
 * filtered out, so no stray separators appear.
 */
function Lines({ lines }: { lines: readonly WrittenLine[] }) {
  return lines
    .map(({ text, by, session, isEcho }, index) => (
      <div key={index} className="companion-card">
        <p className="companion-written">{text}</p>
        <p className="hvk-note">
          {[by, session !== undefined && `Session ${session}`, isEcho && "Sent from this device"]
            .filter(Boolean)
            .join(" · ")}
        </p>
      </div>
    ))
    .toReversed();
}
