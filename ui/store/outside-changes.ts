import { UNREAD } from "../../common/persistence.ts";
import { bridge } from "../bridge/devadidov.ts";
import { lookForMissingFiles, useMissingFilesStore } from "./missing-files.ts";
import { readAgain, untilWhole } from "./whole-versions.ts";
import { useWorldStore } from "./world-store.ts";

/** A disk elsewhere in the network has a clock of its own. */
const CLOCKS_DIFFER_MS = 5 * 60_000;

const moment = () => ({ dateMs: Date.now(), runningMs: performance.now() });

/**
 * Another program may change the world's files at any time, and most do while the person is in that program: whoever comes
 * back to Tavro finds the files as they are now. Answers how to end it.
 */
export function followOutsideChanges(): () => void {
  /** When the world was last read, or looked at. */
  let seen = moment();
  /** How many files of entries the page does not show, as in a folder that is closed. They are no change. */
  let notShown = 0;
  const unsubscribe = useWorldStore.subscribe(({ path, loadGeneration }, before) => {
    if (loadGeneration === before.loadGeneration) return;
    seen = moment();
    if (path !== before.path) notShown = 0;
  });

  async function lookAgain(): Promise<void> {
    const { path, status, loadGeneration } = useWorldStore.getState();
    if (path === null || status !== "ready") return;
    const now = moment();
    // After the clock was set back, a change bears an earlier time than the look before it.
    const seenMs = Math.min(seen.dateMs, now.dateMs - (now.runningMs - seen.runningMs));
    const written = await bridge().worldWrittenSince(seenMs - CLOCKS_DIFFER_MS);
    // What Tavro saves meanwhile is shown by now.
    const { entries, ...world } = useWorldStore.getState();
    if (world.loadGeneration !== loadGeneration) return;
    // The person may have gone to put one back.
    if (useMissingFilesStore.getState().missing.size > 0) void lookForMissingFiles(entries);
    const shown = new Map(entries.map(({ relativePath, byteHash }) => [relativePath, byteHash]));
    const isAsShown =
      written.othersMs < seenMs &&
      written.entries - entries.length === notShown &&
      Object.entries(written.tokens).every(([file, token]) => shown.get(file) === (token ?? UNREAD));
    seen = now;
    if (isAsShown) return;
    await world.takeInChanges();
    notShown = written.entries - useWorldStore.getState().entries.length;
  }
  const onFocus = () =>
    void lookAgain().catch((error: unknown) => {
      // What the screens read while the files are away is not what is in them, so the next look takes in all.
      notShown = Number.NaN;
      // Whoever saves over such a change is stopped, and told then.
      console.warn("[devadidov] what other programs changed was not read:", error);
    });
  window.addEventListener("focus", onFocus);
  return () => {
    unsubscribe();
    window.removeEventListener("focus", onFocus);
  };
}

const LOOK_EVERY_MS = 3000;

/**
 * Whoever stays in Tavro has the entry that they open, and go on reading, as its file is by now: what they type into an older
 * text could only be saved over the newer one. Answers how to end it.
 */
export function followFile(type: string, id: string): () => void {
  const store = { get: useWorldStore.getState, set: useWorldStore.setState };
  async function look(): Promise<void> {
    const { status, getEntryById } = store.get();
    const row = status === "ready" ? getEntryById(id, type) : undefined;
    if (row) await readAgain(store, row);
    await untilWhole(store);
  }
  // A file that another program holds is looked at again soon.
  const lookIfSeen = () => void (document.hidden || look().catch(() => undefined));
  lookIfSeen();
  const timer = setInterval(lookIfSeen, LOOK_EVERY_MS);
  return () => clearInterval(timer);
}
