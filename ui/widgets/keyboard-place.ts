/**
 * When the control that has the keyboard is taken away, the browser drops the focus at the top of the window. This hands
 * it to the control that opened what has gone, or else to the one that stands nearest to where that was.
 */
import { isForTyping } from "./typing-target.ts";

interface Place {
  /** Null when it had left the page before another one got the focus: it would keep its whole screen in memory. */
  control: HTMLElement | null;
  /** From the inside out, as they were when it got the focus. */
  around: readonly HTMLElement[];
  x: number;
  y: number;
}

const DIALOGS = "[role=dialog], [role=alertdialog]";
/** Nothing that a second press of the same key would regret, and no field that answers the focus with a list. */
const HARMLESS =
  ":is(a[href], button, [role=button]):not([tabindex='-1'], .hvk-button--danger, [role=combobox])";
/** Whoever took the control away may know a better place, and goes first. */
const PATIENCE_MS = 60;
const MOST_REMEMBERED = 30;

/** Where the keyboard was, the last one first. */
let places: Place[] = [];

/** Back to the field in which somebody wrote last, before a press elsewhere. */
export function writeOn(): void {
  // A question gives the keyboard back to what was pressed, and that comes first.
  setTimeout(() => {
    const field = places.find(({ control }) => control?.isConnected && isForTyping(control))?.control;
    if (field && isUsable(field)) field.focus({ preventScroll: true });
  });
}

/** Answers its own undo. */
export function keepKeyboardPlace(): () => void {
  places = [];
  let isHeld = false;
  let timer: ReturnType<typeof setTimeout> | undefined;

  const remember = ({ target }: Event): void => {
    if (!(target instanceof HTMLElement)) return;
    const earlier = places.filter(({ control }) => control !== target).map(withoutWhatLeft);
    places = [placeOf(target), ...earlier].slice(0, MOST_REMEMBERED);
    isHeld = true;
  };
  const handOn = (): void => {
    timer = undefined;
    if (!isHeld || document.activeElement !== document.body) return;
    isHeld = false;
    heirOf(places)?.focus({ preventScroll: true });
    places = places.filter(({ control }) => control?.isConnected);
  };
  const removals = new MutationObserver(() => {
    if (isHeld && places[0]?.control?.isConnected === false) timer ??= setTimeout(handOn, PATIENCE_MS);
  });
  // Who scrolls a long list, or presses on bare paper, has let go of the place.
  const letGo = (): void => void (isHeld = false);
  const hold = (): void => void (isHeld = document.activeElement === places[0]?.control);

  const events = { focusin: remember, wheel: letGo, click: hold, keydown: hold };
  for (const [name, listener] of Object.entries(events)) {
    document.addEventListener(name, listener, { capture: true, passive: true });
  }
  removals.observe(document.body, { childList: true, subtree: true });
  return () => {
    clearTimeout(timer);
    removals.disconnect();
    for (const [name, listener] of Object.entries(events)) document.removeEventListener(name, listener, true);
  };
}

function placeOf(control: HTMLElement): Place {
  const around: HTMLElement[] = [];
  for (let parent = control.parentElement; parent; parent = parent.parentElement) around.push(parent);
  return { control, around, ...middleOf(control) };
}

function withoutWhatLeft({ control, around, ...middle }: Place): Place {
  return {
    control: control?.isConnected ? control : null,
    around: around.filter((element) => element.isConnected),
    ...middle,
  };
}

function middleOf(element: Element): { x: number; y: number } {
  const { left, top, width, height } = element.getBoundingClientRect();
  return { x: left + width / 2, y: top + height / 2 };
}

/** `places` begins with the one that was lost. */
function heirOf(places: readonly Place[]): HTMLElement | undefined {
  const screen =
    [...document.querySelectorAll<HTMLElement>(DIALOGS)].at(-1) ?? document.getElementById("main");
  if (!screen) return undefined;
  // What floats over the screen has no neighbours: its place is the one from which it was reached.
  const place = places.find(({ control, around }) => control === screen || around.includes(screen));
  if (!place || place.control === screen) return screen;
  const gone = place.around.findLast((element) => !element.isConnected) ?? place.control;
  const opener = places
    .slice(places.indexOf(place))
    .find(
      ({ control, around }) =>
        control?.isConnected || !(control === gone || around.some((element) => element === gone)),
    )?.control;
  if (opener && opener !== screen && screen.contains(opener) && isUsable(opener)) return opener;
  return nearestTo(place, screen) ?? screen;
}

function nearestTo({ around, x, y }: Place, screen: HTMLElement): HTMLElement | undefined {
  for (const element of around.filter((one) => screen.contains(one))) {
    const [nearest] = [...element.querySelectorAll<HTMLElement>(HARMLESS)]
      .filter(isUsable)
      .map((control) => ({ control, at: middleOf(control) }))
      .toSorted(
        (one, other) => Math.hypot(one.at.x - x, one.at.y - y) - Math.hypot(other.at.x - x, other.at.y - y),
      );
    if (nearest) return nearest.control;
  }
  return undefined;
}

function isUsable(control: HTMLElement): boolean {
  return !control.matches(":disabled") && !control.closest("[inert]") && control.getClientRects().length > 0;
}
