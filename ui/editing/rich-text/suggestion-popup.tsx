/*
 * Shows a list at the caret from which a link being typed gets its entry and its text, while the
 * focus stays in the editor. The editor hands its keys to `onKey`; `stepForKey` turns each into a
 * step, clicks build the same steps, and `take` carries them all out. A step either changes
 * `mode`, which decides which of the three views is drawn, or ends in a callback to the owner.
 * Apart from these steps, a name that no found entry has can be offered as a new entry.
 */
import { slugify } from "../../../common/new-ids.ts";
import { typedName } from "../../../common/plain-punctuation.ts";
import { useEffect, useImperativeHandle, useMemo, useRef, useState, type Ref, type RefObject } from "react";
import { createPortal } from "react-dom";
import { findEntryById, freeStubId } from "../../store/entry-index.ts";
import type { AnyEntry } from "../../store/loaded-entry.ts";
import { useShownEntries } from "../../store/use-visible-entries.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { Icon } from "../../widgets/icon.tsx";
import { KeyHint } from "../../widgets/key-hint.tsx";
import { entryTypeName } from "../../widgets/entry-types.ts";
import { rankLinkSuggestions } from "./link-suggestions.ts";
import { displayChoices, FIRST_RESULT, stepForKey, type PopupStep } from "./suggestion-popup-state.ts";
import { cleanDisplay, type WikiLinkAttributes } from "./wiki-link-node.ts";

const MOST_SUGGESTIONS = 10;
const EVERY_TYPE: ReadonlySet<string> = new Set();

export interface SuggestionPopupHandle {
  /** Answers whether the popup used the key. */
  onKey: (key: string) => boolean;
}

export interface SuggestionPopupProps {
  query: string;
  /** The element that is written in. */
  text: HTMLElement;
  /** The entry that is being written. Nobody means to link it to itself. */
  ownId?: string | undefined;
  /** Where the link begins on the screen. */
  caret: { left: number; top: number; bottom: number };
  /**
   * A `display` of null makes a link without a text of its own, which shows the entry's name.
   */
  onChoose: (link: WikiLinkAttributes) => void;
  onCancel: () => void;
  /** Offers to make an entry for a name that has none. */
  onCreateStub?: ((link: WikiLinkAttributes) => void) | undefined;
  ref?: Ref<SuggestionPopupHandle>;
}

