/**
 * Keeps the drafts of long texts cheaply. To copy a whole novel, and the file that it was opened from, takes longer than a
 * few frames, and it is done every second while somebody types. So the opened text is handed to the browser once, which
 * keeps it outside of the page, and after that only the part of the text that differs from it is copied.
 */
import type { DraftDatabase } from "./draft-database.ts";
import type { RecoveryDraft } from "./kept-drafts.ts";

/** In letters. */
const LONG_TEXT = 50_000;

interface ShortenedDraft extends Omit<RecoveryDraft, "base" | "body"> {
  base: { entry: RecoveryDraft["entry"]; body: Blob };
  /** Stands in the opened text from `start` to `end`. */
  body: { start: number; end: number; text: string };
}

export type StoredDraft = RecoveryDraft | ShortenedDraft;

export function withLongDrafts(database: DraftDatabase<StoredDraft>): DraftDatabase {
  let opened: { text: string; blob: Blob } | null = null;
  return {
    keys: () => database.keys(),
    remove: (key) => database.remove(key),
    async read(key) {
      const stored = await database.read(key);
      if (!stored || !isShortened(stored)) return stored;
      const text = await textOf(stored.base.body);
      const { start, end, text: changed } = stored.body;
      return {
        ...stored,
        base: { entry: stored.base.entry, body: text },
        body: text.slice(0, start) + changed + text.slice(end),
      };
    },
    async write(key, draft) {
      const { base, body } = draft;
      if (!base || base.body.length < LONG_TEXT) return database.write(key, draft);
      if (opened?.text !== base.body) opened = { text: base.body, blob: new Blob([base.body]) };
      try {
        await database.write(key, {
          ...draft,
          base: { entry: base.entry, body: opened.blob },
          body: changedPart(base.body, body),
        });
      } catch (error) {
        // What the browser could not keep of it while the disk was full is missing from it for good.
        opened = null;
        throw error;
      }
    },
  };
}

/** With the mark of its encoding, if it begins with one: the places are counted from there. */
async function textOf(blob: Blob): Promise<string> {
  return new TextDecoder("utf-8", { ignoreBOM: true }).decode(await blob.arrayBuffer());
}

function isShortened(draft: StoredDraft): draft is ShortenedDraft {
  return typeof draft.body !== "string";
}

/** Compared many letters at a time, for one by one a novel takes longer than a frame. */
const STRETCH = 4096;

function changedPart(before: string, after: string): ShortenedDraft["body"] {
  const shorter = Math.min(before.length, after.length);
  const isAlike = (start: number, end: number, shift: number) =>
    before.slice(start, end) === after.slice(start + shift, end + shift);
  let start = 0;
  for (const step of [STRETCH, 1]) {
    while (start + step <= shorter && isAlike(start, start + step, 0)) start += step;
  }
  let end = before.length;
  const shift = after.length - before.length;
  const least = before.length - (shorter - start);
  for (const step of [STRETCH, 1]) {
    while (end - step >= least && isAlike(end - step, end, shift)) end -= step;
  }
  return { start, end, text: after.slice(start, end + shift) };
}
