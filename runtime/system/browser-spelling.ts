/**
 * The browser's own spell checker. Its dictionaries must lie in its profile, and it fetches none itself
 * here. Its words and languages can be changed while it runs only by a part of the browser; so a small
 * extension, with nothing in it but the right to do so, is loaded for that and taken out again. Nobody
 * but the debugging pipe can speak with it.
 */
import { createHash } from "node:crypto";
import { mkdir, readFile, rename, stat, writeFile } from "node:fs/promises";
import { join } from "node:path";

import type { DevTools } from "../devtools.ts";
import type { Spelling } from "../system-types.ts";
import { dictionaryFileOf, SPELLING_LANGUAGES } from "./dictionary-files.ts";

/** The browser derives the extension's id from this name alone, wherever its folder lies. */
const HELPER_KEY = Buffer.from("halvek spelling helper");
const HELPER_ID = createHash("sha256")
  .update(HELPER_KEY)
  .digest("hex")
  .slice(0, 32)
  .replaceAll(/./g, (digit) => String.fromCharCode(97 + Number.parseInt(digit, 16)));
const HELPER_MANIFEST = {
  manifest_version: 3,
  name: "Spelling",
  version: "1",
  key: HELPER_KEY.toString("base64"),
  permissions: ["languageSettingsPrivate", "settingsPrivate"],
};
const AWAKE = { background: { service_worker: "worker.js" } };

const DICTIONARY_PATIENCE_MS = 500;
const HELPER_PATIENCE_MS = 10_000;
const HELPER_ANSWER_MS = 700;
const HELPER_IDLE_MS = 10_000;

export class BrowserSpelling implements Spelling {
  /** The browser keeps them; nobody else adds any while it runs. */
  private learnt = new Set<string>();
  private dictionaryAddress: string | undefined;
  private chosen: readonly string[] = [];
  /** The languages that the browser was started with. */
  private prepared: readonly string[] | undefined;
  private bringing: Promise<unknown> = Promise.resolve();
  private profileFolder: string | undefined;
  private devTools: DevTools | undefined;
  private helper: Promise<Run> | undefined;
  private helperIsIdle: NodeJS.Timeout | undefined;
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

  async setLanguages(languages: readonly string[]): Promise<void> {
    this.chosen = [...languages];
    if (!this.devTools) return;
    await this.bringDictionaries();
    await this.ask(async (run) => {
      // The checker looks for a missing file only when a language is new to it.
      for (const value of [[], this.chosen]) await run(setting("spellcheck.dictionaries", value));
      await run(setting("browser.enable_spellchecking", true));
    });
  }

  async words(): Promise<readonly string[]> {
    return [...this.learnt];
  }

  async addWord(word: string): Promise<boolean> {
    if (!this.devTools) return false;
    const text = JSON.stringify(word);
    await this.ask((run) => run(`chrome.languageSettingsPrivate.addSpellcheckWord(${text})`));
    this.learnt.add(word);
    return true;
  }

  /** What the browser must be started with. No other extension gets in with them. */
  switches(profileFolder: string): readonly string[] {
    return [
      `--disable-extensions-except=${helperFolder(profileFolder)}`,
      "--enable-unsafe-extension-debugging",
      `--allowlisted-extension-id=${HELPER_ID}`,
    ];
  }

  /** Must be done before the browser starts. The languages themselves go into its preferences. */
  async prepare(profileFolder: string): Promise<void> {
    this.profileFolder = profileFolder;
    this.prepared = this.chosen;
    const folder = helperFolder(profileFolder);
    await mkdir(folder, { recursive: true });
    // The browser loads it at its start. Without a worker that costs no process, and so no time.
    await writeFile(join(folder, "manifest.json"), JSON.stringify(HELPER_MANIFEST));
    await writeFile(join(folder, "worker.js"), "");
    this.learnt = new Set(await readLearntWords(profileFolder));
    // One that must come from afar does not hold up the window; `attach` sets its language once it is here.
    const inTime = await Promise.race([this.bringDictionaries(), after(DICTIONARY_PATIENCE_MS)]);
    if (!inTime) this.prepared = undefined;
  }

  attach(devTools: DevTools): void {
    this.devTools = devTools;
    if (this.chosen === this.prepared) return;
    // Somebody chose while the browser was starting, or a dictionary is still on its way.
    this.setLanguages(this.chosen).catch((error: unknown) => {
      console.warn("[runtime] the spelling language could not be set:", error);
    });
  }