/** The entries that a link being typed may mean. Mounted anew for each query; the focus stays in the text. */
export function SuggestionPopup(props: SuggestionPopupProps) {
  const { query, text, ownId, caret, onChoose, onCancel, onCreateStub, ref } = props;
  const entries = useWorldStore((world) => world.entries);
  const offered = useShownEntries();
  const [mode, setMode] = useState(FIRST_RESULT);
  // Moving the highlight renders the popup again, but ranks nothing anew.
  const found = useMemo(
    () => rankLinkSuggestions(offered, query, EVERY_TYPE, MOST_SUGGESTIONS),
    [offered, query],
  );
  // The entry being written is taken out only here, after the ranking. `stubFor` gets `found`,
  // which can still hold it, so typing its very name does not offer to make a second entry of that
  // name.
  const results = useMemo(() => found.filter(({ entry }) => entry.id !== ownId), [found, ownId]);

  // Both keys and clicks end here. Only "show" is dealt with inside the popup; after the other two
  // it is for the owner to take the popup away.
  const take = (step: PopupStep) => {
    if (step.kind === "show") setMode(step.mode);
    else if (step.kind === "cancel") onCancel();
    else onChoose({ slug: step.row.entry.id, display: step.display });
  };
  // The name is compared with the entries found, but the file name with all of `entries`, so one
  // that belongs to an entry not offered here is not given out again.
  const stub = onCreateStub && stubFor(entries, query, found);
  // Set only when there is no result to choose. With results, Tab has to open the texts of the
  // highlighted one, and the new entry is left to the mouse.
  const onlyStub = mode.kind === "results" && results.length === 0 ? stub : null;
  const onKey = (key: string) => {
    // Enter ends the line as always, so the key is the one that also leads on from a result.
    if (key === "Tab" && onlyStub) {
      onCreateStub?.(onlyStub);
      return true;
    }
    const step = stepForKey(mode, key, results);
    if (step) take(step);
    return step !== null;
  };
  // Without a list of dependencies the handle is renewed at every render. A kept one would go on
  // answering with the `mode` and `results` of an earlier render.
  useImperativeHandle(ref, () => ({ onKey }));
  const list = useSpokenChoice(text);

  return createPortal(
    <div
      ref={list}
      className="hvk-menu hvk-suggestions"
      style={placeAt(caret)}
      data-testid="wiki-link-suggestions"
      onMouseDown={(event) => {
        // A press must not take the caret out of the text.
        if (!(event.target instanceof HTMLInputElement)) event.preventDefault();
      }}
    >
      {mode.kind === "results" && (
        <ResultList
          results={results}
          highlighted={mode.highlighted}
          onPick={(row) => take({ kind: "link", row, display: null })}
          onPickDisplay={(row) => take({ kind: "show", mode: { kind: "display", row, highlighted: 0 } })}
        />
      )}
      {mode.kind === "display" && (
        <DisplayList
          row={mode.row}
          highlighted={mode.highlighted}
          onPick={(display) => take({ kind: "link", row: mode.row, display })}
          onOwnText={() => take({ kind: "show", mode: { kind: "own-text", row: mode.row } })}
        />
      )}
      {mode.kind === "own-text" && (
        <OwnText onKey={onKey} onText={(text) => take({ kind: "link", row: mode.row, display: text })} />
      )}
      {mode.kind === "results" && stub && (
        <button
          type="button"
          className="hvk-menu__item"
          data-only={onlyStub ? "" : undefined}
          onClick={() => onCreateStub(stub)}
        >
          <Icon name="plus" />
          <span className="hvk-clip">Make a new entry “{stub.display ?? stub.slug}”</span>
          {onlyStub && <KeyHint keys="Tab" />}
        </button>
      )}
    </div>,
    document.body,
  );
}

/** The focus stays in the text, so a screen reader hears of the list only what the text names as its current choice. */
export function useSpokenChoice(text: HTMLElement): RefObject<HTMLDivElement | null> {
  const list = useRef<HTMLDivElement>(null);
  // Runs after every render, since the highlight moves by rendering. The attribute is removed
  // before each new run, so it names nothing when no choice is there, as while an own text is
  // typed.
  useEffect(() => {
    const choice = list.current?.querySelector("[aria-selected=true], [data-only]");
    if (!choice) return undefined;
    choice.id ||= crypto.randomUUID();
    text.setAttribute("aria-activedescendant", choice.id);
    return () => text.removeAttribute("aria-activedescendant");
  });
  return list;
}

/** The name as typed and a file name that no entry has yet; nothing when an entry has the very name. */
function stubFor(
  entries: readonly AnyEntry[],
  query: string,
  results: readonly AnyEntry[],
): WikiLinkAttributes | null {
  const name = cleanDisplay(query);
  if (!name || results.some(({ entry }) => typedName(entry.name) === typedName(name))) return null;
  // `low-tongue` is passed over if an entry has it. The question is asked without a type, as a
  // link names none.
  const slug = freeStubId(slugify(name), (id) => findEntryById(entries, id) !== undefined);
  // “sea” becomes the slug `sea` and needs no text of its own; “Low Tongue” becomes `low-tongue`
  // and keeps its name as the text.
  return { slug, display: name === slug ? null : name };
}

/** Below the line, or above it where the window ends too soon. */
export function placeAt({ left, top, bottom }: SuggestionPopupProps["caret"]): React.CSSProperties {
  // In a window 800 high, a line ending at 500 leaves 288 below, so the list goes there. One from
  // 680 to 700 leaves 88, less than 180 and less than the 680 above, so it goes above, at most 668
  // high.
  const below = window.innerHeight - bottom - 12;
  // In a window 1000 wide, a link beginning at 900 puts the list at 672. The 8 is applied last, so
  // in a very narrow window the left edge stays in sight.
  const x = Math.max(8, Math.min(left, window.innerWidth - 328)) + window.scrollX;
  if (below >= 180 || below >= top) return { left: x, top: bottom + window.scrollY + 4, maxHeight: below };
  return { left: x, bottom: window.innerHeight - top - window.scrollY + 4, maxHeight: top - 12 };
}

