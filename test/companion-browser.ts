/** A plain browser, as a player has one: no Tavro behind it, and a profile of its own for each person. */
import { createHash, X509Certificate } from "node:crypto";
import { readFile } from "node:fs/promises";

import { chromium, type Page } from "playwright-core";

import type { Platform } from "../runtime/application-types.ts";
import { findBrowser } from "../runtime/find-browser.ts";
import type { StandIns } from "./services/frame/stand-ins.ts";

export interface Phone {
  page: Page;
  /** Has the page read its table now, as it does when the network comes back, in place of waiting for its timer. */
  look(): Promise<void>;
  /** Looks again and again until that is on the page. */
  sees(text: string | RegExp): Promise<void>;
  tab(name: string): Promise<void>;
  press(name: string): Promise<void>;
  signIn(person: { email: string; password: string }): Promise<void>;
}

export async function openPlainBrowser({ env }: StandIns) {
  const { publicKey } = new X509Certificate(await readFile(env["NODE_EXTRA_CA_CERTS"]!));
  const trusted = createHash("sha256")
    .update(publicKey.export({ type: "spki", format: "der" }))
    .digest("base64");
  const executablePath = findBrowser({ platform: process.platform as Platform, env: process.env })!;
  const args = ["--no-sandbox", `--ignore-certificate-errors-spki-list=${trusted}`];
  const browser = await chromium.launch({ executablePath, args });

  async function phone(): Promise<Phone> {
    const viewport = { width: 390, height: 844 };
    const page = await browser.newPage({ viewport, hasTouch: true, isMobile: true, colorScheme: "dark" });
    const look = () => page.evaluate(() => void dispatchEvent(new Event("online")));
    const press = (name: string) => page.getByRole("button", { name, exact: true }).tap();
    return {
      page,
      look,
      press,
      async sees(text) {
        const shown = page.getByText(text).filter({ visible: true }).first();
        for (const end = Date.now() + 20_000; !(await shown.isVisible()); await look()) {
          if (Date.now() > end)
            throw new Error(`${text} never came. The page says:\n${await page.innerText("body")}`);
          await shown.waitFor({ timeout: 250 }).catch(() => undefined);
        }
      },
      tab: (name) => page.locator(".hvk-tabbar a", { hasText: name }).tap(),
      async signIn({ email, password }) {
        await page.getByLabel("Email", { exact: true }).fill(email);
        await page.getByLabel("Password").fill(password);
        await press("Sign in");
      },
    };
  }

  return { phone, [Symbol.asyncDispose]: () => browser.close() };
}

/** The middle of a cell of the player’s map, which has eight by six. */
export async function centreOf(page: Page, cx: number, cy: number) {
  await page.getByTestId("player-map").scrollIntoViewIfNeeded();
  const { x, y, width, height } = (await page.getByTestId("player-map").boundingBox())!;
  return { x: x + ((cx + 0.5) * width) / 8, y: y + ((cy + 0.5) * height) / 6 };
}

/** With a finger, which would scroll the map if the piece let it. */
export async function dragPiece(
  { page }: Phone,
  from: [number, number],
  to: [number, number],
): Promise<void> {
  const touch = await page.context().newCDPSession(page);
  const [start, end] = [await centreOf(page, ...from), await centreOf(page, ...to)];
  await touch.send("Input.dispatchTouchEvent", { type: "touchStart", touchPoints: [start] });
  await touch.send("Input.dispatchTouchEvent", { type: "touchMove", touchPoints: [end] });
  await page.locator(`[data-testid=player-drag-ghost][data-cell="${to.join(",")}"]`).waitFor();
  await touch.send("Input.dispatchTouchEvent", { type: "touchEnd", touchPoints: [] });
}

/** Where the pieces stand that this player sees. */
export const cellsOn = ({ page }: Phone) =>
  page.getByTestId("player-token").evaluateAll((pieces) => pieces.map((piece) => piece.dataset["cell"]));

/** What axe-core finds serious or worse, in the dark and in the light. Only the colours differ between them. */
export async function seriousFaultsOf(page: Page): Promise<string[]> {
  if (!(await page.evaluate(() => "axe" in window)))
    await page.evaluate(await readFile("node_modules/axe-core/axe.min.js", "utf8"));
  const faults: string[] = [];
  for (const colorScheme of ["light", "dark"] as const) {
    await page.emulateMedia({ colorScheme, reducedMotion: "reduce" });
    await page.locator(`html[data-theme-mode=${colorScheme}]`).waitFor();
    faults.push(
      ...(await page.evaluate<string[]>(
        `Promise.allSettled(document.getAnimations().filter((one) => one instanceof CSSTransition).map((one) => one.finished))
          .then(() => axe.run({ preload: false, resultTypes: ["violations"], ${colorScheme === "light" ? 'runOnly: ["color-contrast"]' : ""} }))
          .then(({ violations }) => violations.filter(({ impact }) => impact === "serious" || impact === "critical"))
          .then((found) => found.map(({ id, nodes }) => "${colorScheme} " + id + ": " + nodes[0].html))`,
      )),
    );
  }
  return faults;
}

/** A second of a low hum, as a WAV file. */
export function humming(): Buffer {
  const samples = Buffer.from(
    Array.from({ length: 8000 }, (_, at) => 128 + Math.round(8 * Math.sin(at / 8))),
  );
  const head = Buffer.from("RIFF....WAVEfmt \x10\0\0\0\x01\0\x01\0........\x01\0\x08\0data....", "latin1");
  for (const [at, value] of [
    [4, 36 + samples.length],
    [24, 8000],
    [28, 8000],
    [40, samples.length],
  ] as const)
    head.writeUInt32LE(value, at);
  return Buffer.concat([head, samples]);
}
