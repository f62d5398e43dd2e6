import { counted } from "../../../common/display-words.ts";
import { Button } from "../../widgets/button.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { TextAreaField } from "../../widgets/text-area-field.tsx";
import type { Bundle } from "./build-bundle.ts";
import { useWorldBrief, type ExportFilter } from "./use-export.ts";

export function BriefTab({ filter, bundle }: { filter: ExportFilter; bundle: Bundle }) {
  const brief = useWorldBrief(filter);
  const { outcome } = brief;
  const isEmpty = bundle.entries.length === 0;
  const problem =
    outcome?.ok === false && outcome.reason !== "cancelled"
      ? `${outcome.reason === "write-failed" ? "The brief was not saved. " : ""}${outcome.message}`
      : brief.problem;
  return (
    <>
      <TextAreaField
        label="Instructions"
        optional
        rows={7}
        hint="The brief is one markdown text to hand to an AI assistant outside Tavro. These words stand at its top; your entries follow, without designer notes and pictures."
        value={brief.instructions}
        onChange={brief.changeInstructions}
      />
      <div className="hvk-stack">
        <div className="hvk-actions">
          <Button
            look="primary"
            disabled={isEmpty}
            busy={brief.isBusy}
            busyLabel="Saving…"
            onClick={() => void brief.save()}
          >
            Save…
          </Button>
          <span className="hvk-note">
            {isEmpty ? "No entry would travel." : `About ${counted(brief.estimatedTokens, "token")}`}
          </span>
        </div>
        {outcome?.ok && <SeverityNotice severity="ok" live>{`Saved as ${outcome.path}`}</SeverityNotice>}
        {problem && (
          <SeverityNotice severity="danger" live>
            {problem}
          </SeverityNotice>
        )}
      </div>
    </>
  );
}
