// @vitest-environment happy-dom
import { expect, onTestFinished, test } from "vitest";

import { keepSecondPressesOnTheirScreen } from "./second-press.ts";

test("a double click opens one page, and two quick presses of Back go back twice", async () => {
  onTestFinished(keepSecondPressesOnTheirScreen());
  const heard: string[] = [];
  const button = (name: string) => {
    const made = document.body.appendChild(document.createElement("button"));
    onTestFinished(() => made.remove());
    made.addEventListener("click", () => {
      heard.push(name);
      // The count makes every address different, so each press that is heard also changes the
      // screen.
      location.hash = `#/${name}/${heard.length}`;
    });
    return made;
  };
  const press = (on: HTMLElement, detail: number, madeAt = performance.now()) => {
    const event = new MouseEvent("click", { detail, bubbles: true, cancelable: true });
    on.dispatchEvent(Object.defineProperty(event, "timeStamp", { value: madeAt }));
  };

  const card = button("card");
  press(card, 1);
  // A moment at which the card still stood. A press stamped with it counts as made before the card
  // went.
  const beforeThePage = performance.now();
  card.remove();
  const link = button("link");
  // Swallowed: the count is 2, the card has left the document and the address has changed.
  press(link, 2);
  // Removals are reported after the running code, so the observer needs this pause to note when
  // the card went.
  await Promise.resolve();
  // Nothing had happened yet, and it was pressed again.
  press(link, 1, beforeThePage);
  // Made after the card went and with a count of 1, so it is a fresh press and gets through.
  press(link, 1);
  const back = button("back");
  press(back, 1);
  // Heard although the address changed after the first press, because this button is still in the
  // document.
  press(back, 2);
  expect(heard).toEqual(["card", "link", "back", "back"]);
});

test("each quick press of Next turns a page, though every page has a Next of its own", () => {
  onTestFinished(keepSecondPressesOnTheirScreen());
  const turned: number[] = [];
  for (const page of [1, 2, 3]) {
    const next = document.body.appendChild(document.createElement("a"));
    next.textContent = "Next";
    next.addEventListener("click", () => {
      turned.push(page);
      location.hash = `#/chapters/${page}`;
    });
    // The count rises to 2 and 3 while the earlier link is gone; only the equal text "Next" lets
    // these presses through.
    next.dispatchEvent(new MouseEvent("click", { detail: page, bubbles: true, cancelable: true }));
    next.remove();
  }
  expect(turned).toEqual([1, 2, 3]);
});
