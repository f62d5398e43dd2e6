/*
 * Lets a person link entries by searching and picking from a list, much like a combobox. The typed
 * text and the marked place are the only state; the links themselves live in `value`, which the
 * parent owns. Each render derives the choices from field, value, entries and text, so a link that
 * has just been added drops out of the list once the parent hands the new value back. Clicks and
 * the Enter key both end in `choose`, while removing goes by position through `withoutLink`.
 */
import { useId, useMemo, useState, type KeyboardEvent } from "react";

import { linkedTypes, type LinkField, type LinkListField } from "../../../common/schemas.ts";
import { useShownEntries } from "../../store/use-visible-entries.ts";
import { useLinkTargets } from "../../widgets/link-targets.ts";
import { TextInput } from "../../widgets/text-input.tsx";
import { linkedId } from "../../store/rules/stored-shapes.ts";
import { linkChoices, linksOf, targetTypeOf, withLink, withoutLink } from "./link-choices.ts";

export interface LinkCellEditorProps {
  field: LinkField | LinkListField;
  label: string;
  value: unknown;
  /** Gets nothing for an emptied field. */
  onChange: (value: unknown) => void;
}

/** Chooses the entries that a cell links to, without leaving the table. */
export function LinkCellEditor({ field, label, value, onChange }: LinkCellEditorProps) {
  const entries = useShownEntries();
  const listId = useId();
  const [text, setText] = useState("");
  const [marked, setMarked] = useState(0);
  const choices = useMemo(() => linkChoices(field, value, entries, text), [field, value, entries, text]);
  // The list can shrink under the mark, for instance when a link is added elsewhere, so the mark
  // is held to the last choice. With no choices this is -1, and `choices[-1]` is undefined, which
  // makes Enter do nothing.
  const current = Math.min(marked, choices.length - 1);

  const search = (typed: string) => {
    setText(typed);
    setMarked(0);
  };
  // For a list the link is added, for a single link it replaces the old one. Clearing the search
  // also puts the mark back on the first choice.
  const choose = (id: string) => {
    onChange(withLink(field, value, id));
    search("");
  };
  const onKeyDown = (event: KeyboardEvent) => {
    // An Enter that finishes a composition in an input method must not link an entry. Combinations
    // with Ctrl or the Command key are left alone too.
    if (event.nativeEvent.isComposing || event.ctrlKey || event.metaKey) return;
    const choice = choices[current];
    if (event.key === "Enter") {
      event.preventDefault();
      if (choice) choose(choice.entry.id);
    } else if (event.key === "ArrowDown" || event.key === "ArrowUp") {
      event.preventDefault();
      // The mark stops at both ends and does not wrap: with 3 choices, down from 2 stays at 2.
      // With none, `current` is -1 and the outer `Math.max` still stores 0.
      const next = current + (event.key === "ArrowDown" ? 1 : -1);
      setMarked(Math.max(0, Math.min(choices.length - 1, next)));
    }
  };

  return (
    <div className="data-table-links">
      <span className="hvk-field__label">{label}</span>
      <Links
        ids={linksOf(value).map(linkedId)}
        types={linkedTypes(field)}
        onRemove={(position) => onChange(withoutLink(field, value, position))}
      />
      <TextInput
        role="combobox"
        aria-label={`Link from ${label}`}
        aria-controls={listId}
        aria-activedescendant={choices.length > 0 ? `${listId}-${current}` : undefined}
        autoComplete="off"
        placeholder={`Link a ${targetTypeOf(field) ?? "entry"}…`}
        value={text}
        onChange={search}
        onKeyDown={onKeyDown}
        data-testid="link-cell-search"
      />
      <div id={listId} role="listbox" aria-label="Entries" className="data-table-links__choices">
        {choices.map((row, index) => (
          <div
            key={`${row.type}/${row.entry.id}`}
            id={`${listId}-${index}`}
            ref={index === current ? keepInView : undefined}
            role="option"
            aria-selected={index === current}
            data-highlighted={index === current || undefined}
            data-entry-type={row.type}
            className="hvk-menu__item"
            // The caret stays in the search.
            onMouseDown={(event) => event.preventDefault()}
            onClick={() => choose(row.entry.id)}
          >
            <span className="data-table-links__mark" aria-hidden>
              ◈
            </span>
            <span className="hvk-clip">{row.entry.name || row.entry.id}</span>
          </div>
        ))}
        {choices.length === 0 && <p className="hvk-menu__head">No matches. Type to create a link.</p>}
      </div>
    </div>
  );
}

/**
 * Being one constant function, it is called by React when a row becomes the current one, not on
 * every render. It gets null when the row loses the mark, and `scrollIntoView` may be absent where
 * there is no real layout.
 */
const keepInView = (element: HTMLElement | null) => element?.scrollIntoView?.({ block: "nearest" });

interface LinksProps {
  ids: readonly string[];
  types: readonly string[] | undefined;
  /**
   * Takes the place in the list and not the id, so that of two links to the same entry just the
   * chosen one goes.
   */
  onRemove: (position: number) => void;
}

function Links({ ids, types, onRemove }: LinksProps) {
  const targets = useLinkTargets();
  if (ids.length === 0) return null;
  return (
    <div className="data-table-chips">
      {ids.map((id, position) => {
        // A link whose entry is not found still gets its button, named by the bare id, so it can
        // be removed.
        const entry = targets.get(id, types);
        const name = entry?.name || id;
        return (
          <button
            key={`${position} ${id}`}
            type="button"
            className="hvk-tag"
            data-entry-type={entry?.type}
            aria-label={`Remove ${name}`}
            onClick={() => onRemove(position)}
          >
            <span className="hvk-clip">{name}</span>
            <span aria-hidden>✕</span>
          </button>
        );
      })}
    </div>
  );
}
