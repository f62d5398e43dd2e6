/*
 * Lets the user pick which fields of the given entries should get AI suggestions, then starts a
 * run for them. Entries are grouped by type, each type offers the fields that may be suggested,
 * and the ticked ones are narrowed by mode to the list of targets. That list is worked out again
 * on each render, so the button's count is what the run receives. The dialog closes once
 * startFillRun resolves and does not wait for the suggestions.
 */
import { useState } from "react";

import { counted } from "../../../../common/display-words.ts";
import type { PackSummary } from "../../../../common/studio/registry.ts";
import { countedEntries } from "../../../packs/pack-words.ts";
import type { LoadedEntry } from "../../../store/loaded-entry.ts";
import { schemaOf, useSchemasStore } from "../../../store/schemas-store.ts";
import { Button } from "../../../widgets/button.tsx";
import { FormDialog } from "../../../widgets/form-dialog.tsx";
import { Segments } from "../../../widgets/segments.tsx";
import { TickBox } from "../../../widgets/tick.tsx";
import { regenerationTargets } from "../../drafting/field-regeneration.ts";
import { entryFieldGroups, type EntryFieldRow, mayBeSuggested } from "../../shared/field-groups.ts";
import { typeNameOf } from "../../shared/studio-entries.ts";
import { StudioSection, useKeySet } from "../../shared/studio-parts.tsx";
import { startFillRun } from "./fill-runs.tsx";

/**
 * The keys are the modes passed to regenerationTargets; the words serve both the switch and the
 * label of the run.
 */
const MODES = { fill: "Fill empty fields", regenerate: "Regenerate fields" };

export function FillDialog({
  pack,
  entries,
  onClose,
}: {
  pack: PackSummary;
  entries: readonly LoadedEntry[];
  onClose: () => void;
}) {
  const schemas = useSchemasStore((state) => state.schemas);
  const [mode, setMode] = useState<keyof typeof MODES>("fill");
  // Keeps what was unticked, so a field whose key is absent counts as ticked. "All" therefore
  // removes keys from the set and "None" adds them.
  const unticked = useKeySet();
  // Assets are left out here, before the offers, the targets and the count in the title are
  // derived, so the three agree.
  const written = entries.filter(({ type }) => type !== "asset");
  // One offer for each type, in the order the types first appear: entries of types a, b and a give
  // two offers, a then b.
  const offers = [...new Set(written.map(({ type }) => type))].map((type) => {
    const offered = entryFieldGroups(schemaOf(schemas, type)).flatMap(({ fields }) =>
      fields.filter(mayBeSuggested),
    );
    // The type is part of the key because two types can have a field with the same key; without
    // it, unticking one would untick the other.
    const keyOf = ({ key }: EntryFieldRow) => `${type}/${key}`;
    return { type, offered, keyOf, ticked: offered.filter((field) => !unticked.keys.has(keyOf(field))) };
  });
  const targets = regenerationTargets(
    written,
    new Map(offers.map(({ type, ticked }) => [type, ticked])),
    mode,
  );
  const count = countedEntries(written.length);
  return (
    <FormDialog
      wide
      title={`Fill ${count} with AI`}
      text="Each field is one paid request, and its answer is a suggestion. No entry changes until you accept one."
      actLabel={`Suggest ${counted(targets.length, "field")}`}
      busyLabel="Starting…"
      canAct={targets.length > 0}
      onAct={() => startFillRun(pack, `${MODES[mode]} · ${count}`, targets).then(onClose)}
      onDismiss={onClose}
      testId="cs-fill"
    >
      <div>
        <Segments
          label="Which fields"
          value={mode}
          onChange={setMode}
          options={[
            { value: "fill", label: MODES.fill },
            { value: "regenerate", label: MODES.regenerate },
          ]}
        />
      </div>
      {offers.map(({ type, offered, keyOf, ticked }) => (
        <StudioSection
          key={type}
          title={`${typeNameOf(schemas, type)} fields · ${ticked.length} of ${offered.length}`}
          actions={
            <>
              <Button look="link" onClick={() => unticked.set(offered.map(keyOf), false)}>
                All
              </Button>
              <Button look="link" onClick={() => unticked.set(offered.map(keyOf), true)}>
                None
              </Button>
            </>
          }
        >
          <div className="studio-ticks">
            {offered.map((field) => (
              <TickBox
                key={field.key}
                checked={ticked.includes(field)}
                onChange={(on) => unticked.set([keyOf(field)], !on)}
              >
                {field.name}
              </TickBox>
            ))}
          </div>
        </StudioSection>
      ))}
    </FormDialog>
  );
}
