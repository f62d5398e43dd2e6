/** The entries and pick-list values that a feature of a class names. */
import { useEffect, useRef, useState } from "react";

import type { EnumList } from "../../../common/one-file.ts";
import { LinkToEntry } from "../../editing/read-view/field-value.tsx";
import { findEntryById } from "../../store/entry-index.ts";
import { entryIdOf, enumValueRefText, type EnumValueRef } from "../../store/rules/classes/class-data.ts";
import { wikiLink } from "../../store/rules/wiki-links.ts";
import { schemaOf, useSchemasStore } from "../../store/schemas-store.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { Button } from "../../widgets/button.tsx";
import { Chip } from "../../widgets/chip.tsx";
import { humanizeLabel } from "../../widgets/labels.ts";
import { LinkPicker } from "../../widgets/link-picker.tsx";
import { SelectField } from "../../widgets/select-field.tsx";
import { Select } from "../../widgets/select.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { Tag } from "../../widgets/tag.tsx";
import { useClassContext, useIsEntryShown } from "./use-class-context.ts";

/**
 * Resolves the link to an id and looks the entry up on each store change. The note beside the link
 * tells the entry's type: the schema's name where there is one, otherwise a readable form of the
 * raw type, and "missing" when no entry has the id.
 */
export function ClassEntryChip({ link, onRemove }: { link: string; onRemove?: (() => void) | undefined }) {
  const id = entryIdOf(link);
  const row = useWorldStore((world) => findEntryById(world.entries, id));
  const typeName = useSchemasStore(({ schemas }) => row && schemaOf(schemas, row.type)?.name);
  const isShown = useIsEntryShown()(id);
  // When the entry may not be shown, the type note is dropped and the remove label says "the
  // hidden entry", so neither gives away its name or type. `||` lets an empty name fall back to
  // the id.
  return (
    <Tag onRemove={onRemove} removeLabel={isShown ? row?.entry.name || id : "the hidden entry"}>
      <LinkToEntry id={id} />
      {isShown && <span className="hvk-note">{row ? (typeName ?? humanizeLabel(row.type)) : "missing"}</span>}
    </Tag>
  );
}

export interface EntryOptionChipsProps {
  /**
   * Wiki links in the order they are shown. They are told apart by position, so the same link may
   * occur twice.
   */
  links: readonly string[];
  /**
   * Gets the whole new list. The array passed in is not changed.
   */
  onChange: (links: string[]) => void;
  addLabel: string;
  /** The class that is being edited. */
  classId: string;
}

/**
 * The links belong to the parent; only whether the picker is open is kept here. Removing and
 * adding both hand a fresh array to `onChange`, and the chips change once the parent passes it
 * back.
 */
export function EntryOptionChips({ links, onChange, addLabel, classId }: EntryOptionChipsProps) {
  const [isAdding, setAdding] = useState(false);
  const line = useRef<HTMLDivElement>(null);
  // What `isAdding` was at the last effect run. Both start as false, so the first render moves no
  // focus and opening the editor does not pull the keyboard here.
  const wasAdding = useRef(false);
  // The button and the picker take each other's place; the keyboard stays with them.
  useEffect(() => {
    // Effects run after the DOM is updated, so the query finds the control that has just appeared:
    // the picker's first input or button, or the add button after closing.
    if (isAdding !== wasAdding.current) line.current?.querySelector<HTMLElement>("input, button")?.focus();
    wasAdding.current = isAdding;
  }, [isAdding]);
  // Bare ids, one for each link. They keep the picker from offering an entry twice and tell below
  // whether the class lists itself.
  const ids = links.map(entryIdOf);
  return (
    <div className="editors-stack hvk-wide">
      {links.length > 0 && (
        <div className="editors-chips">
          {links.map((link, position) => (
            <ClassEntryChip
              key={position}
              link={link}
              onRemove={() => onChange(links.toSpliced(position, 1))}
            />
          ))}
        </div>
      )}
      <div ref={line} className="editors-line">
        {isAdding ? (
          <>
            <LinkPicker
              inline
              label={addLabel}
              value={null}
              excludedIds={ids}
              onChange={(entry) => {
                // A cleared picker reports no entry. The list then stays as it is and the picker
                // stays open.
                if (!entry) return;
                // The new option goes last and is stored as a wiki link, not as a bare id. Picking
                // one closes the picker, so each further option needs another press of the add
                // button.
                onChange([...links, wikiLink(entry.id)]);
                setAdding(false);
              }}
            />
            <Button size="small" look="quiet" onClick={() => setAdding(false)}>
              Done
            </Button>
          </>
        ) : (
          <Button size="small" icon="plus" onClick={() => setAdding(true)}>
            {addLabel}
          </Button>
        )}
      </div>
      {ids.includes(classId) && (
        <p className="hvk-note" role="status">
          This class offers itself as one of its own options. Allowed, but a character choosing it already has
          it.
        </p>
      )}
    </div>
  );
}

