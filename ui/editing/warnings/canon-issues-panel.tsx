/*
 * Shows what is wrong with one entry in a section that folds, with counts in its header, and draws
 * nothing when there is nothing to tell. The findings come from a hook as open and ignored ones;
 * both lists are first filtered for what this reader may see, and then unreadable dates are joined
 * into one row. The counts and the rows are made from these joined lists, so they agree with each
 * other. Pressing a button in a row changes the ignored list, and the focus then moves to the
 * button that shows it.
 */
import { useEffect, useRef, useState } from "react";

import { counted } from "../../../common/display-words.ts";
import { isForActiveCalendar, joinUnreadableDates } from "../../store/rules/calendar.ts";
import type { EntryWarning } from "../../store/rules/entry-warning.ts";
import { schemaOf, useSchemasStore } from "../../store/schemas-store.ts";
import { useSpoilerThreshold } from "../../store/use-visible-entries.ts";
import { useWorldStore, useEntry } from "../../store/world-store.ts";
import { Button } from "../../widgets/button.tsx";
import { Chip } from "../../widgets/chip.tsx";
import { hasEndlessWord } from "../../widgets/endless-words.ts";
import { humanizeLabel } from "../../widgets/labels.ts";
import { CollapsibleSection } from "../../widgets/section.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { useEntryIssues } from "./entry-issues.ts";
import { HeldBackNote } from "./held-back-note.tsx";
import { isFindingMasked } from "./masked-findings.ts";
import { fieldLabelOf, IgnoreButton, withEntryNames } from "./warning-parts.tsx";

export interface CanonIssuesPanelProps {
  entryId: string;
  entryType: string;
  /** Leaves out what was found in the passages and fields that the reader chose not to see. */
  isReading?: boolean | undefined;
  /** Leaves out which fields are missing, while the form says so at the fields themselves. */
  isBegun?: boolean | undefined;
}

/**
 * Rules that tell of something not filled in yet. They are left out only while `isBegun` is set.
 */
const MISSING = new Set(["event-date-required", "required-field"]);

/** What the rules and the reviews have found about an entry; nothing when all is well. */
export function CanonIssuesPanel({ entryId, entryType, isReading, isBegun }: CanonIssuesPanelProps) {
  const issues = useEntryIssues(entryId, entryType);
  const row = useEntry(entryId, entryType);
  const entries = useWorldStore((world) => world.entries);
  const threshold = useSpoilerThreshold();
  // Each of the two reasons to hide a finding needs its own flag. While the entry's row is not
  // there, nothing can be judged as masked, and the finding is shown.
  const isShown = (finding: EntryWarning) =>
    !(isBegun && MISSING.has(finding.rule)) &&
    (!isReading || !row || !isFindingMasked(finding, row, entries, threshold));
  // Filtering comes before joining, or the joined sentence would name a date that the reader is
  // not to see.
  const open = withDatesTogether(issues.open.filter(isShown));
  const ignored = withDatesTogether(issues.ignored.filter(isShown));
  // What the reviews found; the other findings are about the very passages that the page leaves out.
  const heldBack = issues.open.filter((finding) => finding.source && !isShown(finding)).length;
  // Only a real `true` counts; a text or a number in that field does not make it a placeholder.
  const isStub = row?.entry["stub"] === true;
  const schema = useSchemasStore(({ schemas }) => schemaOf(schemas, entryType));
  // Stands below all the hooks, which React needs in the same order at each drawing. Findings that
  // are held back are enough to keep the panel, so that the note about them can be seen.
  if (open.length + ignored.length + heldBack === 0 && !isStub) return null;

  // Counted by row: two dates that were joined are one. Whatever is not "info" is a problem, so
  // three rows with one "info" give one remark and two warnings.
  const notes = open.filter(({ warning }) => warning.severity === "info").length;
  const problems = open.length - notes;
  const fieldLabel = (path: string): string => fieldLabelOf(path, schema);
  return (
    <div className="canon-issues" data-testid="canon-issues">
      <CollapsibleSection
        title="Canon issues"
        description="Background checks against this entry"
        aside={
          <span className="canon-issues__counts">
            {isStub && <Chip tone="warn">needs fleshing out</Chip>}
            {problems > 0 && (
              <Chip tone="warn" title={counted(problems, "warning")}>
                {problems}
              </Chip>
            )}
            {notes > 0 && (
              <Chip tone="info" title={counted(notes, "remark")}>
                {notes}
              </Chip>
            )}
          </span>
        }
      >
        {isStub && (
          <SeverityNotice severity="warn" variant="plain">
            This is a placeholder entry; add participants / places / factions / items or write into the body
            and save. The flag clears automatically.
          </SeverityNotice>
        )}
        <Warnings
          open={open}
          ignored={ignored}
          fieldLabel={fieldLabel}
          typeLabel={schema?.name ?? humanizeLabel(entryType)}
        />
        <HeldBackNote count={heldBack} />
      </CollapsibleSection>
    </div>
  );
}

