import { type FormEvent, useState } from "react";

import { useKeptLine } from "../store/typed-text.ts";
import { Button } from "../widgets/button.tsx";
import { TextInput } from "../widgets/text-input.tsx";
import { useHeldCampaign } from "./held-campaign.ts";

interface QuickAddProps {
  label: string;
  action?: string;
  placeholder?: string;
  /** The id of a list of suggestions. */
  list?: string;
  autoFocus?: boolean;
  /** What is typed may go with what it belongs to: a fighter, or a fight. */
  mayGo?: boolean;
  /** Gets the trimmed text, which may be empty, and answers a sentence when it will not do. */
  onAdd: (text: string) => string | void;
}

/** One line to type and a button. The field empties and keeps the focus, ready for the next. */
export function QuickAdd(props: QuickAddProps) {
  const { label, action = "Add", placeholder = label, mayGo = false, onAdd, ...input } = props;
  const campaignUid = useHeldCampaign(({ campaign }) => campaign?.campaign_uid);
  const passing = useState("");
  const kept = useKeptLine(`${campaignUid} ${label}`);
  const [text, setText] = mayGo ? passing : kept;
  const [problem, setProblem] = useState<string | null>(null);
  function submit(event: FormEvent<HTMLFormElement>): void {
    event.preventDefault();
    // A press on the button takes the keyboard along.
    event.currentTarget.querySelector("input")?.focus();
    const refusal = onAdd(text.trim()) ?? null;
    setProblem(refusal);
    if (refusal === null) setText("");
  }
  return (
    <form className="hvk-stack hvk-stack--tight" onSubmit={submit}>
      <div className="campaign-row">
        <TextInput aria-label={label} placeholder={placeholder} value={text} onChange={setText} {...input} />
        <Button type="submit">{action}</Button>
      </div>
      {problem && (
        <p className="campaign-problem" role="alert">
          {problem}
        </p>
      )}
    </form>
  );
}