export interface EnumValueChipsProps {
  /**
   * Undefined when the list cannot be found. The values already held still show, but nothing can
   * be added.
   */
  list: EnumList | undefined;
  refs: readonly EnumValueRef[];
  onChange: (refs: EnumValueRef[]) => void;
  addLabel: string;
}

/**
 * Shows the values a feature holds and a select for the rest. The select's own value stays empty,
 * so after each choice it falls back to showing `addLabel` and works like a button with a menu.
 */
export function EnumValueChips({ list, refs, onChange, addLabel }: EnumValueChipsProps) {
  // Values are compared by id, so a renamed value still counts as held. Without a list this is
  // empty and the select is left out.
  const others = list?.values.filter(({ id }) => !refs.some((ref) => ref.id === id)) ?? [];
  return (
    <div className="editors-chips hvk-wide">
      {refs.map((ref, position) => {
        // A ref carries its own id and value. It can therefore outlast the list it came from, and
        // is then marked "gone" but can still be removed.
        const text = enumValueRefText(ref, list);
        return (
          <Tag key={position} removeLabel={text} onRemove={() => onChange(refs.toSpliced(position, 1))}>
            {text}
            {!list?.values.some(({ id }) => id === ref.id) && (
              <Chip tone="warn" title="No longer in the list">
                gone
              </Chip>
            )}
          </Tag>
        );
      })}
      {others.length > 0 && (
        <Select
          aria-label={addLabel}
          value=""
          options={[
            { value: "", label: addLabel },
            ...others.map(({ id, value }) => ({ value: id, label: value })),
          ]}
          onChange={(chosen) =>
            onChange([
              ...refs,
              ...others.filter(({ id }) => id === chosen).map(({ id, value }) => ({ id, value })),
            ])
          }
        />
      )}
      {!list && (
        <SeverityNotice severity="warn">
          The list this feature reads is gone. Point it at another list.
        </SeverityNotice>
      )}
    </div>
  );
}

/**
 * Chooses which pick list a feature reads. An empty choice is not offered, and an undefined id is
 * not passed on, so `onChange` gets a string each time. A list without a name is shown by its id.
 */
export function PickListField({
  value,
  onChange,
}: {
  value: string | undefined;
  onChange: (id: string) => void;
}) {
  const lists = [...useClassContext().enumLists.values()];
  return (
    <SelectField
      label="Pick list"
      value={value}
      allowEmpty={false}
      options={lists.map(({ id, name }) => ({ value: id, label: name || id }))}
      hint={
        lists.length === 0 && (
          <>
            This world has none yet. Make one under <a href="#/schemas?tab=enums">Pick lists</a>.
          </>
        )
      }
      onChange={(id) => id !== undefined && onChange(id)}
    />
  );
}

/**
 * Offers the world's schemas as entry types. `anyLabel` does two things: giving it allows the
 * empty choice, and its text names that choice. Without it a type must be picked.
 */
export function EntryTypeField(props: {
  value: string | undefined;
  onChange: (type: string | undefined) => void;
  /** The words for no type in particular, where that can be chosen. */
  anyLabel?: string;
}) {
  const schemas = useSchemasStore((state) => state.schemas);
  return (
    <SelectField
      label="Entry type"
      value={props.value}
      allowEmpty={props.anyLabel !== undefined}
      emptyLabel={props.anyLabel}
      options={schemas.map(({ id, name }) => ({ value: id, label: name }))}
      onChange={props.onChange}
    />
  );
}