interface WarningsProps {
  open: readonly ShownWarning[];
  ignored: readonly ShownWarning[];
  fieldLabel: (path: string) => string;
  typeLabel: string;
}

/**
 * Draws the open rows, then a button with the number of ignored ones, and those rows too once it
 * is pressed. The same function draws both kinds, so they differ only in what their button does.
 */
function Warnings({ open, ignored, fieldLabel, typeLabel }: WarningsProps) {
  const [showsIgnored, setShowsIgnored] = useState(false);
  const ignoredButton = useRef<HTMLButtonElement>(null);
  // A ref and not state, since setting it need not draw anything. It carries the press over to the
  // drawing in which the number of ignored warnings has changed.
  const hasPressed = useRef(false);
  // The pressed button has gone with its warning; the keyboard goes on from here.
  useEffect(() => {
    // When the last ignored warning is brought back, this button is gone as well, and nothing is
    // focused.
    if (hasPressed.current) ignoredButton.current?.focus();
    // Cleared each time, so that a later change which nobody pressed for here does not take the
    // focus away.
    hasPressed.current = false;
  }, [ignored.length]);

  // Begins anew at each drawing and runs on from the open rows into the ignored ones, so no key
  // comes twice among them.
  const timesShown = new Map<string, number>();
  const row = ({ warning, fields, message }: ShownWarning, isIgnored: boolean) => {
    const { rule, severity } = warning;
    // Nothing else tells two warnings with the same words apart.
    const words = `${rule} ${fields.join()} ${message}`;
    // The first row with these words gets a key that ends in 1, the next one 2. Without the number
    // React would see the same key twice.
    const times = (timesShown.get(words) ?? 0) + 1;
    timesShown.set(words, times);
    const label = humanizeLabel(rule);
    // Several fields can have the same label, which is then named once. A label that only repeats
    // the chip is left out.
    const fieldLabels = [...new Set(fields.map(fieldLabel))].filter((field) => field !== label);
    return (
      <SeverityNotice
        key={`${words} ${times}`}
        severity={severity === "info" ? "info" : "warn"}
        variant="plain"
      >
        <Chip>{label}</Chip>{" "}
        {fieldLabels.length > 0 && <span className="hvk-note">{fieldLabels.join(", ")}</span>}
        <p data-endless-word={hasEndlessWord(message) || undefined}>{withEntryNames(message)}</p>
        <IgnoreButton
          warning={warning}
          isIgnored={isIgnored}
          places={{ typeLabel, fieldLabel: fieldLabel(warning.field) }}
          onPress={() => {
            // Only notes the press; the focus moves later, when the number of ignored warnings has
            // changed.
            hasPressed.current = true;
          }}
        />
      </SeverityNotice>
    );
  };
  return (
    <>
      {open.map((shown) => row(shown, false))}
      {ignored.length > 0 && (
        <Button
          ref={ignoredButton}
          look="quiet"
          size="small"
          className="canon-issues__ignored"
          icon={showsIgnored ? "chevron-down" : "chevron-right"}
          aria-expanded={showsIgnored}
          onClick={() => setShowsIgnored(!showsIgnored)}
        >
          {ignored.length} ignored
        </Button>
      )}
      {showsIgnored && ignored.map((shown) => row(shown, true))}
    </>
  );
}

/**
 * One row as it is drawn. It can stand for several findings: `fields` and `message` then speak for
 * them all, while `warning` is the first.
 */
interface ShownWarning {
  warning: EntryWarning;
  fields: readonly string[];
  message: string;
}

/** The wrong calendar makes every date unreadable at once; the way out of it need stand there only once. */
function withDatesTogether(warnings: readonly EntryWarning[]): ShownWarning[] {
  // Unreadable dates whose message is not about the active calendar stay out and keep rows of
  // their own.
  const dates = warnings.filter(
    ({ rule, message }) => rule === "date-format" && isForActiveCalendar(message),
  );
  return warnings.flatMap((warning): ShownWarning[] => {
    const told = dates.includes(warning) ? dates : [warning];
    // The first date speaks for the group at its own place, and the others give no row. From a
    // warning, a date, another warning and a second date come three rows, the second of them with
    // both dates.
    if (told[0] !== warning) return [];
    // A finding without a field adds nothing here, so no empty label is drawn for it.
    const fields = told.flatMap(({ field }) => field || []);
    // Compares the lists themselves, not their length, so a single date also goes through the
    // joining.
    const message = told === dates ? joinUnreadableDates(dates.map((one) => one.message)) : warning.message;
    return [{ warning, fields, message }];
  });
}
