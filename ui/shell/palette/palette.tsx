/*
 * Shows a dialog with one text field and a grouped list under it, and goes to or runs whatever is
 * picked. The open flag lives in the UI store, while text and selection belong to the window
 * inside the popup. Each change of the trimmed text starts a search in steps, whose groups are
 * flattened into one numbered list that arrow keys, Enter and clicks share. Picking first marks
 * that the person has gone and closes the dialog, then navigates or runs the action. The mark
 * decides where the focus lands afterwards.
 */
import { Dialog as Base } from "@base-ui/react/dialog";
import { useCallback, useId, useRef, useState, type KeyboardEvent } from "react";
import { useLocation, useNavigate } from "react-router";

import { entryRoute } from "../../store/entry-route.ts";
import { doAtOnce } from "../../store/in-steps.ts";
import { useRouteTrailStore } from "../../store/route-trail.ts";
import { schemaOf, useSchemasStore } from "../../store/schemas-store.ts";
import { useInSteps } from "../../store/use-in-steps.ts";
import { useLastKnown } from "../../store/use-last-known.ts";
import { useShownEntries } from "../../store/use-visible-entries.ts";
import { focusAtOnce } from "../../widgets/focus-at-once.ts";
import { handBack } from "../../widgets/hand-back.ts";
import { Icon } from "../../widgets/icon.tsx";
import { humanizeLabel } from "../../widgets/labels.ts";
import { isSecondPress } from "../../widgets/second-press.ts";
import { hasLeaveGuard } from "../../services/close-guard.ts";
import { useUiStore } from "../../services/frame-state.ts";
import { visitedEntry } from "../../entries/way-back.ts";
import { useDevelopmentScreens } from "../development/development-screens.ts";
import { paletteActions } from "./palette-actions.ts";
import { groupPaletteHits, paletteEntryOf, type PaletteGroup, type PaletteItem } from "./palette-items.ts";

/** Jumps to any entry, screen or action by a few letters of its name. */
export function CommandPalette() {
  const isOpen = useUiStore((state) => state.commandPaletteOpen);
  const close = useUiStore((state) => state.closeCommandPalette);
  // Whoever went somewhere is there now, and not back at the button pressed before.
  const hasGone = useRef(false);
  // What had the focus when the palette opened, so that it can be given back on Esc.
  const opener = useRef<Element>(null);
  // The field is rendered further down, in PaletteWindow, so it is looked up through the popup.
  const popup = useRef<HTMLDivElement>(null);
  // The mark is set before closing because `finalFocus` reads it as the dialog goes away. A plain
  // dismissal goes straight to `close` and leaves it false.
  const finish = () => {
    hasGone.current = true;
    close();
  };
  // Only wishes to close are passed on, and those that count as a second press are left out.
  // Opening is up to the store's flag alone.
  return (
    <Base.Root open={isOpen} onOpenChange={(stays, details) => !stays && !isSecondPress(details) && close()}>
      <Base.Portal>
        <Base.Viewport className="hvk-scrim hvk-scrim--top">
          <Base.Popup
            ref={popup}
            className="hvk-palette"
            aria-label="Jump to"
            data-testid="command-palette"
            initialFocus={() => {
              // Refs outlast a single opening, so a jump made last time has to be forgotten here.
              hasGone.current = false;
              // Has to be read before the next line moves the focus, or the palette's own field
              // would count as the opener.
              opener.current = document.activeElement;
              // False tells the dialog to leave the focus where it is. If the field could not be
              // focused, true lets the dialog choose by its own rule.
              return !focusAtOnce(popup.current?.querySelector("input"));
            }}
            finalFocus={() => {
              // Unsaved work brings a question first, and whoever stays goes on where they wrote.
              const isThere = hasGone.current && !hasLeaveGuard();
              // After a jump with nothing guarded, the focus goes to the main area. After Esc, or
              // a jump while a leave guard stands, it goes to the opener.
              const place = isThere ? document.getElementById("main") : opener.current;
              // It would keep its whole screen in memory.
              opener.current = null;
              return handBack(place);
            }}
          >
            <PaletteWindow onDone={finish} />
          </Base.Popup>
        </Base.Viewport>
      </Base.Portal>
    </Base.Root>
  );
}

/**
 * Mounted only while the dialog is open, so each opening starts with an empty text and the first
 * row selected.
 */
