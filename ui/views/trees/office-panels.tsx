/*
 * Shows one office of a faction with the one above it and its holders, and offers changes where
 * they are allowed. Roles and tenures are read from the faction's entry on each render and picked
 * out by the office's id. Changes travel as functions from the current organisation to a new one:
 * removals run at once and show their problem in the panel, while the dialogs are handed the same
 * saving function and report for themselves.
 */
import { useState } from "react";

import { confirmDialog } from "../../services/dialogs.tsx";
import type { LoadedEntry } from "../../store/loaded-entry.ts";
import type { FactionTenure } from "../../store/rules/faction-timeline.ts";
import { fieldVisible } from "../../store/rules/spoilers.ts";
import { hidesItem } from "../../store/rules/visible-entries.ts";
import { wikiLinkTarget } from "../../store/rules/wiki-links.ts";
import { useReader } from "../../store/use-visible-entries.ts";
import { Button } from "../../widgets/button.tsx";
import { IconButton } from "../../widgets/icon-button.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { useAttempt } from "../../widgets/use-attempt.ts";
import { FoldButton, HolderName } from "./faction-nodes.tsx";
import { HolderDialog, OfficeDialog, officeTitle, Period } from "./organisation-dialogs.tsx";
import { removeFactionRole } from "./organisation-edits.ts";
import {
  organisationOf,
  removeTenure,
  savingOrganisationOf,
  type OrganisationEdit,
} from "./organisation-saves.ts";

export interface OfficeInspectorProps {
  faction: LoadedEntry;
  officeId: string;
  /** Offices of a mixed faction can be looked at, not changed. */
  isEditable: boolean;
  onClose: () => void;
}

export function OfficeInspector({ faction, officeId, isEditable, onClose }: OfficeInspectorProps) {
  const organisation = organisationOf(faction.entry);
  const { roles, tenures } = organisation;
  // One state for both forms: a tenure object means that this holder is being edited, "new-holder"
  // an empty form, and "office" the office itself. Two forms therefore cannot be open together.
  const [dialog, setDialog] = useState<"office" | "new-holder" | FactionTenure | null>(null);
  const reader = useReader();
  // The spoiler rule for the whole list of tenures. Single holders are tested as well, further
  // down.
  const areHoldersShown = fieldVisible(faction.entry, "tenures", reader.threshold);
  const { problem, attempt } = useAttempt();
  const change = savingOrganisationOf(faction.entry.id);
  const changeAtOnce = (edit: OrganisationEdit) => attempt(() => change(edit), "Nothing was saved.");
  const office = roles.find(({ id }) => id === officeId);
  // The office may vanish while the panel is open, for instance by its own removal. This return
  // stands below the hooks, as React needs them called in the same order on each render.
  if (!office) return null;
  // Two lists on purpose: the full one decides whether the office may be removed, the filtered one
  // is what the reader gets to see.
  const holders = tenures.filter((tenure) => tenure.role_id === officeId);
  const shownHolders = holders.filter((tenure) => areHoldersShown && !hidesItem("tenures", [tenure], reader));
  const children = roles.filter((role) => role.parent_role_id === officeId);
  const above = roles.find(({ id }) => id === office.parent_role_id);
  // Hidden holders count too, so the button for removal stays away even when the list looks empty.
  // Offices below this one also keep it, as they name it as their parent.
  const isHeld = holders.length + children.length > 0;

  // The tenure itself is handed on and not its place in the list, which is counted among the shown
  // holders and can differ from the place in the saved ones.
  const removeHolder = async (tenure: FactionTenure) => {
    const words = { title: "Remove this holder?", okLabel: "Remove", cancelLabel: "Keep", danger: true };
    if (!(await confirmDialog("Its dates and notes go with it.", words))) return;
    await changeAtOnce(removeTenure(tenure));
  };
  // Folding is offered in a panel for looking as well, since it stands outside the checks for
  // editing. After "Remove office" the panel closes just when the attempt succeeded; otherwise it
  // stays and shows the problem.
  return (
    <>
      <header className="canvas-inspector__head">
        <p className="hvk-eyebrow">Office</p>
        <IconButton icon="x" label="Close" small onClick={onClose} />
      </header>
      <h2 className="hvk-heading">{officeTitle(office)}</h2>
      {above && <p className="hvk-note">Reports to {above.title}</p>}
      <ul className="tree-kin" aria-label="Holders">
        {shownHolders.map((tenure, position) => (
          <li key={position}>
            {isEditable ? (
              <button
                type="button"
                className="hvk-button hvk-button--link"
                onClick={() => setDialog(tenure)}
                data-testid="office-holder"
              >
                <HolderName characterId={wikiLinkTarget(tenure.character)} />
              </button>
            ) : (
              <HolderName characterId={wikiLinkTarget(tenure.character)} />
            )}
            <span className="hvk-note">
              <Period start={tenure.start} end={tenure.end} />
            </span>
            {isEditable && (
              <IconButton
                icon="x"
                small
                label="Remove this holder"
                onClick={() => void removeHolder(tenure)}
              />
            )}
          </li>
        ))}
      </ul>
      {isEditable && (
        <div className="hvk-actions">
          <Button size="small" onClick={() => setDialog("new-holder")} data-testid="office-add-holder">
            Add a holder…
          </Button>
          <Button size="small" look="quiet" onClick={() => setDialog("office")}>
            Edit office…
          </Button>
        </div>
      )}
      <FoldButton officeId={officeId} />
      {isEditable && !isHeld && (
        <Button
          size="small"
          look="danger"
          onClick={() =>
            void changeAtOnce((current) => removeFactionRole(current, officeId)).then((ok) => ok && onClose())
          }
        >
          Remove office
        </Button>
      )}
      {problem && <SeverityNotice severity="danger">{problem}</SeverityNotice>}
      {dialog === "office" && (
        <OfficeDialog {...{ organisation, change }} office={office} onClose={() => setDialog(null)} />
      )}
      {dialog !== null && dialog !== "office" && (
        <HolderDialog
          {...{ organisation, change }}
          officeId={officeId}
          tenure={dialog === "new-holder" ? null : dialog}
          onClose={() => setDialog(null)}
        />
      )}
    </>
  );
}
