/*
 * Shows a small set of a document's fields next to its text. Values are read from the desk's
 * `document`, and changes go back through `controller.patch`, so the next render shows the new
 * draft. Format is the exception: it goes through `changeDocumentFormat`, because the text has to
 * change along with the field. Page size, summary and chapter order appear only under conditions:
 * a screenplay, a summary the spoiler level shows in full, and a book to be part of.
 */
import { useMemo } from "react";

import { textOrEmpty } from "../../../common/unknown-values.ts";
import { StoredText } from "../../editing/form/fields/kept-value.tsx";
import { OfferedEntries } from "../../editing/form/fields/link-fields.tsx";
import { NumberField } from "../../editing/form/fields/number-field.tsx";
import { detailsRoute } from "../../store/entry-route.ts";
import { asText } from "../../store/rules/stored-values.ts";
import { fieldVisible } from "../../store/rules/spoilers.ts";
import { wikiLink, wikiLinkTarget } from "../../store/rules/wiki-links.ts";
import { useSpoilerThreshold } from "../../store/use-visible-entries.ts";
import { humanizeLabel } from "../../widgets/labels.ts";
import { LinkButton } from "../../widgets/link-button.tsx";
import { LinkPicker } from "../../widgets/link-picker.tsx";
import { SelectField } from "../../widgets/select-field.tsx";
import { TextAreaField } from "../../widgets/text-area-field.tsx";
import { PAGE_SIZE_CHOICES, pageSizeOf } from "../page-sizes.ts";
import { hidesPassages } from "../shown-body.ts";
import { changeDocumentFormat } from "./change-format.ts";
import type { DeskState } from "./use-desk.ts";

const labelled = (value: string) => ({ value, label: humanizeLabel(value) });
/**
 * These values are what gets stored. The change handler below tests for "screenplay" by name and
 * takes whatever else arrives as "prose".
 */
const FORMATS = ["prose", "screenplay"].map(labelled);
const STATUSES = ["draft", "revising", "final"].map(labelled);
/**
 * Shared by the offer of entries and the picker, so that both keep to documents as possible books.
 */
const BOOKS = { source_mode: "types" as const, target_types: ["document"] };

/** What the desk needs of a document's fields. The others are on the entry's own page. */
export function DocumentFields({
  desk: { controller, document, isScript, isReadOnly },
}: {
  desk: DeskState;
}) {
  // This entry is the draft, not the saved row, so an unsaved choice already shows here.
  const { entry } = document;
  const threshold = useSpoilerThreshold();
  // Keeps a document from being chosen as its own book. The array stays the same one until the
  // controller changes.
  const itself = useMemo(() => [controller.id], [controller]);
  // The field is stored as a wiki link, while the picker works with the bare id. Null means there
  // is no book, and then the chapter order is not offered.
  const bookId = wikiLinkTarget(entry["part_of"]);
  const setBook = (id: string) => controller.patch("part_of", wikiLink(id));
  // Used only to decide whether the summary may be shown. The field itself gets the stored value,
  // which need not be text.
  const summary = asText(entry["summary"] ?? "");
  // Two checks are needed: the field as a whole may be hidden, or only a passage within it. One
  // hidden passage withholds the whole summary, since the text area would show it with the rest.
  const showsSummary =
    fieldVisible(entry, "summary", threshold) && !hidesPassages({ body: summary }, threshold);
  // While read-only, `inert` takes clicks and focus from everything inside, the link to all
  // details included.
  return (
    <div className="hvk-stack hvk-stack--fields" inert={isReadOnly}>
      <SelectField
        label="Status"
        value={textOrEmpty(entry["status"])}
        options={STATUSES}
        onChange={(status) => controller.patch("status", status)}
      />
      <SelectField
        label="Format"
        value={isScript ? "screenplay" : "prose"}
        options={FORMATS}
        allowEmpty={false}
        onChange={(format) =>
          void changeDocumentFormat(controller, format === "screenplay" ? format : "prose")
        }
      />
      {isScript && (
        <SelectField
          label="Page size"
          value={pageSizeOf(entry["page_size"])}
          options={PAGE_SIZE_CHOICES}
          allowEmpty={false}
          onChange={(size) => controller.patch("page_size", size)}
        />
      )}
      {showsSummary && (
        <StoredText
          label="Summary"
          value={entry["summary"]}
          onClear={() => controller.patch("summary", undefined)}
        >
          {(text) => (
            <TextAreaField
              label="Summary"
              optional
              wide={false}
              value={text}
              onChange={(typed) => controller.patch("summary", typed || undefined)}
            />
          )}
        </StoredText>
      )}
      <OfferedEntries field={BOOKS} allEntryTypes={BOOKS.target_types} onLink={setBook}>
        {(choose) => (
          <LinkPicker
            label="Part of"
            optional
            placeholder="Find its book"
            value={bookId}
            types={BOOKS.target_types}
            excludedIds={itself}
            onChange={(book) => (book ? choose(book.id) : controller.patch("part_of", undefined))}
          />
        )}
      </OfferedEntries>
      {bookId !== null && (
        <NumberField
          label="Chapter order"
          optional
          field={{}}
          value={asText(entry["chapter_order"] ?? "")}
          onChange={(place) => controller.patch("chapter_order", place)}
        />
      )}
      <LinkButton
        size="small"
        icon="sliders-horizontal"
        href={`#${detailsRoute(controller.id)}`}
        title="Tags, spoiler level, pictures, file name, and the way to the Bin"
      >
        All details
      </LinkButton>
    </div>
  );
}
