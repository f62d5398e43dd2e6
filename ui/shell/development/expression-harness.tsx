/*
 * Holds one condition in local state, gives it to the condition editor, and shows it on the
 * harness page after each change.
 */
import { useState } from "react";

import { ConditionEditor } from "../../graphs/expressions/condition-editor.tsx";
import { HarnessPage } from "./harness-page.tsx";

export function ExpressionHarness() {
  const [condition, setCondition] = useState<unknown>();
  return (
    <HarnessPage title="Condition harness" result={condition}>
      <ConditionEditor place="harness" hasSubjects value={condition} onChange={setCondition} />
    </HarnessPage>
  );
}
