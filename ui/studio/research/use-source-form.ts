/*
 * Holds the state of the form that makes or edits a source: its fields, the task under way and the
 * last message. Fetching, proposing and saving go through one runner, which refuses a second task
 * while one is under way and turns a thrown error into a message. Answers are merged into the form
 * as it stands on their arrival. A change of address voids a running fetch, and also a running
 * proposal when the text was fetched.
 */
import { useState } from "react";

import type { SourcePedigreeMeta } from "../../../common/studio/research.ts";
import { messageOf } from "../../../common/unknown-values.ts";
import { useLeaveQuestion } from "../../ai/import-review/use-leave-question.ts";
import { bridge } from "../../bridge/devadidov.ts";
import { confirmDialog } from "../../services/dialogs.tsx";
import { useNewestQuestion } from "../../services/newest-question.ts";
import { useSourceLibraryStore } from "../../store/source-library-store.ts";
import type { Severity } from "../../widgets/severity-notice.tsx";
import {
  formOf,
  missingFrom,
  pedigreeRequestFor,
  type SourceForm,
  sourceOf,
  withPedigree,
  withScrape,
} from "./source-form.ts";

type Work = "fetch" | "pedigree" | "save";
const REPLACE = {
  title: "Replace your text with the fetched one?",
  okLabel: "Replace it",
  cancelLabel: "Keep mine",
  danger: true,
};
type Said = { severity: Severity; text: string };

export const UNSAVED_SOURCE = [
  "The source you are working on is not saved.",
  "Discard your changes?",
] as const;

/** Without `stored` it makes a new source. */
export function useSourceForm(
  stored: SourcePedigreeMeta | undefined,
  storedText: string,
  onSaved: () => void,
) {
  const library = useSourceLibraryStore((state) => state.sources);
  // The source being edited is not among its own candidates. Saving works with the full library
  // instead.
  const others = library.filter(({ id }) => id !== stored?.id);
  // Computed once, on the first render, so the baseline for unsaved changes stays put when the
  // props change later.
  const [opened] = useState(() => formOf(stored, storedText));
  const [form, setForm] = useState(opened);
  const [busy, setBusy] = useState<Work>();
  const [said, setSaid] = useState<Said & { about: Work }>();
  // Compares identity, not content: typing something and then undoing it by hand still counts as a
  // change.
  const isChanged = form !== opened;
  /** About what lies at the address, which another one voids. */
  const ask = useNewestQuestion();
  useLeaveQuestion(isChanged, ...UNSAVED_SOURCE);

  /** What was typed while the answer was on its way stays. Notes and topics hold both. */
  function fill(answered: (now: SourceForm) => SourceForm): void {
    // Here `form` is the one from the render that started the task, and `now` is the newest. A
    // field that differs between them was typed meanwhile: if the era was empty at the start, 1700
    // has been typed since and the answer says 1898, then 1700 stays.
    const isKept = (key: string, value: unknown) =>
      value !== form[key as keyof SourceForm] && key !== "notes" && key !== "topics";
    setForm((now) => ({
      ...answered(now),
      ...Object.fromEntries(Object.entries(now).filter(([key, value]) => isKept(key, value))),
    }));
  }

  // An undefined outcome leaves no message. Because a failure is caught and becomes the outcome,
  // the busy mark is cleared after it as well.
  async function attempt(about: Work, work: () => Promise<Said | undefined>): Promise<void> {
    if (busy) return;
    setBusy(about);
    setSaid(undefined);
    const outcome = await work().catch((error: unknown): Said => ({
      severity: "danger",
      text: `${about === "save" ? "The source was not saved. " : ""}${messageOf(error)}`,
    }));
    setSaid(outcome && { ...outcome, about });
    setBusy(undefined);
  }

  return {
    form,
    others,
    busy,
    said,
    isChanged,
    missing: missingFrom(form, { isNew: !stored }),
    change(part: Partial<SourceForm>) {
      // The token is not kept. Taking it is enough to void the one that a running fetch or
      // proposal holds.
      if (part.address !== undefined) ask();
      setForm((before) => ({ ...before, ...part }));
    },

    fetchText: () =>
      attempt("fetch", async () => {
        // Asks only about text that would be lost: blank text, the text the form opened with and
        // the last fetched one are replaced without a question.
        const isTyped = form.text.trim() !== "" && ![opened.text, form.fetched?.text].includes(form.text);
        if (isTyped && !(await confirmDialog("What you have written as the text gives way.", REPLACE)))
          return undefined;
        // Taken before the request leaves, so that a change of address during the wait can be
        // noticed.
        const isWanted = ask();
        const address = form.address.trim();
        const found = await bridge().scrapersScrapeUrl(
          /^[a-z]+:\/\//i.test(address) ? address : `https://${address}`,
        );
        // Comes before the look at the result, so that an error about the old address is not shown
        // beside the new one.
        if (!isWanted()) {
          return {
            severity: "info",
            text: "You changed the address, so nothing was filled in. Fetch it again.",
          };
        }
        if (!found.ok) return { severity: "danger", text: found.error.message };
        fill((now) => withScrape(now, found));
        const { detected_license: licence = "none is stated", license_uncertain } = found.metadata;
        return license_uncertain
          ? {
              severity: "warn",
              text: `The text is here, but check its rights before you use it. Licence: ${licence}`,
            }
          : { severity: "ok", text: `The text is here. Licence: ${licence}` };
      }),

    proposePedigree: () =>
      attempt("pedigree", async () => {
        const isWanted = ask();
        const answer = await bridge().pedigreePropose(pedigreeRequestFor(form, others));
        // A text that was pasted may get its address meanwhile.
        if (form.fetched && !isWanted()) {
          return { severity: "info", text: "You changed the address, so no proposal was filled in." };
        }
        if (!answer.ok)
          return { severity: "danger", text: `No pedigree was proposed. ${answer.error.message}` };
        fill((now) => withPedigree(now, answer.proposal));
        return {
          severity: "info",
          text: `Tavro AI’s proposal is filled in for you to check. ${answer.proposal.reasoning ?? ""}`,
        };
      }),

    save: () =>
      attempt("save", async () => {
        // Uses the full library, unlike the proposal, and passes the stored source, which is
        // undefined for a new one.
        const source = sourceOf(form, stored, library, new Date());
        await useSourceLibraryStore
          .getState()
          .save(source, form.text === opened.text ? undefined : form.text);
        // Reached only when the store has saved. A rejected save skips it, and the form stays open
        // with the message.
        onSaved();
        return undefined;
      }),
  };
}
