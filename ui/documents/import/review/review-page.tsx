/*
 * Shows what an import would do and lets the user change it before anything is written. The rows
 * come from useReview, and changes to rows or settings go to the import store, not into local
 * state. The page itself remembers only the search and how many rows to draw. Single rows and bulk
 * controls call the same store functions, with one index or with all that were found. The import
 * starts with apply, from the button at the foot.
 */
import { useState } from "react";

import { counted } from "../../../../common/display-words.ts";
import { MIGRATION_TOOL_LABELS } from "../../../../common/documents/migration.ts";
import type { SpoilerThreshold } from "../../../../common/settings.ts";
import { HIDDEN_ENTRY, isEntryHidden } from "../../../store/rules/visible-entries.ts";
import { useSpoilerThreshold } from "../../../store/use-visible-entries.ts";
import { Button } from "../../../widgets/button.tsx";
import { Chip } from "../../../widgets/chip.tsx";
import { entryTypeColor } from "../../../widgets/entry-types.ts";
import { Page } from "../../../widgets/page.tsx";
import { RouteHero } from "../../../widgets/route-hero.tsx";
import { SearchInput } from "../../../widgets/search-input.tsx";
import { Select, type Choice } from "../../../widgets/select.tsx";
import { SeverityNotice } from "../../../widgets/severity-notice.tsx";
import { TickBox } from "../../../widgets/tick.tsx";
import { FileList } from "../file-list.tsx";
import { changeRows, changeSettings, startOver, type Review } from "../import-store.ts";
import { namesPicture } from "../sources/export-files.ts";
import { leftOutFiles } from "./import-notices.ts";
import {
  actionOf,
  CONFLICT_LABELS,
  STATUS_LABELS,
  type ConflictChoice,
  type ReviewRow,
} from "./review-rows.ts";
import { useReview } from "./use-review.ts";

/**
 * Limits what is drawn, not what is imported: rows further down take part all the same.
 */
const AT_A_TIME = 100;
const CONFLICT_CHOICES = Object.entries(CONFLICT_LABELS).map(([value, label]) => ({ value, label }));
/**
 * A select has no null, so the empty string stands for "no type" and the handlers turn it back
 * into null.
 */
const NO_TYPE = { value: "", label: "Choose a type…" };

/**
 * The tools above the list work on the rows that the search finds, while the numbers at the foot
 * cover all rows. So a search never changes what the import button will do.
 */
export function ReviewPage({ review }: { review: Review }) {
  const { parse, settings, guesses, label } = review;
  const { rows, schemas, notices, apply } = useReview(review);
  const [search, setSearch] = useState("");
  // Grows by 100 with each "Show more" and is not set back by a new search.
  const [most, setMost] = useState(AT_A_TIME);
  const types = schemas.map(({ id, name }) => ({ value: id, label: name }));
  // An empty search, or one of spaces, is part of every text and so finds all rows.
  const wanted = search.trim().toLowerCase();
  // Looks in the name and the path of the note together. The line break between them keeps a match
  // from running from the end of one into the start of the other.
  const found = rows.filter(({ name, index }) =>
    `${name}\n${parse.items[index]!.sourcePath}`.toLowerCase().includes(wanted),
  );
  // Includes found rows that are not drawn yet. With 250 found and 100 shown, the tick box and the
  // type for all change 250.
  const foundIndexes = found.map(({ index }) => index);
  // Counts what will be written, both new and replaced entries. At zero the import button is
  // disabled.
  const landing = rows.filter((row) => actionOf(row, settings) !== "skip").length;
  // Goes by the action settled for each row, so the warning at the foot follows the rows' own
  // choices as well as the common setting.
  const overwrites = rows.filter((row) => actionOf(row, settings) === "overwrite").length;
  // Goes by status alone, so the common choice stays in view even if none of these rows is going
  // to be imported.
  const conflicts = rows.filter(({ status }) => status === "conflict").length;
  // Counted from the guesses and not from the rows' present types, so the select for the remaining
  // notes does not go away as soon as it is used.
  const unguessed = guesses.filter((type) => type === null).length;

  const foot = (
    <div className="import-foot">
      {conflicts > 0 && (
        <label className="hvk-actions">
          {`${conflicts} already in this world`}
          <Select
            value={settings.onConflict}
            onChange={(choice) => changeSettings({ onConflict: choice as ConflictChoice })}
            options={CONFLICT_CHOICES}
          />
        </label>
      )}
      <span className="hvk-note">
        {overwrites > 0 &&
          `Replaces the text and matching fields of ${counted(overwrites, "entry", "entries")}. The Bin keeps what they say now.`}
      </span>
      <Button look="quiet" onClick={startOver}>
        Cancel
      </Button>
      <Button
        look="primary"
        disabled={landing === 0}
        onClick={apply}
      >{`Import ${counted(landing, "entry", "entries")}`}</Button>
    </div>
  );
  return (
    <Page foot={foot} data-testid="import">
      <RouteHero
        title="Review the import"
        subtitle={`${counted(rows.length, "note")} from ${MIGRATION_TOOL_LABELS[parse.tool]}, in "${label}". Nothing is written yet.`}
      />
      <div className="import">
        {notices.warnings.length + notices.notes.length > 0 && (
          <div className="hvk-stack" data-testid="migration-notices">
            {notices.warnings.map((line) => (
              <SeverityNotice key={line} severity="warn">
                {line}
              </SeverityNotice>
            ))}
            {notices.notes.map((line) => (
              <p key={line} className="hvk-note">
                {line}
              </p>
            ))}
          </div>
        )}
        <FileList title="Files left out" files={leftOutFiles(parse)} />
        <div className="import-tools">
          <TickBox
            checked={found.length > 0 && found.every((row) => row.include)}
            onChange={(include) => changeRows(foundIndexes, { include })}
          >
            {wanted === "" ? "All" : `All ${found.length} found`}
          </TickBox>
          <SearchInput
            label="Find by name or folder"
            placeholder="Find by name or folder"
            value={search}
            onChange={setSearch}
          />
          {wanted !== "" && found.length > 0 && (
            <Select
              aria-label="Entry type for all found"
              value=""
              onChange={(typeId) => changeRows(foundIndexes, { typeId })}
              options={[{ value: "", label: "Make them all…", disabled: true }, ...types]}
            />
          )}
          {unguessed > 0 && (
            <label className="hvk-actions">
              {`Type for the ${counted(unguessed, "note")} that Tavro cannot place`}
              <Select
                value={settings.otherType ?? ""}
                onChange={(type) => changeSettings({ otherType: type || null })}
                options={[NO_TYPE, ...types]}
              />
            </label>
          )}
        </div>
        <ul className="import-rows" aria-label="Proposed entries">
          {found.slice(0, most).map((row) => (
            <Row key={row.index} row={row} review={review} types={types} />
          ))}
        </ul>
        {found.length === 0 && <p className="hvk-note">No note has that in its name or folder.</p>}
        {found.length > most && (
          <div className="hvk-actions">
            <Button onClick={() => setMost(most + AT_A_TIME)}>Show more</Button>
            <span className="hvk-note">{`${most} of ${found.length} shown. The others are imported too.`}</span>
          </div>
        )}
      </div>
    </Page>
  );
}

