/*
 * Lets the person write instructions, see roughly how long the brief will be, and save it.
 * `useWorldBrief` does the work on the bundle, and this component turns its state into a button, a
 * note and one notice of success or trouble.
 */
import { counted } from "../../../common/display-words.ts";
import { Button } from "../../widgets/button.tsx";
import { SavedFileNotice } from "../../widgets/saved-file-notice.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { TextAreaField } from "../../widgets/text-area-field.tsx";
import type { Bundle } from "./build-bundle.ts";
import { useWorldBrief } from "./use-export.ts";

export function BriefTab({ bundle }: { bundle: Bundle | null }) {
  const brief = useWorldBrief(bundle);
  const { outcome } = brief;
  // Without a bundle this is false, so "No entry would travel" appears only once a bundle exists
  // and holds nothing.
  const isEmpty = bundle?.entries.length === 0;
  // Cancelling is no failure, so it falls through to the brief's own problem, if there is one. A
  // failed write gets a sentence in front to say that nothing was saved, while other failures show
  // their message alone.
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
            disabled={isEmpty || brief.estimatedTokens === null}
            busy={brief.isBusy}
            busyLabel="Saving…"
            onClick={() => void brief.save()}
          >
            Save…
          </Button>
          <span className="hvk-note">
            {isEmpty
              ? "No entry would travel."
              : brief.estimatedTokens !== null && `About ${counted(brief.estimatedTokens, "token")}`}
          </span>
        </div>
        {outcome?.ok && <SavedFileNotice path={outcome.path} />}
        {problem && (
          <SeverityNotice severity="danger" live>
            {problem}
          </SeverityNotice>
        )}
      </div>
    </>
  );
}
