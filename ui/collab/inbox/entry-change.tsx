/*
 * Shows one proposed entry and takes the owner's decision on it. `EntryChange` works out what can
 * still be accepted and offers Keep mine and Accept; an undecided conflict goes to
 * `ConflictChooser` instead. Decisions are made through `acceptEntry`, `keepMine` and
 * `confirmResolution`, and `EntryResult` puts the result found on the entry into words. Local
 * state holds only passing things: ticked fields, a parked entry taken up again, a choice not yet
 * confirmed, a button at work.
 */
import { useMemo, useState } from "react";

import { isInPlace } from "../../../common/collab/change-review.ts";
import { referencedBinaryIds } from "../../../common/collab/proposal-files.ts";
import { inWords } from "../../../common/display-words.ts";
import { Button } from "../../widgets/button.tsx";
import { Chip } from "../../widgets/chip.tsx";
import { EntryTypeIcon } from "../../widgets/entry-type-icon.tsx";
import { RadioList } from "../../widgets/radio-list.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { Switch } from "../../widgets/tick.tsx";
import { asSentence } from "../as-sentence.ts";
import { ChangeFieldTable, FieldSideSummary } from "./change-field-table.tsx";
import {
  cameUnchanged,
  HELD_ADVICE,
  conflictChoices,
  linkedGroupOf,
  type Resolution,
  takeTheirsObstacle,
} from "./entry-decisions.ts";
import { acceptEntry, confirmResolution, keepMine } from "./inbox-actions.ts";
import type { EntryRow, SetRow } from "./inbox-rows.ts";
import { useInboxStore } from "./inbox-store.ts";
import { asHeading } from "./long-text.ts";
import type { ChangeReader, ShownChange } from "./shown-changes.ts";
import { uncoversWords } from "./uncovered-words.ts";

/**
 * Serves twice: as a notice on the entry, and as the reason why "theirs" cannot be chosen in a
 * conflict.
 */
const HIDDEN_PART = "Your spoiler filter hides some of this change. Show everything before you take it.";

/**
 * Only a warning. Accept stays open, since the owner may have changed their mind.
 */
const DECLINED_WORDS =
  "Some of this you have turned down before, in an earlier change to this entry. If you take this one, it comes in after all.";

/**
 * Accept is off while this is shown, which leaves Keep mine as the way to answer.
 */
const NAME_TAKEN =
  "Your world has an entry of this name already, so Tavro cannot create this one. If you want what it adds, write it into your entry, or ask its author to propose it as a change to yours. Press Keep mine to decline this one.";

/** Without them Tavro could not tell where to create the entry, so they are taken with whatever else is. */
const PLACE_OF_NEW_ENTRY = ["id", "entry_type"];

export interface EntryChangeProps {
  row: SetRow;
  entry: EntryRow;
  shown: ShownChange;
  labelOf: ChangeReader["labelOf"];
  /** Nothing can be decided at the moment. */
  isLocked: boolean;
  /** Its Accept is the main button of the screen. */
  isNext: boolean;
}

