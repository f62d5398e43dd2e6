import type { FrontMatter } from "../../../common/entries.ts";
import type { Schema } from "../../../common/schemas.ts";
import { ownValue } from "../../../common/unknown-values.ts";
import { graphDifferences } from "../../store/rules/graphs/joined-graphs.ts";
import { asText } from "../../store/rules/stored-values.ts";
import { Button } from "../../widgets/button.tsx";
import { Facts } from "../../widgets/facts.tsx";
import { humanizeLabel } from "../../widgets/labels.ts";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import type { EntryEditController } from "./edit-controller.ts";
import { BODY } from "./entry-edit.ts";
import { useEditState } from "./use-edit-controller.ts";

/** Two people, or two programs, wrote in the same field. The person here decides, and sees both first. */
export function EditConflictNotice({
  controller,
  schema,
}: {
  controller: EntryEditController;
  schema: Schema;
}) {
  const conflict = useEditState(controller, (state) => state.conflict);
  const draft = useEditState(controller, (state) => state.draft);
  if (!conflict) return null;
  const { parts, newer } = conflict;
  const labelOf = (part: string) =>
    part === BODY ? "Body" : (schema.fields.find(({ id }) => id === part)?.name ?? humanizeLabel(part));
  return (
    <SeverityNotice
      severity="warn"
      variant="banner"
      live
      data-testid="entry-conflict"
      actions={
        <>
          <Button onClick={() => controller.resolveConflict("theirs")}>Use the other version</Button>
          <Button onClick={() => controller.resolveConflict("mine")}>Keep mine</Button>
        </>
      }
    >
      <b>This entry was changed elsewhere while you were writing.</b>{" "}
      {`You both changed: ${parts.map(labelOf).join(", ")}. Your text is still here.`}
      <details className="editing-other-version">
        <summary>Show the other version</summary>
        <Facts
          facts={parts.map((part) => [
            labelOf(part),
            part === BODY ? newer.body : otherValue(newer.entry, part, draft),
          ])}
        />
      </details>
    </SeverityNotice>
  );
}

function otherValue(entry: FrontMatter, key: string, mine: FrontMatter): string {
  const value = ownValue(entry, key);
  if (value === undefined || value === null) return "(empty)";
  return key === "graph" ? graphDifferences(ownValue(mine, key), value) : asText(value);
}
