/** Marks what a writing check found: a phrase, or the whole paragraph that holds it. */
import { Extension } from "@tiptap/core";
import type { Node } from "@tiptap/pm/model";
import { Plugin } from "@tiptap/pm/state";
import { Decoration, DecorationSet } from "@tiptap/pm/view";
import { phraseSearch } from "./phrase-search.ts";

export interface WritingCheck {
  id: string;
  rule: string;
  phrase: string;
  /** Which place of the phrase in the document, counted from 0. */
  occurrence: number;
  /** `block` for the whole paragraph. */
  scope: string;
  /** Draws it highlighted, to lead the eye there. */
  flash?: boolean;
  /** Where it stands in the document now, for a checker that knows. That spares searching a long text at every key. */
  place?: { from: number; to: number };
}

/** More marks than this help nobody. */
export const MOST_CHECKS = 300;

export const writingCheckDecorations = Extension.create<{ getChecks: () => readonly WritingCheck[] }>({
  name: "writingCheckDecorations",
  addOptions: () => ({ getChecks: () => [] }),
  addProseMirrorPlugins() {
    let seen: readonly WritingCheck[] = [];
    let search = phraseSearch([]);
    return [
      placedChecks(() => this.options.getChecks()),
      new Plugin({
        props: {
          decorations: ({ doc }) => {
            const checks = this.options.getChecks();
            if (checks !== seen) {
              seen = checks;
              search = phraseSearch(phrasesOf(checks));
            }
            return checks.length === 0 ? null : DecorationSet.create(doc, markChecks(doc, checks, search));
          },
        },
      }),
    ];
  },
});

/** These marks move with the text until other checks come. */
function placedChecks(getChecks: () => readonly WritingCheck[]) {
  return new Plugin<{ checks: readonly WritingCheck[]; marks: DecorationSet }>({
    state: {
      init: () => ({ checks: [], marks: DecorationSet.empty }),
      apply({ doc, mapping }, before) {
        const checks = getChecks();
        if (checks === before.checks) return { checks, marks: before.marks.map(mapping, doc) };
        const marks = checks
          .slice(0, MOST_CHECKS)
          .flatMap((check) =>
            check.place && check.place.to < doc.content.size ? (markOf(doc, check, check.place) ?? []) : [],
          );
        return { checks, marks: DecorationSet.create(doc, marks) };
      },
    },
    props: {
      decorations(state) {
        return this.getState(state)?.marks;
      },
    },
  });
}

function phrasesOf(checks: readonly WritingCheck[]): string[] {
  const phrases = checks.slice(0, MOST_CHECKS).map(({ phrase, place }) => (place ? "" : phrase));
  return [...new Set(phrases)].filter((phrase) => phrase !== "");
}

export function markChecks(
  document: Node,
  checks: readonly WritingCheck[],
  search = phraseSearch(phrasesOf(checks)),
): Decoration[] {
  const wanted = new Map(
    checks.slice(0, MOST_CHECKS).map((check) => [`${check.occurrence} ${check.phrase}`, check]),
  );
  const counted = new Map<string, number>();
  const marks: Decoration[] = [];
  for (const { phrase, from, to } of search(document)) {
    const occurrence = counted.get(phrase) ?? 0;
    counted.set(phrase, occurrence + 1);
    const check = wanted.get(`${occurrence} ${phrase}`);
    const mark = check && markOf(document, check, { from, to });
    if (mark) marks.push(mark);
  }
  return marks;
}

function markOf(
  document: Node,
  check: WritingCheck,
  { from, to }: { from: number; to: number },
): Decoration | null {
  const attributes = {
    class: `hvk-editor__check${check.flash ? " hvk-editor__check--flash" : ""}`,
    "data-writing-check": check.id,
    "data-writing-rule": check.rule,
  };
  if (check.scope !== "block") return Decoration.inline(from, to, attributes);
  const place = document.resolve(from);
  return place.depth === 0 ? null : Decoration.node(place.before(), place.after(), attributes);
}