function ResultList(props: {
  results: readonly AnyEntry[];
  highlighted: number;
  onPick: (row: AnyEntry) => void;
  onPickDisplay: (row: AnyEntry) => void;
}) {
  const { results, highlighted, onPick, onPickDisplay } = props;
  // No empty listbox is drawn, so `useSpokenChoice` can come to the button for a new entry.
  if (results.length === 0) return <p className="hvk-menu__head">No entry matches.</p>;
  return (
    <div role="listbox" aria-label="Entries to link">
      {results.map((row, index) => (
        <div
          key={`${row.type}/${row.entry.id}`}
          role="option"
          aria-selected={index === highlighted}
          data-highlighted={index === highlighted ? "" : undefined}
          className="hvk-menu__item"
          data-entry-type={row.type}
          onClick={() => onPick(row)}
        >
          <span className="hvk-dot hvk-dot--in-menu" />
          <span className="hvk-clip">{row.entry.name || row.entry.id}</span>
          <span className="hvk-note">{entryTypeName(row.type)}</span>
          {index === highlighted && (
            // No button: a choice in a list holds none, and the keyboard has Tab.
            <span
              className="hvk-suggestions__more"
              title="Choose the text that the link shows"
              onClick={(event) => {
                // The row around it would take the click too and link the entry at once.
                event.stopPropagation();
                onPickDisplay(row);
              }}
            >
              <KeyHint keys="Tab" />
            </span>
          )}
        </div>
      ))}
    </div>
  );
}

function DisplayList(props: {
  row: AnyEntry;
  highlighted: number;
  onPick: (display: string | null) => void;
  onOwnText: () => void;
}) {
  const { row, highlighted, onPick, onOwnText } = props;
  // The same list that `stepForKey` counts by, so its index fits these rows. With two other names
  // the choices are 0 to 2, and 3 is the row for another text.
  const choices = displayChoices(row);
  const option = (index: number) => ({
    role: "option",
    "aria-selected": index === highlighted,
    "data-highlighted": index === highlighted ? "" : undefined,
    className: "hvk-menu__item",
  });
  return (
    <div role="listbox" aria-label="What the link shows">
      <p className="hvk-menu__head">Show the link as</p>
      {choices.map((display, index) => (
        <div key={display ?? ""} {...option(index)} onClick={() => onPick(display)}>
          <span className="hvk-clip">{display ?? (row.entry.name || row.entry.id)}</span>
          {display === null && <span className="hvk-note">its name</span>}
        </div>
      ))}
      <div {...option(choices.length)} onClick={onOwnText}>
        <Icon name="pencil" />
        <span>Another text…</span>
      </div>
    </div>
  );
}

/**
 * This field takes the focus, so keys no longer reach the popup through the editor. It passes them
 * to the same `onKey` itself, where Escape leads back to the choices.
 */
function OwnText({ onKey, onText }: { onKey: (key: string) => boolean; onText: (text: string) => void }) {
  const [text, setText] = useState("");
  return (
    <input
      autoFocus
      className="hvk-input"
      aria-label="Text of the link"
      placeholder="Text of the link"
      value={text}
      onChange={(event) => setText(event.target.value)}
      onKeyDown={(event) => {
        const display = cleanDisplay(text);
        if (event.key === "Enter" && display) onText(display);
        // Enter is held back even when the text is empty and nothing is linked. Other keys keep
        // their effect in the field unless the popup used them.
        if (event.key === "Enter" || onKey(event.key)) event.preventDefault();
        // React hands events from a portal on to the components around it, so they would otherwise
        // get what is typed here.
        event.stopPropagation();
      }}
    />
  );
}
