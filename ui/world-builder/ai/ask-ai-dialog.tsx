/*
 * Lets a person pick what the AI reads, tells them what that means, and sends it. The choice
 * becomes a scope, the scope a plan, and both the disclosure and the requests are made from that
 * one plan. A finished run goes to the caller through `onRun`, and the dialog closes after that
 * has succeeded. The dialog's state lives as long as it is open, so that closing it also stops a
 * run.
 */
import { useEffect, useMemo, useRef, useState } from "react";

import type { SendMessageError } from "../../../common/ai/ai-call.ts";
import { AiErrorNotice } from "../../ai/ai-error-actions.tsx";
import { AiStatusNotice, useAiStatus } from "../../ai/ai-status.tsx";
import { AppDialog } from "../../widgets/app-dialog.tsx";
import { Button } from "../../widgets/button.tsx";
import { LinkPicker } from "../../widgets/link-picker.tsx";
import { SelectField } from "../../widgets/select-field.tsx";
import { Tag } from "../../widgets/tag.tsx";
import { useAttempt } from "../../widgets/use-attempt.ts";
import { Problem } from "../screen/parts.tsx";
import type { AiRunResult, NamedEntry } from "../session/session.ts";
import type { WorldBuilderSnapshot } from "../snapshot.ts";
import { askForQuestions } from "./ask-for-questions.ts";
import { aiDisclosureSentence, planAiQuestionRequest, type AiQuestionScope } from "./question-request.ts";

interface AskAiProps {
  snapshot: WorldBuilderSnapshot;
  /** The one that is being developed. */
  entry?: NamedEntry | undefined;
  /** Keeps the run in a session, or throws why not. */
  onRun: (run: AiRunResult) => Promise<void>;
}

export function AskAiButton(props: AskAiProps) {
  const [isOpen, setIsOpen] = useState(false);
  return (
    <>
      <Button icon="feather" onClick={() => setIsOpen(true)}>
        Ask Tavro AI for questions…
      </Button>
      {isOpen && <AskAiDialog {...props} onClose={() => setIsOpen(false)} />}
    </>
  );
}

function scopesOf(
  { entries, schemas }: WorldBuilderSnapshot,
  entry: NamedEntry | undefined,
  chosen: readonly NamedEntry[],
) {
  const inUse = new Set(entries.map(({ type }) => type));
  const scopes: { label: string; scope: AiQuestionScope }[] = [
    { label: "Entries that I choose", scope: { kind: "selected", entries: chosen } },
    ...schemas
      .filter(({ id }) => inUse.has(id))
      .map(({ id: type, name }) => ({
        label: `Every ${name.toLowerCase()}`,
        scope: { kind: "category", type } as const,
      })),
    { label: "The whole world", scope: { kind: "world" } },
  ];
  if (entry)
    scopes.unshift(
      { label: entry.name, scope: { kind: "entry", entry } },
      { label: `${entry.name} and what is connected`, scope: { kind: "connected", entry } },
    );
  return scopes;
}

function AskAiDialog({ snapshot, entry, onRun, onClose }: AskAiProps & { onClose: () => void }) {
  const ai = useAiStatus();
  const [place, setPlace] = useState(0);
  // Kept apart from the scope, so that what was chosen is still there after a look at another
  // scope.
  const [chosen, setChosen] = useState<readonly NamedEntry[]>([]);
  const scopes = useMemo(() => scopesOf(snapshot, entry, chosen), [snapshot, entry, chosen]);
  // The place is an index into a list that is rebuilt with the snapshot. If the list has become
  // shorter than that, the first scope stands in.
  const { label, scope } = scopes[place] ?? scopes[0]!;
  const plan = useMemo(() => planAiQuestionRequest(scope, snapshot), [scope, snapshot]);
  const { isBusy, problem, attempt } = useAttempt();
  const [part, setPart] = useState(0);
  const [error, setError] = useState<SendMessageError>();
  /** A run that arrived and could not be kept is not paid for twice. */
  const [arrived, setArrived] = useState<AiRunResult>();
  const running = useRef<AbortController>(null);
  // “Stop” merely closes the dialog, and this cleanup then aborts the run. The signal is looked at
  // when a reply comes in: the part under way is waited for, its reply is thrown away, and no
  // further part is sent.
  useEffect(() => () => running.current?.abort(), []);

  async function send(): Promise<void> {
    setError(undefined);
    running.current = new AbortController();
    // After a run that could not be kept, the same button reads “Keep them” and comes by here
    // again without asking the AI.
    const outcome = arrived
      ? { run: arrived }
      : await askForQuestions(plan, label, running.current.signal, setPart);
    // Nothing came back because the run was stopped, and the dialog is closed already.
    if (!outcome) return;
    if ("error" in outcome) return setError(outcome.error);
    // This must come before `onRun`. If that throws, the run is still held here, the fields stay
    // locked to what was read, and the next press tries again to keep it.
    setArrived(outcome.run);
    await onRun(outcome.run);
    onClose();
  }
  // With no parts there is nothing to send: the main button is disabled and the disclosure is not
  // drawn.
  const parts = plan.requests.length;
  return (
    <AppDialog
      top
      title="Ask Tavro AI for questions"
      onClose={isBusy ? undefined : onClose}
      actions={
        <>
          <Button look="quiet" onClick={onClose}>
            {isBusy ? "Stop" : "Not now"}
          </Button>
          <Button
            look="primary"
            disabled={!ai.canUse || parts === 0}
            busy={isBusy}
            busyLabel={parts > 1 ? `Reading part ${part + 1} of ${parts}…` : "Reading…"}
            onClick={() => void attempt(send, "The suggestions were not kept:")}
          >
            {arrived ? "Keep them" : "Suggest questions"}
          </Button>
        </>
      }
    >
      <div className="hvk-dialog__form">
        <AiStatusNotice ai={ai} stillWorks="World Builder’s own questions are here as before." />
        <div className="hvk-stack hvk-stack--fields" inert={isBusy || arrived !== undefined}>
          <SelectField
            label="What it reads"
            allowEmpty={false}
            value={String(place)}
            options={scopes.map((one, at) => ({ value: String(at), label: one.label }))}
            onChange={(at) => setPlace(Number(at))}
          />
          {scope.kind === "selected" && (
            <>
              <LinkPicker
                label="Add an entry"
                value={null}
                excludedIds={chosen.map(({ id }) => id)}
                onChange={(one) => one && setChosen([...chosen, one])}
              />
              <div className="hvk-actions">
                {chosen.map((one) => (
                  <Tag
                    key={`${one.type}/${one.id}`}
                    onRemove={() => setChosen(chosen.filter((other) => other !== one))}
                  >
                    {one.name}
                  </Tag>
                ))}
              </div>
            </>
          )}
        </div>
        {parts > 0 && <p className="hvk-text">{aiDisclosureSentence(plan)}</p>}
        {error && <AiErrorNotice {...error} testId="wb-ai-error" where="World Builder" />}
        <Problem>{problem}</Problem>
      </div>
    </AppDialog>
  );
}
