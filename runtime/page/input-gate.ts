/** Answers how to keep the person's input from every other script, and how to let it through again. */
export function inputGate(hearHeld: (event: Event) => void = () => {}): (isHeld: boolean) => void {
  let isHeld = false;
  for (const type of INPUT_EVENTS) {
    const hold = (event: Event) => {
      if (!isHeld || !event.isTrusted) return;
      event.preventDefault();
      event.stopImmediatePropagation();
      hearHeld(event);
    };
    addEventListener(type, hold, { capture: true });
  }
  return (held) => void (isHeld = held);
}

/** Not those of scrolling: to listen to them would make it wait for us, always. */
const INPUT_EVENTS = [
  "keydown",
  "keypress",
  "keyup",
  "beforeinput",
  "paste",
  "contextmenu",
  "pointerdown",
  "pointerup",
  "mousedown",
  "mouseup",
  "click",
  "auxclick",
  "dblclick",
  "dragstart",
  "dragover",
  "drop",
];
