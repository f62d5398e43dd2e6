/*
 * Builds the drop-down filters of the library: a short list of given choices in a menu, and a
 * searchable list of tags in a popover. Both open from the same kind of button, which shows a
 * count while something is chosen. Neither keeps the chosen set: it comes in as a prop, a tick
 * hands the set made by `toggled` to `onChange`, and the caller must pass that set back for the
 * tick to show. The tags on offer are worked out from the entries and from what the reader may
 * see.
 */
import { useMemo, useState } from "react";

import type { LoadedEntry } from "../../store/loaded-entry.ts";
import { foldForSearch } from "../../store/rules/folded-text.ts";
import { fieldVisible } from "../../store/rules/spoilers.ts";
import { isEntryHidden, withHiddenUnnamed, type Reader } from "../../store/rules/visible-entries.ts";
import { useReader } from "../../store/use-visible-entries.ts";
import { Button } from "../../widgets/button.tsx";
import type { IconName } from "../../widgets/icon.tsx";
import { Menu } from "../../widgets/menu.tsx";
import { Popover } from "../../widgets/popover.tsx";
import { SearchInput } from "../../widgets/search-input.tsx";
import { TickBox } from "../../widgets/tick.tsx";
import { expandTagPrefixes, tagsOf } from "../../entries/apply-filters.ts";
import { toggled } from "../../widgets/toggled.ts";

interface FilterTriggerWords {
  label: string;
  icon: IconName;
  chosen: ReadonlySet<string>;
}

/** The button that opens a filter's list, and tells while the filter is closed that it narrows the library. */
function filterTrigger({ label, icon, chosen }: FilterTriggerWords) {
  return (
    <Button look="quiet" icon={icon} data-active={chosen.size > 0} className="hvk-filter-menu">
      {label}
      {chosen.size > 0 && <span className="hvk-count">{chosen.size}</span>}
    </Button>
  );
}

interface ChoiceFilterProps extends FilterTriggerWords {
  choices: readonly { value: string; label: string }[];
  onChange: (chosen: ReadonlySet<string>) => void;
}

/** A few choices to tick; none ticked lets everything through. */
export function ChoiceFilter({ choices, onChange, ...words }: ChoiceFilterProps) {
  return (
    <Menu
      trigger={filterTrigger(words)}
      lines={choices.map(({ value, label }) => ({
        label,
        checked: words.chosen.has(value),
        onSelect: () => onChange(toggled(words.chosen, value)),
      }))}
    />
  );
}

interface TagFilterProps {
  entries: readonly LoadedEntry[];
  chosen: ReadonlySet<string>;
  onChange: (chosen: ReadonlySet<string>) => void;
}

export function TagFilter(props: TagFilterProps) {
  return (
    <Popover label="Tags" trigger={filterTrigger({ label: "Tags", icon: "tag", chosen: props.chosen })}>
      <TagChoices {...props} />
    </Popover>
  );
}

/** Those that the reader sees on an entry, and the given ones. */
export function tagsToChoose(
  entries: readonly LoadedEntry[],
  reader: Reader,
  given: Iterable<string> = [],
): string[] {
  const { threshold } = reader;
  // A row counts only when both the entry and its `tags` field are open at the threshold. Without
  // either test the list would give away tags of entries the reader has chosen not to see.
  const shown = entries.filter(
    (row) => !isEntryHidden(row, threshold) && fieldVisible(row.entry, "tags", threshold),
  );
  // The given tags skip the test above, so a chosen one can still be unticked after its last entry
  // is gone. The set drops duplicates: given `old`, and entries with `old` and `sea`, it holds two
  // tags.
  const all = new Set([...given, ...shown.flatMap(({ entry }) => tagsOf(entry["tags"]))]);
  return expandTagPrefixes([...all].filter((tag) => withHiddenUnnamed(tag, reader) === tag));
}

/** More than this nobody reads; typing a few letters finds the rest. */
const MOST_TAGS = 100;

function TagChoices({ entries, chosen, onChange }: TagFilterProps) {
  const [search, setSearch] = useState("");
  const reader = useReader();
  // The chosen ones are in the list already, unless their entries are gone.
  const tags = useMemo(() => tagsToChoose(entries, reader, chosen), [entries, chosen, reader]);
  // Stands below the hooks, which must run in the same order at each render.
  if (tags.length === 0) return <p className="hvk-note">No entry has a tag yet.</p>;
  const wanted = foldForSearch(search.trim());
  // Both sides are folded alike, or a letter that folding changes would not match. The cut to
  // `MOST_TAGS` comes later: of 130 found, 100 are drawn and the note speaks of 30 more.
  const found = tags.filter((tag) => foldForSearch(tag).includes(wanted));
  return (
    <div className="hvk-tag-choices">
      <SearchInput label="Find a tag" placeholder="Find a tag" value={search} onChange={setSearch} />
      <div role="group" aria-label="Tags">
        {found.slice(0, MOST_TAGS).map((tag) => (
          <TickBox key={tag} checked={chosen.has(tag)} onChange={() => onChange(toggled(chosen, tag))}>
            {tag}
          </TickBox>
        ))}
      </div>
      {found.length === 0 && <p className="hvk-note">No tag has these letters.</p>}
      {found.length > MOST_TAGS && (
        <p className="hvk-note">And {found.length - MOST_TAGS} more. Type to find them.</p>
      )}
      {chosen.size > 0 && (
        <Button look="link" onClick={() => onChange(new Set())}>
          Clear the tags
        </Button>
      )}
    </div>
  );
}