export function EntryChange(props: EntryChangeProps) {
  const { row, entry, shown, labelOf, isLocked, isNext } = props;
  const { change, decision, isRuled, offerable, isParked } = entry;
  // The store names one busy entry by its key. That alone does not tell which button was pressed,
  // so `isKeeping` does, and Accept shows as busy only when it is not set.
  const isBusy = useInboxStore(({ busyKey }) => busyKey === entry.key);
  const [isKeeping, setKeeping] = useState(false);
  /** Null unless the owner decides field by field. */
  const [chosen, setChosen] = useState<readonly string[] | null>(null);
  // A parked entry starts folded, with a summary of both sides. "Decide now" unfolds it, and
  // closing the conflict chooser folds it again if it is still parked.
  const [isTakenUp, setTakenUp] = useState(false);

  // The first of a linked group is the cause, the rest follow from it. For a group of A, B and C,
  // A names B and C as decided with it and has the buttons, while B and C only point to A. Without
  // a group, the entry is its own cause and has no followers.
  const [cause = change, ...followers] = linkedGroupOf(change.objectUid, row.set.objects) ?? [];
  const isConflict = change.disposition === "conflicted" && !isRuled;
  const isSetAside = isParked && !isTakenUp;
  // Once ruled, an entry that was created may well share its name with one in the world, so the
  // obstacle counts only before that.
  const isTooLate = shown.isNameTaken && !isRuled;
  // Something must be left to take, all of it must be visible to the owner, and the name must be
  // free.
  const canAccept = offerable.length > 0 && !shown.hidesSomething && !isTooLate;
  // Ticks are cut to what is still offerable: with "a" and "b" chosen but only "b" on offer, "b"
  // remains. Undefined means that the owner does not decide field by field, which is not the same
  // as an empty list, where nothing is ticked.
  const ticked = canAccept ? chosen?.filter((field) => offerable.includes(field)) : undefined;
  // The fields the owner may tick. For a new entry, `id` and `entry_type` are left out, and Accept
  // stays off while these two are all that is ticked.
  const choosable =
    change.changeKind === "new"
      ? offerable.filter((field) => !PLACE_OF_NEW_ENTRY.includes(field))
      : offerable;
  // The entry itself is asked before its fields. If it is the one held, its own reason may be put
  // before the advice; for a held field only the advice is given here.
  const held = isRuled
    ? undefined
    : [change, ...change.fields].find(({ disposition }) => disposition === "blocked");

  return (
    <section className="hvk-change" aria-label={shown.label} data-testid="change-entry">
      <header>
        <EntryTypeIcon type={shown.type} label={shown.typeName} />
        <h2 className="hvk-change__name">{asHeading(shown.label)}</h2>
        <ChangeKindBadge entry={entry} isHeld={isTooLate} />
        {isParked && <Chip>Parked</Chip>}
        <div className="hvk-actions">
          {isSetAside && <Button onClick={() => setTakenUp(true)}>Decide now</Button>}
          {!isConflict && cause === change && (
            <>
              {canAccept && (offerable.length > 1 || ticked) && (
                <Switch
                  checked={ticked !== undefined}
                  onChange={(isOn) => setChosen(isOn ? offerable : null)}
                >
                  Field by field
                </Switch>
              )}
              <Button
                look="quiet"
                busy={isKeeping}
                disabled={isRuled || isLocked}
                onClick={() => {
                  setKeeping(true);
                  // The spinner ends whether the call succeeds or fails.
                  void keepMine(row.set, change).finally(() => setKeeping(false));
                }}
              >
                Keep mine
              </Button>
              <Button
                look={isNext ? "primary" : "plain"}
                busy={isBusy && !isKeeping}
                disabled={
                  !canAccept || ticked?.some((field) => choosable.includes(field)) === false || isLocked
                }
                onClick={() => void acceptEntry(row.set, change, { ticked })}
              >
                Accept
              </Button>
            </>
          )}
        </div>
      </header>
      {isTooLate && <SeverityNotice severity="info">{NAME_TAKEN}</SeverityNotice>}
      {change.changeKind === "new" && !isRuled && !isTooLate && (
        <NewEntryNote typeName={shown.typeName} bringsFiles={referencedBinaryIds(change.fields).size > 0} />
      )}
      {!decision && isInPlace(change) ? (
        <p className="hvk-note">
          {cameUnchanged(change)
            ? `${row.authorName} proposed this entry just as it is in their own copy, and yours is different. Tavro cannot tell who changed what, so there is nothing to accept. Press Keep mine to answer them, and write into your entry what you like of theirs.`
            : "Your entry says all of this already, so there is nothing to decide."}
        </p>
      ) : (
        entry.ruledElsewhere && <p className="hvk-note">{earlierRulingText(entry)}</p>
      )}
      {followers.length > 0 && (
        <p className="hvk-note">
          {cause === change
            ? `Decided together with ${inWords(followers.map(labelOf))}, which this change affects.`
            : `Follows from the change to ${labelOf(cause)}, and is decided with it.`}
        </p>
      )}
      {isSetAside ? (
        <div className="wr-sides">
          <FieldSideSummary side="local" fields={shown.fields} />
          <FieldSideSummary side="host" fields={shown.fields} />
        </div>
      ) : (
        <ChangeFieldTable
          entry={entry}
          fields={shown.fields}
          choice={ticked ? { ticked, choosable, onChange: setChosen } : null}
        />
      )}
      {row.withDeclinedWords.includes(entry) && (
        <SeverityNotice severity="warn" data-testid="change-declined-words">
          {DECLINED_WORDS}
        </SeverityNotice>
      )}
      {shown.hidesSomething && !isRuled && <SeverityNotice severity="info">{HIDDEN_PART}</SeverityNotice>}
      {held && (
        <SeverityNotice severity="info" data-testid="change-held-advice">
          {held === change && shown.fields.length > 0 && held.reason && `${asSentence(held.reason)} `}
          {HELD_ADVICE[held.heldBecause ?? "other"]}
        </SeverityNotice>
      )}
      {isConflict && !isSetAside && <ConflictChooser {...props} onClose={() => setTakenUp(false)} />}
      <EntryResult entry={entry} shown={shown} />
    </section>
  );
}

/**
 * The order of the cases matters. A refusal is told first, since a refused entry may be ruled as
 * well; after that, being ruled can be read as accepted. What remains was accepted elsewhere but
 * is not settled here. If it was "taken" and two fields are still offerable, the world lacks them;
 * with none offerable, it says something different.
 */
function earlierRulingText({ ruledElsewhere, isRuled, offerable }: EntryRow): string {
  if (ruledElsewhere === "refused") return "This was turned down before.";
  if (isRuled) return "This was accepted before, and your world has it.";
  if (ruledElsewhere === "partly-taken") return "Part of this was accepted before. The rest was still open.";
  return offerable.length > 0
    ? "This was accepted before, but it is not in this copy of the world. If that was on another computer, a sync brings it in. Otherwise, accept it again."
    : "This was accepted before, but this copy of the world says something else.";
}