/**
 * Takes conflict rows only, because the type gives just those an existing entry for certain.
 */
function existingWords(
  { existing, file }: Extract<ReviewRow, { status: "conflict" }>,
  threshold: SpoilerThreshold,
): string {
  // The user's spoiler threshold holds here too: for a hidden entry neither its name nor its file
  // is shown, just the general words for one.
  if (isEntryHidden(existing, threshold)) return `"${HIDDEN_ENTRY}"`;
  return `"${existing.entry.name}"${file === undefined ? "" : ` (${file})`}`;
}

/**
 * One proposed entry. It keeps no state of its own: each control sends its change to the store
 * under the note's index, and the new row comes back through the props.
 */
function Row({
  row,
  review: { parse, settings },
  types,
}: {
  row: ReviewRow;
  review: Review;
  types: Choice[];
}) {
  const { index, name, typeId } = row;
  const threshold = useSpoilerThreshold();
  // The index is the note's place in the export. It has to be used here instead of the place in
  // the list, which changes with the search.
  const { sourcePath, fields, assetRefs } = parse.items[index]!;
  // References to other kinds of files are not counted. An index without an asset gives an empty
  // path for the test.
  const pictures = assetRefs.filter((asset) => namesPicture(parse.assets[asset]?.exportPath ?? "")).length;
  // Facts that do not apply are false and print as nothing; the others each bring their own dot in
  // front.
  const facts = [
    fields.size > 0 && counted(fields.size, "property", "properties"),
    pictures > 0 && counted(pictures, "picture"),
    row.status === "conflict" && `you already have ${existingWords(row, threshold)}`,
  ];
  // The row's own choice goes before the common one, and null means to follow it. With "overwrite"
  // set below and nothing on the row, the chip reads as overwriting and turns to the danger tone.
  const choice = row.conflict ?? settings.onConflict;
  // The select for conflicts shows the row's own choice, not the resulting one. Its empty option
  // names the common setting, so the user sees what following it means, and choosing it stores
  // null again.
  return (
    <li className="import-row" data-testid="migration-row" data-status={row.status} data-name={name}>
      <TickBox
        data-testid="migration-row-include"
        aria-label={`Include ${name}`}
        checked={row.include}
        onChange={(include) => changeRows([index], { include })}
      />
      <span
        className="hvk-dot"
        style={typeId === null ? undefined : { background: `var(${entryTypeColor(typeId).accent})` }}
      />
      <div className="import-row__words">
        <div>{name}</div>
        <div className="hvk-note" title={sourcePath}>
          <span>{sourcePath}</span>
          <span>{facts.map((fact) => (fact ? ` · ${fact}` : "")).join("")}</span>
        </div>
      </div>
      <Select
        data-testid="migration-row-type"
        aria-label={`Entry type for ${name}`}
        value={typeId ?? ""}
        onChange={(type) => changeRows([index], { typeId: type || null })}
        options={[NO_TYPE, ...types]}
      />
      {row.status === "conflict" && (
        <Select
          data-testid="migration-row-conflict"
          aria-label={`On conflict for ${name}`}
          value={row.conflict ?? ""}
          onChange={(own) => changeRows([index], { conflict: (own || null) as ConflictChoice | null })}
          options={[
            { value: "", label: `As set below (${CONFLICT_LABELS[settings.onConflict]})` },
            ...CONFLICT_CHOICES,
          ]}
        />
      )}
      <span className="import-row__tag">
        {row.status === "conflict" ? (
          <Chip tone={choice === "overwrite" ? "danger" : "neutral"}>
            {CONFLICT_LABELS[choice].toLowerCase()}
          </Chip>
        ) : (
          <Chip tone={row.status === "new" ? "ok" : row.status === "needs-type" ? "warn" : "neutral"}>
            {STATUS_LABELS[row.status]}
          </Chip>
        )}
      </span>
    </li>
  );
}
