import { setTimeout as wait } from "node:timers/promises";
import { join } from "node:path";
import { afterAll, beforeAll, describe, expect, test } from "vitest";

import type { AppWindow } from "./index.ts";
import type { PageWindow } from "./page-window.ts";
import { startTestDesktop } from "./testing/test-desktop.ts";
import type { TestDesktop } from "./testing/test-desktop.ts";
import { hasVirtualScreen, startVirtualScreen } from "./testing/virtual-screen.ts";
import type { VirtualScreen } from "./testing/virtual-screen.ts";

// On a busy machine a key may come before the window that it is meant for.
describe.skipIf(!hasVirtualScreen())("on a screen", { retry: 2 }, () => {
  let screen: VirtualScreen;
  let desktop: TestDesktop;
  let window: AppWindow;

  beforeAll(async () => {
    screen = await startVirtualScreen();
    desktop = await startTestDesktop();
    window = await desktop.open();
    await screen.untilFocused("Test");
  });
  afterAll(async () => {
    await desktop.stop();
  });

  test("every window opens in the size asked for, whatever the last one was", async () => {
    const size = (of: AppWindow) => desktop.run(of, () => [innerWidth, innerHeight]);
    expect(await size(window)).toEqual([800, 600]);
    const second = await desktop.open();
    expect(await size(second)).toEqual([800, 600]);
    second.destroy();
  });

  // A second try would find the browser's settings where the first one has put them.
  test("nothing covers the window while the spelling learns a word", { retry: 0 }, async () => {
    await desktop.run(window, () => void (document.documentElement.style.background = "#ff0123"));
    const seen = () => screen.count(0xff0123);
    await expect.poll(seen).toBe(800 * 600);
    let isLearnt = false;
    const learning = desktop.spelling.addWord("Merrowhythe").finally(() => (isLearnt = true));
    let least = Infinity;
    while (!isLearnt) least = Math.min(least, await seen());
    expect(await learning).toBe(true);
    expect(least).toBe(800 * 600);
  });

  let questions = 0;
  /** Each has a title of its own, for the window of the last one may still have the focus. */
  const newQuestion = () => ({
    title: `Save your changes? ${++questions}`,
    message: "You have <b>changes</b>.",
    buttons: ["Save", "Discard", "Keep editing"],
    defaultIndex: 0,
    cancelIndex: 2,
  });

  test("a message box is answered by keyboard, and closing it means no", async () => {
    const answers = [];
    for (const answer of [
      () => screen.press("Return"),
      () => screen.press("Tab", "Return"),
      () => screen.press("Escape"),
      (title: string) => screen.closeWindow(title),
    ]) {
      const question = newQuestion();
      const asked = desktop.dialogs.showMessage(question);
      await screen.untilFocused(question.title);
      await screen.untilPainted();
      // A key that comes before the box is ready is lost, and the box would stand in the way of every later test.
      let pressed: number | undefined;
      while (pressed === undefined) {
        await answer(question.title);
        pressed = await Promise.race([asked, wait(5000, undefined)]);
      }
      answers.push(pressed);
    }
    expect(answers).toEqual([0, 1, 2, 2]);
  });

  test("a question about a window stands in it, and the page takes no input until it is answered", async () => {
    await screen.untilFocused("Test");
    await desktop.run(window, () => {
      document.body.innerHTML = "<input>";
      document.querySelector("input")?.focus();
    });
    const answers = [];
    for (const keys of [
      ["a", "Return"],
      ["a", "Tab", "space"],
      ["Left", "Escape"],
    ]) {
      const asked = desktop.dialogs.showMessage(newQuestion(), window);
      await expect
        .poll(() => desktop.run(window, () => document.documentElement.lastElementChild?.shadowRoot !== null))
        .toBe(true);
      await screen.press(...keys);
      answers.push(await asked);
    }
    expect(answers).toEqual([0, 1, 2]);
    await screen.press("b");
    await expect.poll(() => desktop.run(window, () => document.querySelector("input")?.value)).toBe("b");
  });

  test("a page that is too busy to ask is asked about in a window of its own", async () => {
    void desktop.run(window, () => {
      for (const end = Date.now() + 8000; Date.now() < end;);
    });
    const question = newQuestion();
    const asked = desktop.dialogs.showMessage(question, window);
    await screen.untilFocused(question.title);
    await screen.untilPainted();
    await screen.closeWindow(question.title);
    expect(await asked).toBe(2);
    await desktop.run(window, () => "free again");
  });

  test("a browser that crashed comes back with the next reload", async () => {
    const gone = new Promise((done) => window.on("page-gone", done));
    await (window as PageWindow).targetSession?.send("Browser.crash").catch(() => undefined);
    expect(await gone).toEqual({ reason: "crashed" });
    expect(window.isDestroyed()).toBe(false);
    const again = desktop.nextPage(window);
    window.reload();
    await again;
    expect(await desktop.run(window, () => "here")).toBe("here");
    await screen.untilFocused("Test");
  });

  test("a menu of our own replaces a word and edits the text, and all of it can be undone", async () => {
    await desktop.run(window, () => {
      document.body.innerHTML =
        "<textarea style='position: fixed; inset: 0; font-size: 40px'>teh book</textarea>";
      document.querySelector("textarea")?.focus();
    });
    const rows = [
      { label: "the" },
      { label: "none", disabled: true },
      "separator",
      { label: "Cut" },
    ] as const;
    const asked: unknown[] = [];
    let answered: (row: number | null) => void = () => undefined;
    window.on("context-menu", (place) => {
      asked.push(place);
      void window.showMenu(rows).then((row) => answered(row));
    });
    const open = async () => {
      await screen.rightClick("Test", { x: 20, y: 30 });
      await expect
        .poll(() => desktop.run(window, () => document.querySelectorAll("[popover]").length))
        .toBe(1);
    };
    const choose = async (...keys: string[]) => {
      const answer = new Promise((done) => (answered = done));
      await open();
      await screen.press(...keys);
      return answer;
    };
    const text = () => desktop.run(window, () => document.querySelector("textarea")?.value);

    expect(await choose("Down", "Return")).toBe(0);
    expect(asked).toEqual([{ editable: true, selection: "", word: "teh" }]);
    window.replaceWord("the");
    await expect.poll(text).toBe("the book");
    expect([await choose("Down", "Down", "Return"), await choose("Escape")]).toEqual([3, null]);

    await open();
    await screen.press("Up");
    const heard = async () =>
      JSON.stringify(await (window as PageWindow).targetSession?.send("Accessibility.getFullAXTree"));
    await expect.poll(heard).toMatch(/"assertive"[^]*"Cut"/);
    await screen.press("Escape");

    window.edit("selectAll");
    window.edit("cut");
    await expect.poll(text).toBe("");
    window.edit("paste");
    window.edit("paste");
    await expect.poll(text).toBe("the bookthe book");
    await screen.press("ctrl+z", "ctrl+z", "ctrl+z", "ctrl+z");
    await expect.poll(text).toBe("teh book");
  });

  test("where the system has no picker, a file is chosen in a window of our own", async () => {
    const asked = desktop.dialogs.showOpen(
      { choose: "file", title: "Which?", startIn: desktop.folder },
      window,
    );
    await screen.untilFocused("Which?");
    await screen.untilPainted();
    await screen.press("p", "Return");
    await screen.untilPainted();
    await screen.press("Down", "Return");
    expect(await asked).toEqual([join(desktop.folder, "page/index.html")]);
  });

  test("a new folder that was named and not yet made is the one that is taken", async () => {
    const asked = desktop.dialogs.showOpen(
      { choose: "folder", title: "Where?", startIn: desktop.folder, canCreateFolder: true },
      window,
    );
    await screen.untilFocused("Where?");
    await screen.untilPainted();
    await screen.press("Tab", "Tab", "Tab", "space", "m", "e", "Tab", "Tab", "space");
    expect(await asked).toEqual([join(desktop.folder, "me")]);
  });

  test("the browser's own keys do nothing, and reach the page's scripts unspent", async () => {
    await screen.untilFocused("Test");
    await desktop.run(window, () => {
      document.body.innerHTML = "<input>";
      const field = document.querySelector("input")!;
      field.focus();
      const heard: KeyboardEvent[] = [];
      field.addEventListener("keydown", (event) => event.key === "f" && event.stopPropagation());
      addEventListener("keydown", (event) => event.key === "p" && (field.value += event.defaultPrevented));
      addEventListener("keydown", (event) => event.key.length === 1 && heard.push(event), { capture: true });
      Object.assign(globalThis, { heard });
    });
    await screen.press("ctrl+p", "ctrl+f", "x");
    await expect.poll(() => desktop.run(window, () => document.querySelector("input")?.value)).toBe("falsex");
    const prevented = await desktop.run(window, () =>
      (Reflect.get(globalThis, "heard") as KeyboardEvent[]).map((event) => event.defaultPrevented),
    );
    expect(prevented).toEqual([true, true, false]);
  });

  test("F11 fills the screen, and gives the window its size back", async () => {
    for (const height of [1200, 600]) {
      await screen.press("F11");
      await expect.poll(() => desktop.run(window, () => outerHeight)).toBe(height);
    }
  });

  test("a busy page says what it makes of the last key before the application is asked to close", async () => {
    const heard: string[] = [];
    const forget = desktop.messages.listen("typed", () => void heard.push("typed"));
    const undo = window.on("close", (event) => {
      heard.push("close");
      event.preventDefault();
    });
    await screen.untilFocused("Test");
    await desktop.run(window, () => {
      const { port1, port2 } = new MessageChannel();
      port1.onmessage = () => port.send("typed", []);
      const beBusy = () => {
        for (const end = Date.now() + 1500; Date.now() < end;);
        port2.postMessage(null);
      };
      addEventListener("keydown", beBusy, { once: true });
    });
    await screen.press("x");
    await screen.closeWindow("Test");
    await expect.poll(() => heard, { timeout: 10_000 }).toEqual(["typed", "close"]);
    forget();
    undo();
  });

  test("the close button asks the application, and never the page", async () => {
    let asked = 0;
    const undo = window.on("close", (event) => {
      asked++;
      event.preventDefault();
    });
    // The page's own scripts hold too, as they do while they have unsaved changes.
    await desktop.run(window, () => void (onbeforeunload = (event) => event.preventDefault()));
    for (const times of [1, 2]) {
      await screen.closeWindow("Test");
      await expect.poll(() => asked).toBe(times);
    }
    expect(window.isDestroyed()).toBe(false);
    expect(await desktop.run(window, () => "still here")).toBe("still here");

    // Once all is saved, nothing is left to ask about.
    await desktop.run(window, () => void (onbeforeunload = null));
    const loadedAnew = desktop.nextPage(window);
    window.reload();
    await loadedAnew;

    undo();
    const closed = new Promise((done) => window.on("closed", done));
    await screen.closeWindow("Test");
    await closed;
    expect(await desktop.ended).toBe(0);
  });
});
