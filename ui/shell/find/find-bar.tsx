import {
  useDeferredValue,
  useEffect,
  useEffectEvent,
  useMemo,
  useRef,
  useState,
  type KeyboardEvent as BarKey,
} from "react";
import { createPortal } from "react-dom";

import { coveredTopOf } from "../../entries/home-grid-window.ts";
import { useRememberedSearch } from "../../store/view-memory.ts";
import { IconButton } from "../../widgets/icon-button.tsx";
import { TextInput } from "../../widgets/text-input.tsx";
import { countUntil, PageText } from "./page-text.ts";

const DIALOGS = "[role=dialog]:not(.shell-tour), [role=alertdialog]";
const WRITING = "[contenteditable=true]";
const FOCUSABLE = "a[href], button, [tabindex]";
const AFTER_CHANGE_MS = 300;
/** In a long text, only as many as are near: the browser looks at every mark whenever it draws. */
const MOST_MARKED = 600;
const FRAMES_UNTIL_CALM = 8;
/** Bars lie over the edges of what scrolls. */
const EDGE = 90;

/** The browser's own find bar stays away from an application's window. This one finds words in whatever the window shows. */
export function FindBar() {
  /** What is searched, and holds the bar: a dialog lets no focus out. Null while the bar is closed. */
  const [root, setRoot] = useState<HTMLElement | null>(null);
  const [typed, setTyped] = useRememberedSearch("find");
  // The letter shows before the search for it begins.
  const words = useDeferredValue(typed);
  /** The find that comes first from here on is the current one. It moves along with the text. */
  const [from, setFrom] = useState<Range | null>(null);
  const cameFrom = useRef<Element | null>(null);
  /** Then the words of the buttons around the text are not meant, as long as it holds some. */
  const [isWriting, setIsWriting] = useState(false);
  const field = useRef<HTMLInputElement>(null);
  const text = usePageText(root, () => setRoot(null));
  const finds = useMemo(() => {
    const everywhere = text?.find(words) ?? [];
    if (!text || !isWriting) return everywhere;
    const written = [...document.querySelectorAll(WRITING)].flatMap((one) => text.within(one, everywhere));
    return written.length > 0 ? written : everywhere;
  }, [text, words, isWriting]);
  const current = useMemo(() => {
    const start = from && text?.placeOf(from.startContainer, from.startOffset);
    return countUntil(finds, (place) => place < (start ?? 0)) % finds.length;
  }, [text, finds, from]);
  const found = useMemo(
    () => (text && finds.length > 0 ? text.rangeAt(finds[current]!, words) : null),
    [text, finds, current, words],
  );
  useMarks(text, finds, found, words);

  const hasText = text !== null;
  const show = useEffectEvent(() => {
    if (!found) return;
    bringIntoView(found);
    stepAside(field.current?.closest(".shell-find"), found);
  });
  useEffect(() => {
    show();
    // A long text lays out only what comes near, and the find moves with that from one frame to the next.
    let frames = 0;
    let next = requestAnimationFrame(function again() {
      show();
      frames += 1;
      if (frames < FRAMES_UNTIL_CALM) next = requestAnimationFrame(again);
    });
    return () => cancelAnimationFrame(next);
  }, [words, from, hasText]);

  const open = () => {
    if (!field.current?.matches(":focus")) {
      const selection = getSelection();
      const selected = String(selection).trim();
      if (selected !== "" && !selected.includes("\n")) setTyped(selected);
      setFrom(selection?.rangeCount ? selection.getRangeAt(0).cloneRange() : placeInView());
      cameFrom.current = document.activeElement;
      setIsWriting(document.activeElement?.matches(WRITING) ?? false);
      setRoot(topmost());
    }
    field.current?.select();
  };
  const go = (step: 1 | -1) => {
    if (text && found) setFrom(text.rangeAt(finds.at((current + step) % finds.length)!, words));
  };
  /** Leaves the person where the find is, or else where they were. */
  const close = () => {
    // Marks that a text got just now have taken the words away under their range.
    const place = found?.collapsed ? null : found;
    const around = place?.startContainer.parentElement;
    const target = around ? (around.closest(WRITING) ?? around.closest(FOCUSABLE)) : cameFrom.current;
    field.current?.blur();
    if (target instanceof HTMLElement) target.focus({ preventScroll: true });
    if (place) {
      getSelection()?.removeAllRanges();
      getSelection()?.addRange(place.cloneRange());
    }
    setRoot(null);
  };

  const press = useEffectEvent((event: KeyboardEvent) => {
    // A screen may have a search of its own for the same key.
    const key = event.defaultPrevented ? null : findKey(event);
    if (key === null) return;
    event.preventDefault();
    if (key === "open" || root === null) open();
    else go(key);
  });
  useEffect(() => {
    const listen = (event: KeyboardEvent) => press(event);
    document.addEventListener("keydown", listen);
    return () => document.removeEventListener("keydown", listen);
  }, []);

  if (!root) return null;
  const pressInBar = (event: BarKey) => {
    const isEnter = event.key === "Enter" && event.target === field.current;
    if (event.nativeEvent.isComposing || (!isEnter && event.key !== "Escape")) return;
    event.preventDefault();
    // The dialog below would take the same key for itself.
    event.stopPropagation();
    if (isEnter) go(event.shiftKey ? -1 : 1);
    else close();
  };
  const isEmpty = finds.length === 0;
  return createPortal(
    // On the browser's top layer, which nothing covers or cuts off.
    <div className="shell-find" popover="manual" role="search" ref={enter} onKeyDown={pressInBar}>
      <TextInput ref={field} aria-label="Find in this window" value={typed} onChange={setTyped} />
      <span className="shell-find__count" role="status">
        {words !== "" &&
          hasText &&
          (isEmpty ? "Not found" : `${count(current + 1)} of ${count(finds.length)}`)}
      </span>
      <IconButton
        small
        icon="chevron-up"
        label="Previous"
        shortcut="Shift Enter"
        disabled={isEmpty}
        onClick={() => go(-1)}
      />
      <IconButton
        small
        icon="chevron-down"
        label="Next"
        shortcut="Enter"
        disabled={isEmpty}
        onClick={() => go(1)}
      />
      <IconButton small icon="x" label="Close" shortcut="Esc" onClick={close} />
    </div>,
    root,
  );
}

