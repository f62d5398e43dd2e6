/*
 * Shows the classes that a character holds and lets them be changed from the character's page. The
 * header, the notices, the class list and the stats are all drawn from one worked-out sheet, and
 * changes made directly here go through the class actions inside an attempt, whose problem is
 * shown at the foot. A single dialog is open at a time, asked for either by the panel's own state
 * or by the "class" and "level" parameters of the address. Closing therefore has to clear both
 * sources, or a dialog named in the address would come straight back.
 */
import { useEffect, useRef, useState } from "react";
import { useSearchParams } from "react-router";

import type { ClassesField } from "../../../common/schemas.ts";
import { HiddenBySpoilerFilter, HiddenEntry } from "../../editing/read-view/field-value.tsx";
import type { LoadedEntry } from "../../store/loaded-entry.ts";
import { choiceFeatureLabel } from "../../store/rules/classes/classes.ts";
import { fieldVisible } from "../../store/rules/spoilers.ts";
import { textsIn } from "../../store/rules/stored-values.ts";
import { schemaOf, useSchemasStore } from "../../store/schemas-store.ts";
import { useSettingsStore } from "../../store/settings-store.ts";
import { Button } from "../../widgets/button.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { Switch } from "../../widgets/tick.tsx";
import { useAttempt } from "../../widgets/use-attempt.ts";
import { useClassActions } from "./class-actions.ts";
import { ClassEntryChip } from "./class-chips.tsx";
import { ClassDialogs } from "./class-dialogs.tsx";
import { choicesOf } from "./class-sheet.ts";
import { HeldClass } from "./held-class.tsx";
import { SheetStats } from "./sheet-stats.tsx";
import { useClassContext, useShownSheet } from "./use-class-context.ts";

/** A character's classes on their page. Every change here is saved at once. */
export function ClassPanel({ entry: row }: { entry: LoadedEntry }) {
  // Found by its type and not by its name, which serves as the heading. A character schema without
  // such a field gets no panel.
  const field = useSchemasStore(({ schemas }) =>
    schemaOf(schemas, "character")?.fields.find((one) => one.type === "classes"),
  );
  // The panel shows classes and stats together, so one of the two keys being hidden is enough to
  // hide both.
  const isVisible = useSettingsStore(({ view }) =>
    ["classes", "class_stats"].every((key) => fieldVisible(row.entry, key, view.spoilerThreshold)),
  );
  if (!field) return null;
  // A component of its own, so the hooks that work out the sheet run only when the panel may be
  // shown, without an early return standing between hooks.
  if (isVisible) return <OpenClassPanel row={row} field={field} />;
  return (
    <section className="class-panel">
      <h2 className="hvk-heading">{field.name}</h2>
      <HiddenBySpoilerFilter />
    </section>
  );
}

/**
 * Names things by id and number; the sheet is handed to the dialogs beside it. A choice needs the
 * assignment as well as the feature, since two assignments can hold features with the same id.
 */
export type ClassDialog =
  | { kind: "add" }
  | { kind: "level" | "replace" | "remove"; assignmentId: string; level: number }
  | { kind: "choice"; assignmentId: string; featureId: string };

