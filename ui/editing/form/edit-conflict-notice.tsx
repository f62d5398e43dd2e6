/*
 * Shows a warning for as long as the controller's state holds a conflict, and turns the person's
 * answer into a call of `resolveConflict`. Taking the other version resolves at once; keeping
 * one's own first puts the other version away, in the world's history and among the replaced
 * texts, and only then resolves. The comparison is drawn only while its fold is open, and it reads
 * the draft from the controller's state, so it goes along with further typing.
 */
import { useDeferredValue, useMemo, useState } from "react";

import type { FrontMatter } from "../../../common/entries.ts";
import type { Schema } from "../../../common/schemas.ts";
import { ownValue } from "../../../common/unknown-values.ts";
import { ComparedText } from "../../entries/compared-text.tsx";
import { compareTexts, wordsOf } from "../../entries/text-comparison.ts";
import { keepReplaced } from "../../store/replaced-texts.ts";
import { graphDifferences } from "../../store/rules/graphs/joined-graphs.ts";
import { asText } from "../../store/rules/stored-values.ts";
import { commitWorldPaths } from "../../store/world-commits.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { Button } from "../../widgets/button.tsx";
import { Facts } from "../../widgets/facts.tsx";
import { humanizeLabel } from "../../widgets/labels.ts";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { useAttempt } from "../../widgets/use-attempt.ts";
import type { EditConflict, EntryEditController } from "./edit-controller.ts";
import { BODY } from "./entry-edit.ts";
import { useEditState } from "./use-edit-controller.ts";

interface EditConflictNoticeProps {
  controller: EntryEditController;
  schema: Schema;
}

/** Two people, or two programs, wrote in the same field. The person here decides, and sees both first. */
export function EditConflictNotice({ controller, schema }: EditConflictNoticeProps) {
  const conflict = useEditState(controller, (state) => state.conflict);
  const [isOpen, setOpen] = useState(false);
  const { isBusy: isKeeping, problem, attempt } = useAttempt();
  // The hooks stand above this return because React needs the same ones in the same order at each
  // drawing.
  if (!conflict) return null;
  const labelOf = (part: string) =>
    part === BODY ? "Body" : (schema.fields.find(({ id }) => id === part)?.name ?? humanizeLabel(part));

  // Both steps must be done before the conflict is resolved, for after that a save may write over
  // the newer version. If one of them fails, the conflict stays open. Typing meanwhile may replace
  // the conflict object but hands on the same `newer`, so that is what is compared at the end.
  async function keepMine({ newer }: EditConflict): Promise<void> {
    await keepInHistory(newer.relativePath);
    await keepReplaced([newer], "you kept your own version");
    // One that came meanwhile nobody has seen yet.
    if (controller.state.getState().conflict?.newer === newer) controller.resolveConflict("mine");
  }
  return (
    <SeverityNotice
      severity="warn"
      variant="banner"
      live
      data-testid="entry-conflict"
      actions={
        <>
          <Button disabled={isKeeping} onClick={() => controller.resolveConflict("theirs")}>
            Use the other version
          </Button>
          <Button busy={isKeeping} onClick={() => void attempt(() => keepMine(conflict))}>
            Keep mine
          </Button>
        </>
      }
    >
      <b>This entry was changed elsewhere while you were writing.</b>{" "}
      {`You both changed: ${conflict.parts.map(labelOf).join(", ")}. Your text is still here.`}
      {problem && <p>{problem}</p>}
      <details
        className="editing-other-version"
        onToggle={({ currentTarget }) => setOpen(currentTarget.open)}
      >
        <summary>Show the other version</summary>
        {isOpen && <OtherVersion controller={controller} conflict={conflict} labelOf={labelOf} />}
      </details>
    </SeverityNotice>
  );
}

/** The next save writes over it. Where earlier versions are kept, it becomes one of them first. */
function keepInHistory(relativePath: string): Promise<void> {
  // The path is taken now and compared again later, so that the commit can tell when another world
  // was opened in between.
  const { path } = useWorldStore.getState();
  return commitWorldPaths([relativePath], "Kept before another version replaced it", {
    isStillOpen: () => useWorldStore.getState().path === path,
  });
}

function OtherVersion(props: {
  controller: EntryEditController;
  conflict: EditConflict;
  labelOf: (part: string) => string;
}) {
  const { parts, newer } = props.conflict;
  // To compare long texts takes longer than a key press may.
  const draft = useDeferredValue(useEditState(props.controller, (state) => state.draft));
  const body = useDeferredValue(useEditState(props.controller, (state) => state.body));
  // The deferred values keep their old value while someone types, so the texts are compared again
  // when React catches up and not within the key press.
  const compared = useMemo(
    () =>
      parts.map((part) => {
        // A graph gives `lines` and no `paragraphs`, and the table below picks its display by
        // which of the two is there.
        if (part === "graph") return { part, lines: graphDifferences(draft[part], newer.entry[part]) };
        // Mine comes first and theirs second, which the legend about underlined and struck words
        // relies on.
        const [mine, theirs] =
          part === BODY ? [body, newer.body] : [fieldWords(draft, part), fieldWords(newer.entry, part)];
        return { part, paragraphs: compareTexts(mine, theirs) };
      }),
    [parts, newer, draft, body],
  );
  return (
    <>
      <p className="hvk-note">
        <ins>Underlined words</ins> are only in the other version, <del>struck words</del> only in yours.
      </p>
      <Facts
        facts={compared.map(({ part, paragraphs, lines }) => [
          props.labelOf(part),
          paragraphs ? <ComparedText paragraphs={paragraphs} layout="together" /> : lines,
        ])}
      />
    </>
  );
}

function fieldWords(entry: FrontMatter, key: string): string {
  const value = ownValue<unknown>(entry, key);
  // An empty text from `wordsOf` stands as it is; only null or undefined goes on to `asText`.
  return wordsOf(value) ?? asText(value);
}