const count = (number: number) => number.toLocaleString("en-GB");

/** At once, or the next letter would land in the text below. */
function enter(bar: HTMLElement | null): void {
  bar?.showPopover();
  bar?.querySelector("input")?.select();
}

const topmost = () => [...document.querySelectorAll<HTMLElement>(DIALOGS)].at(-1) ?? document.body;

function findKey({ key, ctrlKey, metaKey, shiftKey, altKey }: KeyboardEvent): "open" | 1 | -1 | null {
  if (altKey) return null;
  const letter = ctrlKey || metaKey ? key.toLowerCase() : "";
  if (letter === "f" && !shiftKey) return "open";
  if (letter === "g" || key === "F3") return shiftKey ? -1 : 1;
  return null;
}

const pause = (milliseconds: number) => new Promise((over) => setTimeout(over, milliseconds));

/** Null until it is read for the first time. Follows the page, and says when a dialog came or went. */
function usePageText(root: HTMLElement | null, onLeave: () => void): PageText | null {
  const [text, setText] = useState<PageText | null>(null);
  const leave = useEffectEvent(onLeave);
  useEffect(() => {
    if (!root) return;
    let isOver = false;
    let isReading = false;
    let isStale = true;
    let rest = 0;
    const follow = async () => {
      if (isReading) return;
      isReading = true;
      while (isStale && !isOver) {
        await pause(rest);
        rest = AFTER_CHANGE_MS;
        isStale = false;
        if (isOver) return;
        if (topmost() !== root) return leave();
        const read = await PageText.read(root);
        if (!isOver) setText(read);
      }
      isReading = false;
    };
    const changes = new MutationObserver((records) => {
      if (records.every(({ target }) => target.parentElement?.closest(".shell-find"))) return;
      isStale = true;
      void follow();
    });
    changes.observe(document.body, { subtree: true, childList: true, characterData: true });
    void follow();
    return () => {
      isOver = true;
      changes.disconnect();
      setText(null);
    };
  }, [root]);
  return text;
}

function useMarks(text: PageText | null, finds: readonly number[], found: Range | null, words: string): void {
  useEffect(() => {
    if (!text || !found) return;
    let marked = -Infinity;
    const mark = () => {
      const view = finds.length > MOST_MARKED / 2 ? placeInView() : null;
      const place = view ? text.placeOf(view.startContainer, view.startOffset) : 0;
      const middle = countUntil(finds, (find) => find < place);
      if (Math.abs(middle - marked) < MOST_MARKED / 4) return;
      marked = middle;
      const near = finds.slice(Math.max(0, middle - MOST_MARKED / 2), middle + MOST_MARKED / 2);
      CSS.highlights.set("found", new Highlight(...near.map((find) => text.rangeAt(find, words))));
    };
    mark();
    const here = new Highlight(found);
    here.priority = 1;
    CSS.highlights.set("found-here", here);
    addEventListener("scroll", mark, { capture: true, passive: true });
    return () => {
      removeEventListener("scroll", mark, { capture: true });
      CSS.highlights.delete("found");
      CSS.highlights.delete("found-here");
    };
  }, [text, finds, found, words]);
}

/** The text in the middle of the window. */
function placeInView(): Range | null {
  const caret = document.caretPositionFromPoint(innerWidth / 2, innerHeight / 2);
  if (!caret) return null;
  const range = document.createRange();
  range.setStart(caret.offsetNode, caret.offset);
  return range;
}

function bringIntoView(found: Range): void {
  const element = found.startContainer.parentElement;
  element?.scrollIntoView({ block: "nearest", inline: "nearest", behavior: "instant" });
  // A paragraph may be higher than the window.
  for (let around = element; around; around = around.parentElement) {
    const { top, bottom } = found.getBoundingClientRect();
    const frame =
      around === document.documentElement ? { top: 0, bottom: innerHeight } : around.getBoundingClientRect();
    if (around.scrollHeight === around.clientHeight) continue;
    if (top < frame.top + Math.max(EDGE, coveredTopOf(around)) || bottom > frame.bottom - EDGE) {
      around.scrollBy({ top: (top + bottom - frame.top - frame.bottom) / 2, behavior: "instant" });
    }
  }
}

function stepAside(bar: Element | null | undefined, found: Range): void {
  if (!bar) return;
  const [over, under] = [bar.getBoundingClientRect(), found.getBoundingClientRect()];
  const isApart = under.right < over.left || under.bottom < over.top || under.top > over.bottom;
  if (!isApart) bar.toggleAttribute("data-aside");
}
