/*
 * Lets a person link an entry to others, by finding them in a picker or by making an entry of the
 * name typed. Both fields put their picker inside OfferedEntries, which gives it its own set of
 * link targets through context and hands down a function to call with the chosen id. An id of an
 * existing entry goes straight to the field; a name still to be made opens a dialog first, and the
 * new entry's id then goes the same way. The fields store wiki links but work with ids, so they
 * convert in both directions.
 */
import { foldForSearch } from "../../../store/rules/folded-text.ts";
import { typedName } from "../../../../common/plain-punctuation.ts";
import { useId, useMemo, useState, type ReactNode } from "react";

import { linkedTypes, type ReferenceRules } from "../../../../common/schemas.ts";
import { wikiLink } from "../../../store/rules/wiki-links.ts";
import { schemaOf, useSchemasStore } from "../../../store/schemas-store.ts";
import { Field, type FieldWords } from "../../../widgets/field.tsx";
import { humanizeLabel } from "../../../widgets/labels.ts";
import { LinkPicker } from "../../../widgets/link-picker.tsx";
import { LinkTargetsProvider, useLinkTargets, type LinkTargets } from "../../../widgets/link-targets.ts";
import { Tag } from "../../../widgets/tag.tsx";
import { StubCreateDialog } from "../../rich-text/stub-create-dialog.tsx";
import { linkedId } from "../../../store/rules/stored-shapes.ts";

interface LinkProps extends FieldWords {
  field: ReferenceRules;
  /** The entry being edited; it is not offered as its own target. */
  entryId?: string | undefined;
  /** The entry types of the world. */
  allEntryTypes: readonly string[];
}

/**
 * One type that exists is enough to silence the warning: of "elf" and "dwarf", a world with only
 * "dwarf" still has something to offer. An empty list of all types gives no warning either, as
 * every type would then seem to be missing.
 */
function missingTypeWarning(
  types: readonly string[] | undefined,
  all: readonly string[],
): string | undefined {
  if (!types || all.length === 0 || types.some((type) => all.includes(type))) return undefined;
  return `This world has no entry type called ${types.join(" or ")}, so there is nothing to choose from.`;
}

/**
 * Names the type only if there is exactly one: a schema called "Species" gives "Find: species",
 * while no type or several give "Find an entry". The store is read before the early return because
 * hooks must run in the same order on every render.
 */
function usePlaceholder([only, ...others]: readonly string[] = []): string {
  const schema = useSchemasStore(({ schemas }) => schemaOf(schemas, only ?? ""));
  if (!only || others.length > 0) return "Find an entry";
  return `Find: ${(schema?.name ?? humanizeLabel(only)).toLowerCase()}`;
}

/**
 * Clearing the picker reports undefined directly, while a chosen entry goes through `choose`,
 * since its id may stand for a name that is still to be made. A warning from the caller takes
 * precedence over the one about missing types.
 */
export function LinkField({
  field,
  entryId,
  allEntryTypes,
  value,
  onChange,
  ...words
}: LinkProps & { value: string; onChange: (link: string | undefined) => void }) {
  const types = linkedTypes(field);
  const placeholder = usePlaceholder(types);
  return (
    <OfferedEntries field={field} allEntryTypes={allEntryTypes} onLink={(id) => onChange(wikiLink(id))}>
      {(choose) => (
        <LinkPicker
          {...words}
          warning={words.warning ?? missingTypeWarning(types, allEntryTypes)}
          value={linkedId(value)}
          onChange={(entry) => (entry ? choose(entry.id) : onChange(undefined))}
          types={types}
          excludedIds={entryId === undefined ? undefined : [entryId]}
          placeholder={placeholder}
        />
      )}
    </OfferedEntries>
  );
}