function PaletteWindow({ onDone }: { onDone: () => void }) {
  const [text, setText] = useState("");
  const [selected, setSelected] = useState(0);
  const navigate = useNavigate();
  const find = usePaletteSearch();
  // Spaces alone count as an empty text and show the recent entries. A space typed after a word
  // does not start a new search either.
  const query = text.trim();
  // Typing goes on while a large world is searched.
  const found = useInSteps(useCallback(() => find(query), [find, query]));
  // While a search is under way `found` has no value, and the former groups stay on screen instead
  // of flickering away.
  const groups = useLastKnown(found) ?? [];
  const items = groups.flatMap((group) => group.items);
  const listId = useId();
  const schemas = useSchemasStore((state) => state.schemas);
  // A type without a schema still gets a readable name, made from its key.
  const typeName = (type: string) => schemaOf(schemas, type)?.name ?? humanizeLabel(type);
  // New results may be fewer than the old selection: with `selected` at 6 and three items, this is
  // 2. With no items it is -1, and then no row is named as active.
  const at = Math.min(selected, items.length - 1);

  // An entry is reached by a route built from its id and type. An action knows by itself what to
  // do.
  const pick = (item: PaletteItem) => {
    onDone();
    if (item.kind === "entry") void navigate(entryRoute(item.id, item.type));
    else item.run();
  };
  // The row is found by the id it is given below, so both must be built alike. It is on the page
  // already, since selecting does not change the list.
  const select = (next: number) => {
    setSelected(next);
    document.getElementById(`${listId}-${next}`)?.scrollIntoView({ block: "nearest" });
  };
  const move = (event: KeyboardEvent) => {
    // Wraps round: with five items, 4 leads to 5 % 5 = 0. In an empty list the remainder is NaN,
    // which `|| 0` turns into 0.
    if (event.key === "ArrowDown") select((at + 1) % items.length || 0);
    else if (event.key === "ArrowUp") select((at - 1 + items.length) % items.length || 0);
    else if (event.key === "Enter" && !event.nativeEvent.isComposing) {
      // A quick typist means the text that stands there, not the one that was searched for last.
      const item = found ? items[at] : doAtOnce(find(query))[0]?.items[0];
      // Nothing fits, so the palette stays open with the text as it was.
      if (!item) return;
      pick(item);
    } else return;
    // Reached only by keys handled above. Without it the arrows would also move the caret in the
    // field.
    event.preventDefault();
  };

  // The focus stays in the field all the time. Rows are never focused; `aria-activedescendant`
  // tells a screen reader which one is selected.
  return (
    <>
      <div className="shell-palette__find">
        <Icon name="search" />
        <input
          className="hvk-palette__input"
          role="combobox"
          aria-expanded
          aria-controls={listId}
          aria-activedescendant={at >= 0 ? `${listId}-${at}` : undefined}
          aria-label="Jump to an entry, a screen or an action"
          placeholder="Jump to…"
          autoComplete="off"
          spellCheck={false}
          value={text}
          onChange={(event) => {
            setText(event.target.value);
            // Another text brings another order, so the selection returns to the best match.
            setSelected(0);
          }}
          onKeyDown={move}
          data-testid="command-palette-input"
        />
      </div>
      <div className="hvk-palette__list" id={listId} role="listbox" aria-label="What fits">
        {groups.map(({ name, items: own }) => (
          <div key={name} role="group" aria-label={name}>
            <p className="hvk-eyebrow" aria-hidden>
              {name}
            </p>
            {own.map((item) => {
              // Numbers run on across groups: after two entries, the first action is 2. The lookup
              // is by identity, which works because `items` holds the very objects of these
              // groups.
              const index = items.indexOf(item);
              return (
                <CommandPaletteRow
                  key={index}
                  id={`${listId}-${index}`}
                  item={item}
                  typeName={typeName}
                  selected={index === at}
                  index={index}
                  onPick={pick}
                />
              );
            })}
          </div>
        ))}
        {found?.length === 0 && <p className="shell-palette__none">Nothing here is called “{query}”.</p>}
      </div>
      <div className="hvk-palette__foot" aria-hidden>
        <span>↑↓ to move</span>
        <span>Enter to open</span>
        <span>Esc to close</span>
      </div>
    </>
  );
}

/** Before anything is typed: where the person has just been, and all that can be done. */
function usePaletteSearch(): (query: string) => Generator<void, readonly PaletteGroup[]> {
  const entries = useShownEntries();
  const recent = useRouteTrailStore((trail) => trail.recent);
  const { pathname, search } = useLocation();
  // Recent routes are compared as whole strings, so the search part has to be included.
  const here = pathname + search;
  const navigate = useNavigate();
  const developmentScreens = useDevelopmentScreens();
  // The function's identity is what starts a search anew: it changes when entries, trail or place
  // change, and must stay the same otherwise.
  return useCallback(
    function* (query) {
      const actions = paletteActions(query, (route) => void navigate(route), developmentScreens);
      if (query !== "") return yield* groupPaletteHits(entries, actions, query);
      // The cut to five comes last, so the present page and routes that lead to no entry do not
      // use up places.
      const visited = recent
        .filter((route) => route !== here)
        .flatMap((route) => visitedEntry(entries, route) ?? [])
        .slice(0, 5);
      const groups: PaletteGroup[] = [
        { name: "Entries", items: visited.map(paletteEntryOf) },
        { name: "Actions", items: actions.filter(({ group }) => group === "Actions") },
        { name: "Navigate", items: actions.filter(({ group }) => group === "Navigate") },
      ];
      // An empty group would leave a heading with nothing under it.
      return groups.filter(({ items }) => items.length > 0);
    },
    [entries, recent, here, navigate, developmentScreens],
  );
}

export interface CommandPaletteRowProps {
  item: PaletteItem;
  typeName: (type: string) => string;
  selected: boolean;
  /**
   * The place in the whole list, not within the group.
   */
  index: number;
  onPick: (item: PaletteItem) => void;
  /**
   * Needed where a field points at the selected row or scrolls to it.
   */
  id?: string;
}

/**
 * Keeps no state and handles no keys: the selection comes from outside, and a click hands back the
 * item itself.
 */
export function CommandPaletteRow(props: CommandPaletteRowProps) {
  const { item, typeName, selected, index, onPick, id } = props;
  const isEntry = item.kind === "entry";
  return (
    <div
      id={id}
      role="option"
      aria-selected={selected}
      className="hvk-menu__item"
      data-index={index}
      data-entry-id={isEntry ? item.id : undefined}
      data-entry-type={isEntry ? item.type : undefined}
      onClick={() => onPick(item)}
    >
      {isEntry ? <span className="hvk-dot hvk-dot--in-menu" /> : <Icon name={item.icon} size={15} />}
      <span className="hvk-clip">{isEntry ? item.name : item.label}</span>
      {isEntry ? (
        <span className="hvk-note">{typeName(item.type)}</span>
      ) : (
        item.meta && <span className="hvk-note">{item.meta}</span>
      )}
    </div>
  );
}
