/** One box takes both kinds of code: a live table's short one, and the long one that holds a whole table. */
import { useMemo, useState } from "react";

import { counted, inWords } from "../../../common/display-words.ts";
import { useEntriesOfType } from "../../store/world-store.ts";
import { FormDialog } from "../../widgets/form-dialog.tsx";
import { SelectField } from "../../widgets/select-field.tsx";
import { TextAreaField } from "../../widgets/text-area-field.tsx";
import { TextField } from "../../widgets/text-field.tsx";
import { LiveError } from "./live-parts.tsx";
import { useLiveTableStore } from "./live-table-store.ts";
import { readLiveCode } from "./live-view.ts";
import { useProvingGroundSessionStore } from "./session-store.ts";
import { useProvingGroundSetupStore } from "./setup-store.ts";
import { parseInviteCode, sessionFromInvite } from "./table-invite.ts";

/**
 * The same typed text is read in two ways. A live code wins and needs a name, since the host's
 * table seats people by name; a readable invite is turned into a session of one's own, for which
 * the name is optional. With neither, the button stays off.
 */
export function JoinDialog({ onDismiss }: { onDismiss: () => void }) {
  const [code, setCode] = useState("");
  const [name, setName] = useState("");
  const [seat, setSeat] = useState<string | undefined>();
  // Fixed once for as long as the dialog is open. The copy below is built anew on each render, and
  // without this it would get another id each time, so a second press after a failed save would
  // store a second table.
  const [{ id, now }] = useState(() => ({ id: crypto.randomUUID(), now: new Date().toISOString() }));
  const rules = useEntriesOfType("rule");
  const liveCode = readLiveCode(code);
  // Kept between renders, because typing a name renders the dialog again while the code, which can
  // hold a whole table, stays the same.
  const reading = useMemo(() => parseInviteCode(code), [code]);
  const invite = reading.ok ? reading.invite : null;
  const worldRuleIds = new Set(rules.map(({ entry }) => entry.id));
  // The seat is text, so place "0" still counts as chosen and becomes 0; only a seat left open
  // gives null.
  const copy =
    invite &&
    sessionFromInvite(invite, { name, seatIndex: seat ? Number(seat) : null, worldRuleIds, id, now });
  // Each value is the place in the invite's full list, not among the free seats. With a human at 0
  // and AI seats at 1 and 2, the options are "1" and "2".
  const freeSeats =
    invite?.seats.flatMap((free, place) =>
      free.controller === "ai" ? [{ value: String(place), label: `Take over ${free.name}` }] : [],
    ) ?? [];

  async function join() {
    if (liveCode) {
      // A refusal answers false and leaves the dialog open, with the reason shown by LiveError.
      if (await useLiveTableStore.getState().join(liveCode, name.trim())) onDismiss();
    } else if (copy) {
      const { save, show } = useProvingGroundSessionStore.getState();
      // Saved before it is shown: if saving throws, the steps after it are skipped and no unsaved
      // copy comes into play.
      await save(copy.session);
      show(copy.session);
      useProvingGroundSetupStore.getState().enterPlay();
    }
  }

  function dismiss() {
    // The error lives in the shared store, so it would otherwise turn up again wherever LiveError
    // is drawn next.
    useLiveTableStore.setState({ error: null });
    onDismiss();
  }

  // Shown as a hint while the box is empty, and as a warning only past nine characters, the length
  // of a live code. Someone who has got as far as "7KQ2-M" sees no complaint.
  const problem = !liveCode && !reading.ok ? reading.reason : undefined;
  return (
    <FormDialog
      title="Join a table"
      actLabel={copy ? "Take a copy" : "Join"}
      busyLabel="Joining…"
      failure="You did not join the table."
      canAct={liveCode ? name.trim() !== "" : copy !== null}
      onAct={join}
      onDismiss={dismiss}
      testId="proving-join"
    >
      <TextAreaField
        label="Invite code"
        rows={2}
        voice={false}
        autoFocus
        value={code}
        onChange={(text) => {
          setCode(text);
          // A place chosen in one invite may be another seat, or none, in the next.
          setSeat(undefined);
        }}
        placeholder="7KQ2-M9XD"
        hint={
          invite
            ? `“${invite.title}” from ${invite.host}, ${counted(invite.turnNumber, "turn")} played.`
            : liveCode
              ? "The code of a live table."
              : code.trim() === "" && problem
        }
        warning={code.trim().length > "7KQ2-M9XD".length ? problem : undefined}
      />
      <TextField
        label="Your name at the table"
        optional={copy !== null}
        value={name}
        onChange={setName}
        maxLength={60}
        wide
      />
      {freeSeats.length > 0 && (
        <SelectField
          label="Your seat"
          value={seat}
          onChange={setSeat}
          options={freeSeats}
          allowEmpty
          emptyLabel="A new seat"
          wide
        />
      )}
      {copy && copy.keptRules.length > 0 && (
        <p className="hvk-note">Rules that your world has too: {inWords(copy.keptRules)}</p>
      )}
      {copy && copy.missingRules.length > 0 && (
        <p className="hvk-note">
          Rules that your world lacks, so they will not be in force: {inWords(copy.missingRules)}
        </p>
      )}
      <LiveError />
    </FormDialog>
  );
}
