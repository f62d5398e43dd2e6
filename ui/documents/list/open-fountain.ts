/** A script from another program becomes a new document, with its text as it is. */
import { slugify } from "../../../common/new-ids.ts";
import { messageOf } from "../../../common/unknown-values.ts";
import { bridge } from "../../bridge/devadidov.ts";
import { freeEntryId } from "../../store/entry-index.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { parseScript, signsReadAsText } from "../screenplay/read-script.ts";
import { lineText, parseScriptRuns } from "../screenplay/script-lines.ts";
import { titlePageFields, titleValue } from "../screenplay/title-page.ts";

export type OpenedScript =
  | { kind: "opened"; id: string; readAsText: string[] }
  | { kind: "cancelled" }
  | { kind: "failed"; message: string };

/**
 * Looked up by the reason of the refusal. “cancelled” and “read-failed” are not here, as they are
 * dealt with before the lookup.
 */
const REFUSALS = {
  "too-large": "The file is larger than 5 MB, which no screenplay is.",
  "not-text": "The file is not plain text. Export it from its program as Fountain, and open that file.",
} as const;
const FINAL_DRAFT =
  "This is a Final Draft file, and Tavro only writes those. Export it as Fountain or as plain text, and open that file.";
/**
 * Cuts only the text that the id is made from; the name stays whole.
 */
const LONGEST_ID = 60;

const failed = (why: string): OpenedScript => ({
  kind: "failed",
  message: `The script was not opened. ${why}`,
});

export async function openFountainScript(): Promise<OpenedScript> {
  // Remembered before the file is asked for, as the person may switch worlds while that dialog is
  // open.
  const world = useWorldStore.getState().path;
  try {
    const answer = await bridge().manuscriptOpenFountain();
    if (!answer.ok) {
      if (answer.reason === "cancelled") return { kind: "cancelled" };
      return failed(answer.reason === "read-failed" ? answer.message : REFUSALS[answer.reason]);
    }
    // The store is read afresh after the wait, so that the id is free among the entries of now and
    // the script cannot land in another world.
    const { path, entries, createEntry } = useWorldStore.getState();
    if (path !== world) return failed("Another world was opened meanwhile.");

    // A byte order mark would keep the RTF test below from matching and would stay in the saved
    // text.
    const text = answer.text.replace(/^\uFEFF/, "");
    if (/^\s*<[^]{0,1000}\bFinalDraft\b/.test(text)) return failed(FINAL_DRAFT);
    if (text.startsWith("{\\rtf")) return failed(REFUSALS["not-text"]);
    // A title of several lines gives only its first to the name.
    const [title = ""] = titleValue(titlePageFields(parseScript(text).titlePage), "Title").split("\n", 1);
    // Without a title the file name serves, less its last extension: “Draft 1.5.fountain” gives
    // “Draft 1.5”. A dot at the very start is kept.
    const name = lineText(parseScriptRuns(title)) || answer.name.replace(/(?<=.)\.[^.]*$/, "");
    const id = freeEntryId(entries, slugify(name.slice(0, LONGEST_ID)) || "screenplay");
    await createEntry("document", { id, name, format: "screenplay" }, text);
    // The replacement character stands where bytes could not be decoded, so finding one adds a
    // line to the report.
    const undecoded = text.includes("\uFFFD") ? ["letters that are not UTF-8, shown as \uFFFD"] : [];
    return { kind: "opened", id, readAsText: [...signsReadAsText(text), ...undecoded] };
  } catch (error) {
    return failed(messageOf(error));
  }
}