function ChangeKindBadge({ entry: { change, isRuled }, isHeld }: { entry: EntryRow; isHeld: boolean }) {
  const { disposition, changeKind } = change;
  // A picture that was taken has another address now, which compares as a conflict ever after.
  const [words, tone] =
    disposition === "conflicted" && !isRuled
      ? (["Conflict", "warn"] as const)
      : disposition === "blocked" || isHeld
        ? (["Held", "info"] as const)
        : changeKind === "new"
          ? (["New", "ok"] as const)
          : (["Edited", "neutral"] as const);
  return (
    <Chip tone={tone} data-testid="change-kind-badge">
      {words}
    </Chip>
  );
}

function NewEntryNote({ typeName, bringsFiles }: { typeName: string; bringsFiles: boolean }) {
  const files = bringsFiles
    ? "The pictures and files that came with it are added to your world too."
    : "Pictures or files it mentions must already be in your world.";
  return (
    <p className="hvk-note" data-testid="change-new-entry-note">
      {`A new ${typeName.toLowerCase()}. Your world does not have it yet. Accepting creates it, and Tavro gives it its own identity. ${files}`}
    </p>
  );
}

/**
 * Typed as a full record, so a further `Resolution` will not compile until it has words for the
 * button.
 */
const CONFIRM_WORDS: Record<Resolution, string> = {
  mine: "Keep your version",
  theirs: "Take their version",
  park: "Park this entry",
};

const UNCOVERS =
  "Your version hides something from readers that theirs does not hide. Take theirs, and readers can see it.";

function ConflictChooser({
  row,
  entry,
  shown,
  isLocked,
  onClose,
}: EntryChangeProps & { onClose: () => void }) {
  // Null until the owner picks one. No choice is made beforehand, and the button asks for one
  // until then.
  const [resolution, setResolution] = useState<Resolution | null>(null);
  const [isApplying, setApplying] = useState(false);
  // Looked at only when "theirs" is picked, as the other choices do not take the proposed text. It
  // warns and does not bar the choice.
  const uncovers = useMemo(
    () => resolution === "theirs" && uncoversWords(entry.change),
    [resolution, entry.change],
  );
  // An obstacle in the change itself is named before the spoiler filter. Null means that "theirs"
  // may be chosen.
  const obstacle = takeTheirsObstacle(entry.change) ?? (shown.hidesSomething ? HIDDEN_PART : null);

  async function confirm(): Promise<void> {
    // Without a choice there is nothing to apply, and a second press while the first is being
    // applied is dropped.
    if (resolution === null || isApplying) return;
    setApplying(true);
    try {
      await confirmResolution(row.set, entry.change, { resolution, label: shown.label });
    } finally {
      // Runs after a failure too, so the chooser does not stay busy. The choice is cleared, and
      // another attempt needs a new one.
      setApplying(false);
      setResolution(null);
      onClose();
    }
  }

  const options = conflictChoices(row.authorName).map(({ value, title, detail }) => {
    // Only "theirs" can be barred. The reason then takes the place of its usual detail, so the
    // owner reads why it is disabled.
    const whyNot = value === "theirs" ? obstacle : null;
    return { value, label: <b>{title}</b>, note: whyNot ?? detail, disabled: whyNot !== null };
  });
  return (
    <>
      <div className="hvk-resolve">
        <RadioList
          label="Resolve the conflict"
          value={resolution}
          onChange={setResolution}
          options={options}
        />
      </div>
      {uncovers && (
        <SeverityNotice severity="warn" live>
          {UNCOVERS}
        </SeverityNotice>
      )}
      <div className="hvk-actions">
        <Button busy={isApplying} disabled={resolution === null || isLocked} onClick={() => void confirm()}>
          {resolution === null ? "Choose one above" : CONFIRM_WORDS[resolution]}
        </Button>
      </div>
    </>
  );
}

function EntryResult({ entry: { result, change }, shown }: { entry: EntryRow; shown: ShownChange }) {
  // Nothing has been tried on this entry yet.
  if (!result) return null;
  // A result names fields as the data does. A field that is not among the shown ones keeps that
  // raw name.
  const labelOf = (name: string) => shown.fields.find((field) => field.change.field === name)?.label ?? name;
  // Any status but "applied" brings its own message. For an applied edit the written fields are
  // listed, and the Bin is mentioned only if the owner's version went there.
  const words =
    result.status !== "applied"
      ? asSentence(result.message)
      : change.changeKind === "new"
        ? "Created in your world."
        : `Written into your world: ${inWords(result.appliedFields.map(labelOf))}.${result.isMineInBin ? " Your own version is in the Bin." : ""}`;
  // Lists each status, with no fallback: a further one has to be given a severity here. Keeping
  // one's own version is a normal outcome and only informs.
  const severity = (
    {
      applied: "ok",
      kept: "info",
      stale: "warn",
      "not-owner": "warn",
      unresolved: "danger",
      failed: "danger",
    } as const
  )[result.status];
  return (
    <SeverityNotice severity={severity} variant="plain" live data-testid="change-result">
      {words}
      {result.status === "stale" && " Press Check again to compare it anew."}
    </SeverityNotice>
  );
}
