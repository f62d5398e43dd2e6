/*
 * Shows who belongs to a faction in the editor, as offices, as members, or as both. The state that
 * factionOrganisationState works out from the draft and the characters picks the notice, decides
 * whether the office list appears, and lets the member list offer a button to add. Well-formed
 * members are listed from the loaded entry, while rows without a character link are read from the
 * draft and cleared there. Two local states, one in each component, hold which dialog is open.
 */
import { useState } from "react";

import { listOrNone } from "../../../common/unknown-values.ts";
import { KeptValue } from "../../editing/form/fields/kept-value.tsx";
import { useEditController, useEditState } from "../../editing/form/use-edit-controller.ts";
import { LinkToEntry } from "../../editing/read-view/field-value.tsx";
import { linkIn } from "../../store/consistency-edits.ts";
import type { LoadedEntry } from "../../store/loaded-entry.ts";
import { useKeepsHistory } from "../../store/history-status-store.ts";
import { useEntriesOfType } from "../../store/world-store.ts";
import { useFactionCutover } from "../../views/trees/faction-cutover.ts";
import { factionMembers, factionOrganisationState } from "../../views/trees/faction-organisation.ts";
import { MemberDialog, removeMember } from "../../views/trees/member-dialog.tsx";
import { MEMBERS_BY_HAND } from "../../views/trees/migration-offer.tsx";
import { focusHref } from "../../views/trees/tree-route.ts";
import { Button } from "../../widgets/button.tsx";
import { HideFieldButton } from "../../widgets/field.tsx";
import { IconButton } from "../../widgets/icon-button.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { useDraftKey, useEditorSetting } from "../frame/editor-context.ts";
import { MixedFactionDialog } from "./mixed-faction-dialog.tsx";
import { OfficeList } from "./office-list.tsx";

/** Who does what in a faction, in whichever of the two ways it is recorded. */
export function OrganisationSection() {
  // The loaded entry goes to the member list and to the dialog that settles a mixed faction, while
  // the state below is worked out from the draft. The two can differ while the form holds unsaved
  // changes.
  const { entry } = useEditorSetting();
  const draft = useEditState(useEditController(), (state) => state.draft);
  const characters = useEntriesOfType("character");
  // The two results have to agree. "legacy-only" leaves out the office list, and the member list
  // appears only when `editable` is false, so "legacy-only" together with a true `editable` would
  // show neither list.
  const { state, editable } = factionOrganisationState(draft, characters);
  // Chooses only the wording of the "legacy-only" notice: the text about handling members by hand,
  // or the link to the faction tree.
  const keepsHistory = useKeepsHistory();
  // The dialog is mounted only while this is true, so each opening starts with fresh state inside
  // it.
  const [isResolving, setResolving] = useState(false);
  const tree = focusHref("/faction-tree", draft.id);
  return (
    <>
      <div className="hvk-field__head faction-eye">
        <HideFieldButton fieldKey="roles" label="Offices and holders" />
      </div>
      {state === "mixed" && (
        <SeverityNotice
          severity="warn"
          actions={
            <Button size="small" onClick={() => setResolving(true)}>
              Compare and choose…
            </Button>
          }
        >
          Its people are recorded twice, as members and as holders of offices. The offices can be changed once
          you have kept one of the two.
        </SeverityNotice>
      )}
      {state === "legacy-only" && (
        <SeverityNotice severity="info">
          This faction has members with ranks, the older way.{" "}
          {keepsHistory ? (
            MEMBERS_BY_HAND
          ) : (
            <>
              The <a href={tree}>faction tree</a> can turn them into offices with dates.
            </>
          )}
        </SeverityNotice>
      )}
      {state !== "legacy-only" && <OfficeList isEditable={editable} treeHref={tree} />}
      {!editable && <MemberList faction={entry} canAdd={state === "legacy-only"} />}
      {isResolving && <MixedFactionDialog faction={entry} onClose={() => setResolving(false)} />}
    </>
  );
}

/** Both the faction and the character record a member, so a change is saved on both at once. */
function MemberList({ faction, canAdd }: { faction: LoadedEntry; canAdd: boolean }) {
  const characters = useEntriesOfType("character");
  // This is the draft's raw list. It is used only for rows that name no character; the list of
  // members above them comes from the loaded entry instead.
  const [stored, setStored] = useDraftKey("members");
  // Guards both the pencil and the add button. Adding also needs `canAdd`, so a mixed faction can
  // have its members edited but not extended. The remove button depends on neither.
  const canEdit = useFactionCutover(true) === "pre-cutover";
  // The object around the id keeps three cases apart: null means no dialog, `{ characterId: null
  // }` opens it for a new member, and `{ characterId: "x" }` opens it for that member. A bare id
  // could not tell closed from new.
  const [edited, setEdited] = useState<{ characterId: string | null } | null>(null);
  // The rows are mapped unfiltered, so `position` stays the index in the whole stored list. With a
  // linked row, an unlinked row and another linked row, the one shown has position 1, and clearing
  // it splices out just that row. Filtering first would give it position 0 and remove the wrong
  // one.
  const rows = listOrNone(stored);
  return (
    <div className="editors-stack">
      <h3 className="hvk-eyebrow">Members</h3>
      <ul className="editors-lines" aria-label="Members">
        {factionMembers(faction.entry, characters).map(({ characterId, role, rank }) => (
          <li key={characterId} className="editors-line">
            <LinkToEntry id={characterId} types={["character"]} />
            <span className="hvk-note">
              {[role, rank === null ? "" : `rank ${rank}`].filter(Boolean).join(", ")}
            </span>
            <span className="editors-line__end">
              {canEdit && (
                <IconButton
                  small
                  icon="pencil"
                  label="Edit this member"
                  onClick={() => setEdited({ characterId })}
                />
              )}
              <IconButton
                small
                icon="x"
                label="Remove this member"
                onClick={() => void removeMember(faction.entry.id, characterId)}
              />
            </span>
          </li>
        ))}
      </ul>
      {rows.map(
        (row, position) =>
          linkIn(row, "character") === null && (
            <KeptValue
              key={position}
              label="A member without a character"
              value={row}
              onClear={() => setStored(rows.toSpliced(position, 1))}
            />
          ),
      )}
      <div className="editors-line">
        {canEdit && canAdd && (
          <Button size="small" icon="plus" onClick={() => setEdited({ characterId: null })}>
            Add a member…
          </Button>
        )}
        <span className="hvk-note">A member is saved at once, on the faction and on the character.</span>
      </div>
      {edited && <MemberDialog faction={faction} {...edited} onClose={() => setEdited(null)} />}
    </div>
  );
}
