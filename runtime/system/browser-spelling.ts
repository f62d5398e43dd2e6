/**
 * The browser's own spell checker. Its dictionaries must lie in its profile, and it fetches none itself
 * here. Names are taught to the open pages. While the browser runs, only its settings can change what it keeps, which
 * is its languages and the person's own words; so their page is opened for that, minimised, and closed again.
 */
import { mkdir, readFile, rename, stat, writeFile } from "node:fs/promises";
import { join } from "node:path";

import type { Browser, Target } from "../browser.ts";
import type { DevToolsSession } from "../devtools.ts";
import type { Spelling } from "../system-types.ts";
import { dictionaryFileOf, SPELLING_LANGUAGES } from "./dictionary-files.ts";

const DICTIONARY_PATIENCE_MS = 500;
const SETTINGS_PATIENCE_MS = 10_000;
/** Long enough for the next of several words. */
const SETTINGS_IDLE_MS = 100;
/** While the browser learns words for good, it takes no keys. */
const WORDS_AT_ONCE = 10;
const PAUSE_MS = 10;
/** A page takes no more. */
const MOST_NAMES = 20_000;

type RunningBrowser = Pick<Browser, "openSettings" | "closeTarget" | "shownPages">;

export class BrowserSpelling implements Spelling {
  /** The browser keeps them; nobody else adds any while it runs. */
  private learnt = new Set<string>();
  /** The open pages know them, and nothing keeps them. */
  private readonly names = new Set<string>();
  private dictionaryAddress: string | undefined;
  private chosen: readonly string[] = [];
  /** The languages that the browser was started with. */
  private prepared: readonly string[] | undefined;
  private bringing: Promise<unknown> = Promise.resolve();
  private profileFolder: string | undefined;
  private browser: RunningBrowser | undefined;
  private settings: Promise<Target> | undefined;
  private settingsAreIdle: NodeJS.Timeout | undefined;
  private inUse = 0;

  useDictionaries(address: string): void {
    this.dictionaryAddress = address;
  }

  availableLanguages(): readonly string[] {
    return SPELLING_LANGUAGES;
  }

  languages(): readonly string[] {
    return this.chosen;
  }

  async setLanguages(languages: readonly string[]): Promise<boolean> {
    if (this.browser && !(await this.bringDictionaries(languages))) return false;
    this.chosen = [...languages];
    if (!this.browser) return true;
    await this.ask(async (run) => {
      // The checker looks for a missing file only when a language is new to it.
      for (const value of [[], languages]) await run(setting("spellcheck.dictionaries", value));
      await run(setting("browser.enable_spellchecking", true));
    });
    return true;
  }

  async words(): Promise<readonly string[]> {
    return [...this.learnt, ...this.names];
  }

  async addWord(word: string): Promise<boolean> {
    if (!this.browser) return false;
    await this.ask((run) => run(`chrome.languageSettingsPrivate.addSpellcheckWord(${JSON.stringify(word)})`));
    this.learnt.add(word);
    return true;
  }

  async addNames(names: readonly string[]): Promise<number> {
    const taken = names.slice(0, MOST_NAMES - this.names.size);
    for (const name of taken) this.names.add(name);
    if (await this.tellPages("addWords", taken)) return taken.length;
    // The pages of an older browser know no words of their own.
    for (const name of taken) this.names.delete(name);
    let added = 0;
    for (let at = 0; at < taken.length; at += WORDS_AT_ONCE) {
      const learnt = taken.slice(at, at + WORDS_AT_ONCE).map((name) => this.addWord(name));
      added += (await Promise.all(learnt)).filter(Boolean).length;
      await after(PAUSE_MS);
    }
    return added;
  }

  forgetNames(): void {
    void this.tellPages("removeWords", [...this.names]);
    this.names.clear();
  }

  /** Answers false when there is no page that can be told words. */
  private async tellPages(change: "addWords" | "removeWords", words: readonly string[]): Promise<boolean> {
    const dictionary = "document.spellCheckCustomDictionary";
    const tell = `${dictionary} ? (${dictionary}.${change}(${JSON.stringify(words)}), true) : false`;
    const pages = this.browser?.shownPages() ?? [];
    // One that closes just now needs no words.
    const answers = await Promise.all(pages.map(({ session }) => evaluate(session, tell).catch(() => true)));
    return answers.includes(true);
  }

  /** Must be done before the browser starts. The languages themselves go into its preferences. */
  async prepare(profileFolder: string): Promise<void> {
    this.profileFolder = profileFolder;
    this.prepared = this.chosen;
    this.learnt = new Set(await readLearntWords(profileFolder));
    // One that must come from afar does not hold up the window; `attach` sets its language once it is here.
    const brought = this.bringDictionaries(this.chosen);
    const inTime = await Promise.race([brought.then(() => true), after(DICTIONARY_PATIENCE_MS)]);
    if (!inTime) this.prepared = undefined;
  }