function OpenClassPanel({ row, field }: { row: LoadedEntry; field: ClassesField }) {
  const { entry } = row;
  const context = useClassContext();
  const { sheet, hiddenCount } = useShownSheet(entry, context);
  // A field that says nothing about it allows several classes; only an explicit false limits a
  // character to one.
  const allowsSeveral = field.allow_multiclass !== false;
  const actions = useClassActions(entry.id, context, allowsSeveral);
  const { problem, attempt } = useAttempt();
  const [ownDialog, setDialog] = useState<ClassDialog | null>(null);
  const [search, setSearch] = useSearchParams();
  // A campaign's "Level up…" names the class that is to rise.
  const rising = sheet.assignments.find(({ assignment }) => assignment.id === search.get("level"));
  // The "class" parameter goes first. With just a "level" that matches a shown assignment, "show"
  // stands in for it, so the panel scrolls into view; an id that matches none asks for nothing.
  const asked = search.get("class") ?? (rising ? "show" : null);
  const panel = useRef<HTMLElement>(null);
  // Runs when the request changes and not on each render, so the page does not jump back while the
  // user works on. With "nearest" the page stays still if the panel is already in view.
  useEffect(() => {
    if (asked !== null) panel.current?.scrollIntoView({ block: "nearest" });
  }, [asked]);

  // The dialog gets the level to be reached: at level 3 of a class with 20 levels that is 4. At 20
  // of 20 there is nothing to rise to, and the address opens no dialog.
  const rise =
    rising && rising.level < rising.levels.length
      ? ({ kind: "level", assignmentId: rising.assignment.id, level: rising.level + 1 } as const)
      : null;
  // The order settles who wins. "add" in the address comes before the panel's own dialog, and that
  // comes before the rise, so a button pressed here still opens its dialog while the address names
  // a level.
  const dialog = asked === "add" ? ({ kind: "add" } as const) : (ownDialog ?? rise);
  // Takes out the two parameters that can ask for a dialog and keeps the rest of the address.
  // Replacing the history entry means that going back does not open the closed dialog again.
  const close = () => {
    setDialog(null);
    if (asked !== null)
      setSearch(
        [...search].filter(([name]) => name !== "class" && name !== "level"),
        { replace: true },
      );
  };
  // Hands the work to attempt with the words for a failure; the controls that call it don't wait
  // for the outcome.
  const act = (work: () => Promise<void>) => void attempt(work, "Nothing was saved.");
  // Hidden classes count too. Where one class is allowed and the one held is hidden, the button
  // for adding another must stay away.
  const count = sheet.assignments.length + hiddenCount;
  const kept = textsIn(entry["class_entries"]);
  // A world without classes is not asked about them on every character's page.
  if (count === 0 && kept.length === 0 && context.classes.size === 0 && !dialog) return null;

  // A null answer marks an open choice. choicesOf covers the levels reached, so a choice from a
  // later level raises no notice yet.
  const waiting = choicesOf(sheet.assignments).filter(({ answer }) => answer === null);
  // The switch is offered when the field allows it or when the total is already shown, so a total
  // that is on can still be turned off after the field stops offering it.
  const showsTotal = entry["class_show_total"] === true;
  return (
    <section ref={panel} className="class-panel" aria-label={field.name} data-testid="class-panel">
      <div className="editors-line">
        {count > 0 && <h2 className="hvk-heading">{field.name}</h2>}
        {showsTotal && count > 0 && <span className="hvk-note">Total level {sheet.totalLevel}</span>}
        <span className={count > 0 ? "editors-line__end" : undefined}>
          {count > 0 && (field.offer_total_level === true || showsTotal) && (
            <Switch checked={showsTotal} onChange={(isShown) => act(() => actions.setShowTotal(isShown))}>
              Show the total
            </Switch>
          )}
          {(allowsSeveral || count === 0) && (
            <Button
              size="small"
              look="quiet"
              className={count === 0 ? "hvk-button--flush" : undefined}
              onClick={() => setDialog({ kind: "add" })}
            >
              + Add a class
            </Button>
          )}
        </span>
      </div>
      {waiting.map(({ assignmentId, feature, className, levelNumber }) => (
        <SeverityNotice
          key={`${assignmentId} ${feature.id}`}
          severity="info"
          actions={
            <Button
              size="small"
              onClick={() => setDialog({ kind: "choice", assignmentId, featureId: feature.id })}
            >
              Choose…
            </Button>
          }
        >
          {`${className}, level ${levelNumber}: ${choiceFeatureLabel(feature, context.enumLists)}`}
        </SeverityNotice>
      ))}
      {count > 0 && (
        <ul className="editors-lines">
          {sheet.assignments.map((held) => (
            <HeldClass
              key={held.assignment.id}
              held={held}
              stats={sheet.stats.map(({ def }) => def)}
              display={held.assignment.display ?? field.default_display ?? "unlocked"}
              onDisplay={(display) => act(() => actions.setDisplay(held.assignment.id, display))}
              onAsk={setDialog}
            />
          ))}
          {hiddenCount > 0 && (
            <li className="editors-line">
              <HiddenEntry />
            </li>
          )}
        </ul>
      )}
      {sheet.assignments.length > 0 && (
        // A value that leaves out what a hidden class adds is not the one to change.
        <SheetStats character={entry} sheet={sheet} actions={hiddenCount === 0 ? actions : null} />
      )}
      {kept.length > 0 && (
        <div className="editors-chips">
          <span className="hvk-note">Kept from a former class</span>
          {kept.map((link) => (
            <ClassEntryChip key={link} link={link} />
          ))}
        </div>
      )}
      {problem && (
        <SeverityNotice severity="danger" live>
          {problem}
        </SeverityNotice>
      )}
      {dialog && <ClassDialogs {...{ dialog, sheet, actions }} character={entry} onClose={close} />}
    </section>
  );
}
