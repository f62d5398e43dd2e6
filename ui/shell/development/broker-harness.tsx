/*
 * Lets a developer send one message through the bridge to the AI broker, or ask for its status,
 * and read the answer as it came. The fields live in local state, and both buttons run their call
 * through the same attempt wrapper. That wrapper supplies the busy flag that disables them and the
 * problem shown beneath.
 */
import { useState } from "react";

import { AI_OPERATIONS, type AiOperation, isAiOperation } from "../../../common/ai/ai-call.ts";
import { bridge } from "../../bridge/devadidov.ts";
import { Button } from "../../widgets/button.tsx";
import { SelectField } from "../../widgets/select-field.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { TextAreaField } from "../../widgets/text-area-field.tsx";
import { useAttempt } from "../../widgets/use-attempt.ts";
import { HarnessPage } from "./harness-page.tsx";

const OPERATIONS = AI_OPERATIONS.map((operation) => ({ value: operation, label: operation }));

/** One call to the broker, and its answer as the core hands it over. */
export function BrokerHarness() {
  const [operation, setOperation] = useState<AiOperation>("assistant");
  const [system, setSystem] = useState("Answer in one sentence.");
  const [content, setContent] = useState("");
  // Undefined until the first answer, which the page shows as an empty result.
  const [answer, setAnswer] = useState<unknown>();
  const { isBusy, problem, attempt } = useAttempt();
  // The answer is set only once the call has resolved, so a call that fails leaves the former
  // answer on the page.
  const show = (call: () => Promise<unknown>) => void attempt(async () => setAnswer(await call()));
  // Sends the one message in the field and nothing of earlier ones, so no conversation builds up
  // between two presses.
  const send = () =>
    bridge().anthropicSendMessage({ operation, system, messages: [{ role: "user", content }] });
  return (
    <HarnessPage title="AI broker harness" result={answer}>
      <SelectField
        label="Operation"
        options={OPERATIONS}
        value={operation}
        onChange={(chosen) => isAiOperation(chosen) && setOperation(chosen)}
      />
      <TextAreaField label="System prompt" value={system} onChange={setSystem} />
      <TextAreaField label="Message" value={content} onChange={setContent} />
      <div className="hvk-actions">
        <Button disabled={isBusy} onClick={() => show(() => bridge().halvekAiStatus())}>
          Ask for the status
        </Button>
        <Button look="primary" disabled={isBusy || content.trim() === ""} onClick={() => show(send)}>
          Send
        </Button>
      </div>
      {problem && <SeverityNotice severity="warn">{problem}</SeverityNotice>}
    </HarnessPage>
  );
}