export function LinkListField({
  field,
  entryId,
  allEntryTypes,
  values,
  onChange,
  ...words
}: LinkProps & { values: readonly string[]; onChange: (links: string[]) => void }) {
  const id = useId();
  const targets = useLinkTargets();
  const types = linkedTypes(field);
  const placeholder = usePlaceholder(types);
  const linked = values.map(linkedId);
  // What is already in the list is not offered a second time, nor is the entry itself.
  const excluded = entryId === undefined ? linked : [...linked, entryId];
  return (
    <Field {...words} htmlFor={id} warning={words.warning ?? missingTypeWarning(types, allEntryTypes)}>
      <div
        className="hvk-input hvk-input--group editing-links"
        onKeyDown={({ key, target }) => {
          // As in a list of tags.
          const isEmpty = target instanceof HTMLInputElement && target.value === "";
          // Backspace takes away the last link only when the input is empty; otherwise it has a
          // letter to delete.
          if (key === "Backspace" && isEmpty && values.length > 0) onChange(values.slice(0, -1));
        }}
      >
        {linked.map((target, position) => {
          // Looked up among the wanted types only, so an entry of another type also counts as
          // missing. Its tag then shows the bare id and can still be removed. Removal goes by
          // position, so that of two equal links one stays.
          const entry = targets.get(target, types);
          const name = entry?.name || target;
          return (
            <Tag
              key={`${position} ${target}`}
              removeLabel={name}
              onRemove={() => onChange(values.filter((_, at) => at !== position))}
            >
              <span className="editing-link-name" data-entry-type={entry?.type}>
                <span className="hvk-dot" />
                <span className="hvk-clip">{entry ? name : `${name} (missing)`}</span>
              </span>
            </Tag>
          );
        })}
        <OfferedEntries
          field={field}
          allEntryTypes={allEntryTypes}
          onLink={(target) => onChange([...values, wikiLink(target)])}
        >
          {(choose) => (
            <LinkPicker
              inline
              label={`Add to ${words.label}`}
              value={null}
              onChange={(entry) => entry && choose(entry.id)}
              types={types}
              excludedIds={excluded}
              placeholder={values.length === 0 ? placeholder : "Add…"}
            />
          )}
        </OfferedEntries>
      </div>
    </Field>
  );
}

/** Begins the id of a choice that is no entry yet; the name to give it follows. No entry's id holds this sign. */
const TO_MAKE = "+";

/**
 * What a link field offers: the few entries that it may name, or else all, and after those the name as typed, to make
 * an entry of it. A world begins empty, and its first characters want a species that nobody has written yet.
 */
export function OfferedEntries(props: {
  field: ReferenceRules;
  allEntryTypes: readonly string[];
  onLink: (id: string) => void;
  /** Gets what to call with the id that was chosen. */
  children: (choose: (id: string) => void) => ReactNode;
}) {
  const { field, allEntryTypes, onLink, children } = props;
  const all = useLinkTargets();
  const [nameToMake, setNameToMake] = useState<string | null>(null);
  const { source_mode, allowed_entries } = field;
  const types = linkedTypes(field);
  // The first allowed type that this world has becomes the default of the dialog. A field without
  // a limit on types can make entries too, but then gives no default. If it names types and the
  // world has none of them, nothing can be made.
  const newType = types?.find((type) => allEntryTypes.includes(type));
  const canMake = types === undefined || newType !== undefined;
  const targets = useMemo((): LinkTargets => {
    // A field with a fixed list of entries returns here, so it never offers to make a new one.
    if (source_mode === "entries") return onlyThese(all, allowed_entries ?? []);
    return {
      get: all.get,
      find(text, limits) {
        const found = all.find(text, limits);
        const name = text.trim();
        if (name === "" || !canMake) return found;
        // This second search passes on the types but not the excluded ids. A name that is already
        // linked, or that of the entry itself, is thus still known, and no second entry of that
        // name is offered.
        const isKnown = all
          .find(text, { types: limits.types })
          .some((entry) => typedName(entry.name) === typedName(name));
        // Typing "Elf" with no such entry adds a last choice with the id "+Elf".
        return isKnown
          ? found
          : [...found, { id: TO_MAKE + name, type: newType ?? "", name: `Make “${name}”` }];
      },
    };
  }, [all, source_mode, allowed_entries, canMake, newType]);
  // An id such as "+Elf" is cut to "Elf" and opens the dialog instead of reaching `onLink`. The
  // field stays as it was until the entry has been created, so dismissing the dialog changes
  // nothing.
  return (
    <>
      <LinkTargetsProvider value={targets}>
        {children((id) => (id.startsWith(TO_MAKE) ? setNameToMake(id.slice(TO_MAKE.length)) : onLink(id)))}
      </LinkTargetsProvider>
      {nameToMake !== null && (
        <StubCreateDialog
          initialName={nameToMake}
          defaultType={newType}
          onDismiss={() => setNameToMake(null)}
          onCreated={(id) => {
            setNameToMake(null);
            onLink(id);
          }}
        />
      )}
    </>
  );
}

/**
 * Narrows the search to the listed ids, but leaves `get` as it is, so that a stored link to an
 * entry outside the list still finds its name.
 */
function onlyThese(all: LinkTargets, ids: readonly string[]): LinkTargets {
  // An id without an entry yields an empty array, which flatMap drops; hidden entries are filtered
  // out after that.
  const allowed = ids.flatMap((id) => all.get(id) ?? []).filter(({ isHidden }) => !isHidden);
  return {
    get: all.get,
    // The types asked for are not looked at, since the list itself is the limit. An entry without
    // a name is searched by its id.
    find(text, { excludedIds }) {
      const wanted = foldForSearch(text.trim());
      return allowed.filter(
        ({ id, name }) => foldForSearch(name || id).includes(wanted) && !excludedIds?.includes(id),
      );
    },
  };
}