  /** The browser has ended. */
  detach(): void {
    this.devTools = undefined;
    this.helper = undefined;
    clearTimeout(this.helperIsIdle);
  }

  /** After all that is on its way already, so that nothing is fetched twice. */
  private bringDictionaries(): Promise<true> {
    const brought = this.bringing.then(() => this.bringMissing()).then(() => true as const);
    this.bringing = brought;
    return brought;
  }

  /** A language without its dictionary is not checked; that is no reason to do without the others. */
  private async bringMissing(): Promise<void> {
    const { dictionaryAddress, profileFolder } = this;
    if (dictionaryAddress === undefined || profileFolder === undefined) return;
    const folder = join(profileFolder, "Dictionaries");
    for (const language of this.chosen) {
      const name = dictionaryFileOf(language);
      if (name === undefined || (await exists(join(folder, name)))) continue;
      try {
        const answer = await fetch(new URL(name, dictionaryAddress));
        if (!answer.ok) continue;
        await mkdir(folder, { recursive: true });
        const unfinished = join(folder, `${name}.part`);
        await writeFile(unfinished, new Uint8Array(await answer.arrayBuffer()));
        await rename(unfinished, join(folder, name));
      } catch (error) {
        console.warn(`[runtime] the dictionary ${name} could not be brought:`, error);
      }
    }
  }

  private async ask<Answer>(work: (run: Run) => Promise<Answer>): Promise<Answer> {
    this.inUse++;
    clearTimeout(this.helperIsIdle);
    try {
      this.helper ??= this.loadHelper();
      return await work(await this.helper);
    } catch (error) {
      // The next question begins with a new one.
      this.helper = undefined;
      throw error;
    } finally {
      if (--this.inUse === 0) {
        this.helperIsIdle = setTimeout(() => this.unloadHelper(), HELPER_IDLE_MS);
        this.helperIsIdle.unref();
      }
    }
  }

  private async loadHelper(): Promise<Run> {
    const { devTools, profileFolder } = this;
    if (!devTools || profileFolder === undefined) throw new Error("The browser is not running.");
    const folder = helperFolder(profileFolder);
    await writeFile(join(folder, "manifest.json"), JSON.stringify({ ...HELPER_MANIFEST, ...AWAKE }));
    await devTools.send("Extensions.loadUnpacked", { path: folder });
    const deadline = Date.now() + HELPER_PATIENCE_MS;
    while (Date.now() < deadline) {
      // A worker that starts may vanish once more, or never answer what reached it too early.
      const connected = connectToHelper(devTools).catch(() => undefined);
      const run = await Promise.race([connected, after(HELPER_ANSWER_MS)]);
      if (run) return run;
      await after(20);
    }
    throw new Error("The browser did not start its spelling helper.");
  }

  private unloadHelper(): void {
    this.helper = undefined;
    // Without it in the way, the browser needs no process for it.
    this.devTools?.send("Extensions.uninstall", { id: HELPER_ID }).catch(() => undefined);
  }
}

/** Evaluates an expression in the helper and answers its value. */
type Run = (expression: string) => Promise<unknown>;

/** Answers undefined while the helper is not ready. */
async function connectToHelper(devTools: DevTools): Promise<Run | undefined> {
  const { targetInfos } = (await devTools.send("Target.getTargets")) as { targetInfos: TargetInfo[] };
  const worker = targetInfos.find(({ type, url }) => type === "service_worker" && url.includes(HELPER_ID));
  if (!worker) return undefined;
  const { targetId } = worker;
  const { sessionId } = await devTools.send("Target.attachToTarget", { targetId, flatten: true });
  const session = devTools.session(String(sessionId));
  const run: Run = async (expression) => {
    const how = { awaitPromise: true, returnByValue: true };
    const answer = await session.send("Runtime.evaluate", { expression, ...how });
    const { result, exceptionDetails } = answer as unknown as Evaluation;
    if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
    return result.value;
  };
  const isReady = await run("typeof chrome === 'object' && 'languageSettingsPrivate' in chrome");
  return isReady ? run : undefined;
}

interface TargetInfo {
  readonly targetId: string;
  readonly type: string;
  readonly url: string;
}
interface Evaluation {
  readonly result: { readonly value?: unknown };
  readonly exceptionDetails?: {
    readonly text: string;
    readonly exception?: { readonly description?: string };
  };
}

function helperFolder(profileFolder: string): string {
  return join(profileFolder, "Spelling helper");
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