  attach(browser: RunningBrowser): void {
    this.browser = browser;
    if (this.chosen === this.prepared) return;
    // Somebody chose while the browser was starting, or a dictionary is still on its way.
    this.setLanguages(this.chosen).catch((error: unknown) => {
      console.warn("[runtime] the spelling language could not be set:", error);
    });
  }

  /** The browser has ended. */
  detach(): void {
    this.browser = undefined;
    this.settings = undefined;
    clearTimeout(this.settingsAreIdle);
  }

  /** After all that is on its way already, so that nothing is fetched twice. Answers whether all are there. */
  private bringDictionaries(languages: readonly string[]): Promise<boolean> {
    const brought = this.bringing.then(() => this.bringMissing(languages));
    this.bringing = brought;
    return brought;
  }

  private async bringMissing(languages: readonly string[]): Promise<boolean> {
    const { dictionaryAddress, profileFolder } = this;
    if (dictionaryAddress === undefined || profileFolder === undefined) return true;
    const folder = join(profileFolder, "Dictionaries");
    let areThere = true;
    for (const language of languages) {
      const name = dictionaryFileOf(language);
      if (name === undefined || (await exists(join(folder, name)))) continue;
      try {
        const answer = await fetch(new URL(name, dictionaryAddress));
        if (!answer.ok) throw new Error(`the answer was ${answer.status}`);
        await mkdir(folder, { recursive: true });
        const unfinished = join(folder, `${name}.part`);
        await writeFile(unfinished, new Uint8Array(await answer.arrayBuffer()));
        await rename(unfinished, join(folder, name));
      } catch (error) {
        areThere = false;
        console.warn(`[runtime] the dictionary ${name} could not be brought:`, error);
      }
    }
    return areThere;
  }

  private async ask<Answer>(work: (run: Run) => Promise<Answer>): Promise<Answer> {
    this.inUse++;
    clearTimeout(this.settingsAreIdle);
    try {
      this.settings ??= this.openSettings();
      const { session } = await this.settings;
      return await work((expression) => evaluate(session, expression));
    } catch (error) {
      // The next question begins with a new page.
      this.closeSettings();
      throw error;
    } finally {
      if (--this.inUse === 0) this.settingsAreIdle = setTimeout(() => this.closeSettings(), SETTINGS_IDLE_MS);
    }
  }

  private async openSettings(): Promise<Target> {
    const { browser } = this;
    if (!browser) throw new Error("The browser is not running.");
    const target = await browser.openSettings();
    for (
      const deadline = performance.now() + SETTINGS_PATIENCE_MS;
      performance.now() < deadline;
      await after(10)
    ) {
      // Its first document is an empty one, which the settings replace.
      const isReady = evaluate(target.session, "typeof chrome.languageSettingsPrivate === 'object'");
      if (await isReady.catch(() => false)) return target;
    }
    browser.closeTarget(target.id);
    throw new Error("The browser did not open its settings.");
  }

  private closeSettings(): void {
    const { browser, settings } = this;
    this.settings = undefined;
    settings?.then(({ id }) => browser?.closeTarget(id)).catch(() => undefined);
  }
}

/** Evaluates an expression in the settings' page and answers its value. */
type Run = (expression: string) => Promise<unknown>;

async function evaluate(session: DevToolsSession, expression: string): Promise<unknown> {
  const how = { awaitPromise: true, returnByValue: true };
  const answer = await session.send("Runtime.evaluate", { expression, ...how });
  const { result, exceptionDetails } = answer as unknown as Evaluation;
  if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
  return result.value;
}

interface Evaluation {
  readonly result: { readonly value?: unknown };
  readonly exceptionDetails?: {
    readonly text: string;
    readonly exception?: { readonly description?: string };
  };
}

/** One word a line, and at the end a line with the checksum of all. */
async function readLearntWords(profileFolder: string): Promise<string[]> {
  const text = await readFile(join(profileFolder, "Default", "Custom Dictionary.txt"), "utf8").catch(
    () => "",
  );
  return text.split(/\r?\n/).filter((line) => line !== "" && !line.startsWith("checksum_v1 = "));
}

function setting(name: string, value: unknown): string {
  return `chrome.settingsPrivate.setPref(${JSON.stringify(name)}, ${JSON.stringify(value)}, "")`;
}

async function exists(path: string): Promise<boolean> {
  return stat(path).then(
    () => true,
    () => false,
  );
}

function after(milliseconds: number): Promise<undefined> {
  return new Promise((done) => setTimeout(() => done(undefined), milliseconds));
}
