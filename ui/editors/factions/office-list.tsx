/*
 * Shows a faction's offices as an indented list with the holders of each, and lets them be edited
 * in the draft. The raw roles are turned into rows with a depth, a position and perhaps a fault;
 * the tenures are put in order by the calendar and matched to offices by role id. Buttons either
 * open a dialog or patch the draft directly, and the changed draft then yields new rows. An office
 * that is still in use is not deleted but gets a notice naming what holds it.
 */
import { useMemo, useState, type CSSProperties, type ReactNode } from "react";

import { counted } from "../../../common/display-words.ts";
import { mintRoleId } from "../../../common/organisation-ids.ts";
import { isFilledText, listOrNone } from "../../../common/unknown-values.ts";
import { AssetRoleThumbnail } from "../../editing/assets/asset-role-thumbnail.tsx";
import { useCalendarMath } from "../../editing/dates/use-calendar-math.ts";
import { linkedId, textOf } from "../../store/rules/stored-shapes.ts";
import { useEditController } from "../../editing/form/use-edit-controller.ts";
import { LinkToEntry } from "../../editing/read-view/field-value.tsx";
import { type FactionRole, type FactionTenure } from "../../store/rules/faction-timeline.ts";
import { shownEntryName } from "../../store/rules/visible-entries.ts";
import { wikiLinkTarget } from "../../store/rules/wiki-links.ts";
import { useSpoilerThreshold } from "../../store/use-visible-entries.ts";
import { useWorldStore, useEntry } from "../../store/world-store.ts";
import { HolderDialog, OfficeDialog, officeTitle } from "../../views/trees/organisation-dialogs.tsx";
import {
  editedOrganisation,
  organisationOf,
  removeTenure,
  type OrganisationEdit,
} from "../../views/trees/organisation-saves.ts";
import { Button } from "../../widgets/button.tsx";
import { Chip } from "../../widgets/chip.tsx";
import { IconButton } from "../../widgets/icon-button.tsx";
import { Icon } from "../../widgets/icon.tsx";
import { humanizeLabel } from "../../widgets/labels.ts";
import { LinkButton } from "../../widgets/link-button.tsx";
import { Menu } from "../../widgets/menu.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { useDraftKey } from "../frame/editor-context.ts";
import { CheckedPeriod } from "./checked-period.tsx";
import {
  buildRoleTreeRows,
  firstDayIn,
  orderTenures,
  type AttentionReason,
  type RoleTreeRow,
} from "./role-tree.ts";

/**
 * One sentence for each fault that the rows can carry. The Record type makes a new reason without
 * a text a compile error.
 */
const ATTENTION: Readonly<Record<AttentionReason, string>> = {
  "missing-parent":
    "Its reporting line leads to an office that is not in this faction, so it is not on the chart.",
  cycle: "Its reporting line loops back on itself, so it is not on the chart.",
  "duplicate-id": "It has no record of its own, so it is not on the chart and nobody can hold it.",
};

/**
 * Which dialog is open and what for. A null office or tenure means a new one; under names the
 * office that a new one will report to.
 */
type Asked =
  | { kind: "office"; office: FactionRole | null; under?: string }
  | { kind: "holder"; officeId: string; tenure: FactionTenure | null };

/** The offices under each other, each with its holders in their order. They are part of the draft. */
export function OfficeList({ isEditable, treeHref }: { isEditable: boolean; treeHref: string }) {
  const controller = useEditController();
  const [roles] = useDraftKey("roles");
  const [tenures] = useDraftKey("tenures");
  const { calendar } = useCalendarMath();
  const organisation = useMemo(() => organisationOf({ roles, tenures }), [roles, tenures]);
  // Built from the raw list and not from organisation.roles, because each row's position is used
  // as an index into the raw list when it is removed or given an id.
  const rows = useMemo(() => buildRoleTreeRows(roles), [roles]);
  // The order depends on the world's calendar, so it is worked out again when that changes as well
  // as when the tenures do.
  const ordered = useMemo(
    () => orderTenures(organisation.tenures, firstDayIn(calendar)),
    [organisation, calendar],
  );
  const [asked, setAsked] = useState<Asked | null>(null);
  // The id of the office whose deletion was last refused. Its notice appears under that office
  // until it is closed or nothing stands in the way any more.
  const [blockedId, setBlockedId] = useState<string | null>(null);

  // Applies an edit to the current draft and patches each list it returns. Nothing reaches a file
  // until the form is saved.
  const change = (edit: OrganisationEdit) => {
    for (const [key, list] of Object.entries(editedOrganisation(controller.draft, edit)))
      controller.patch(key, list);
  };
  const holdersOf = (officeId: string) => ordered.filter((tenure) => tenure.role_id === officeId);
  const childrenOf = (officeId: string) =>
    organisation.roles.filter((role) => role.parent_role_id === officeId);
  // A row that repeats another's id is removed without the check: holders and lower offices found
  // under that id are counted for the office that owns it.
  const remove = ({ role, position, attentionReason }: RoleTreeRow) => {
    const isInUse =
      attentionReason !== "duplicate-id" && holdersOf(role.id).length + childrenOf(role.id).length > 0;
    // Removal goes by position. Going by id could strike the other office with the same id.
    if (isInUse) setBlockedId(role.id);
    else controller.patch("roles", listOrNone(roles).toSpliced(position, 1));
  };
  // The new id avoids those already taken, and only this row changes. Tenures that name the old id
  // therefore stay with the first office that has it: with two offices "hen", the second one
  // starts without holders.
  const giveOwnRecord = ({ role, position }: RoleTreeRow) => {
    const id = mintRoleId(organisation.roles.map((known) => known.id));
    controller.patch("roles", listOrNone(roles).with(position, { ...role, id }));
  };
  // Used for the holders of an office and for those without one. The key is the position because a
  // stored tenure may have no id.
  const holders = (shown: readonly FactionTenure[]) => (
    <ul className="faction-holders">
      {shown.map((tenure, position) => (
        <Holder
          key={position}
          tenure={tenure}
          onEdit={
            isEditable ? () => setAsked({ kind: "holder", officeId: tenure.role_id, tenure }) : undefined
          }
          onRemove={() => change(removeTenure(tenure))}
        />
      ))}
    </ul>
  );
  // Tenures whose role id matches no office. They would appear under no row, so they get a section
  // of their own, where they can be given another office or removed.
  const orphans = ordered.filter((tenure) => !organisation.roles.some(({ id }) => id === tenure.role_id));
  // What both dialogs share. They edit through change, so their results land in the draft like the
  // rest.
  const dialog = { organisation, change, onClose: () => setAsked(null) };

  return (
    <div className="editors-stack">
      {rows.length === 0 && (
        <p className="hvk-note">No offices yet. Add the first one, and say who holds it.</p>
      )}
      <ul className="editors-lines" aria-label="Offices">
        {rows.map((row) => {
          const { role, position, depth, attentionReason } = row;
          // A row with a repeated id gets no buttons, notice or holders of its own, since these go
          // by id and would show those of the other office a second time.
          const isOwn = attentionReason !== "duplicate-id";
          return (
            <li
              key={position}
              className="faction-office"
              aria-label={officeTitle(role)}
              style={{ "--office-depth": depth } as CSSProperties}
            >
              <OfficeLine role={role}>
                {isEditable && isOwn && (
                  <OfficeButtons role={role} onAsk={setAsked} onRemove={() => remove(row)} />
                )}
              </OfficeLine>
              {attentionReason && (
                <SeverityNotice
                  severity="warn"
                  actions={
                    isEditable &&
                    (isOwn ? (
                      <Button size="small" onClick={() => setAsked({ kind: "office", office: role })}>
                        Mend…
                      </Button>
                    ) : (
                      <>
                        <Button size="small" onClick={() => giveOwnRecord(row)}>
                          Give it one
                        </Button>
                        <Button size="small" look="danger" onClick={() => remove(row)}>
                          Remove
                        </Button>
                      </>
                    ))
                  }
                >
                  {ATTENTION[attentionReason]}
                </SeverityNotice>
              )}
              {isOwn && blockedId === role.id && (
                <RoleDeleteBlockedNotice
                  role={role}
                  tenures={holdersOf(role.id)}
                  childRoles={childrenOf(role.id)}
                  onDismiss={() => setBlockedId(null)}
                />
              )}
              {isOwn && holders(holdersOf(role.id))}
            </li>
          );
        })}
      </ul>
      {orphans.length > 0 && (
        <section className="editors-stack" aria-label="Holders without an office">
          <SeverityNotice severity="warn">
            These hold an office that no longer exists in this faction. Give each another, or remove the
            record.
          </SeverityNotice>
          {holders(orphans)}
        </section>
      )}
      <div className="hvk-actions">
        {isEditable && (
          <Button icon="plus" onClick={() => setAsked({ kind: "office", office: null })}>
            Add an office…
          </Button>
        )}
        {rows.length > 0 && (
          <LinkButton look="quiet" icon="network" href={treeHref}>
            Show the tree
          </LinkButton>
        )}
      </div>
      {asked?.kind === "office" && <OfficeDialog {...dialog} {...asked} />}
      {asked?.kind === "holder" && <HolderDialog {...dialog} {...asked} />}
    </div>
  );
}

/**
 * The children are the buttons at the end of the line; a list that cannot be edited passes none.
 */
function OfficeLine({ role, children }: { role: FactionRole; children: ReactNode }) {
  return (
    <div className="editors-line">
      {isFilledText(role.image_asset) && <AssetRoleThumbnail link={role.image_asset} />}
      <b>{officeTitle(role)}</b>
      <CheckedPeriod start={role.active_from} end={role.active_to} />
      <span className="editors-line__end">{children}</span>
    </div>
  );
}

/**
 * Only reports what was asked for. The list above keeps the state, so one dialog serves all the
 * rows.
 */
function OfficeButtons(props: { role: FactionRole; onAsk: (asked: Asked) => void; onRemove: () => void }) {
  const { role, onAsk, onRemove } = props;
  return (
    <>
      <Button
        size="small"
        look="quiet"
        onClick={() => onAsk({ kind: "holder", officeId: role.id, tenure: null })}
      >
        Add a holder…
      </Button>
      <Menu
        align="end"
        trigger={<IconButton small icon="ellipsis" label={`More for ${officeTitle(role)}`} />}
        lines={[
          { label: "Edit office…", icon: "pencil", onSelect: () => onAsk({ kind: "office", office: role }) },
          {
            label: "Add an office below…",
            icon: "list-tree",
            // A new office that starts out reporting to this one.
            onSelect: () => onAsk({ kind: "office", office: null, under: role.id }),
          },
          { kind: "rule" },
          { label: "Delete office", icon: "trash-2", danger: true, onSelect: onRemove },
        ]}
      />
    </>
  );
}

/**
 * Both buttons depend on onEdit, so leaving it undefined makes the line read-only even though
 * onRemove is passed in any case.
 */
function Holder(props: { tenure: FactionTenure; onEdit: (() => void) | undefined; onRemove: () => void }) {
  const { tenure, onEdit, onRemove } = props;
  // Null when the stored text names no entry. The text is then shown as it was written, or "Nobody
  // named" if there is none.
  const characterId = wikiLinkTarget(tenure.character);
  // A hook has to run on each render, so the null case is looked up as an empty id instead of
  // being skipped.
  const isKnown = useEntry(characterId ?? "", "character") !== undefined;
  return (
    <li className="editors-line">
      <Icon name="user-round" size={13} />
      {characterId === null ? (
        tenure.character || "Nobody named"
      ) : (
        <LinkToEntry id={characterId} types={["character"]} />
      )}
      {!isKnown && <Chip tone="warn">no such character</Chip>}
      <CheckedPeriod start={tenure.start} end={tenure.end} />
      <span className="hvk-note hvk-clip">{textOf(tenure.notes)}</span>
      {onEdit && (
        <span className="editors-line__end">
          <IconButton small icon="pencil" label="Edit this holder" onClick={onEdit} />
          <IconButton small icon="x" label="Remove this holder" onClick={onRemove} />
        </span>
      )}
    </li>
  );
}

/**
 * The lists are those of the present draft, so the notice shrinks as holders and lower offices are
 * moved away.
 */
interface RoleDeleteBlockedNoticeProps {
  role: FactionRole;
  tenures: readonly FactionTenure[];
  childRoles: readonly FactionRole[];
  onDismiss: () => void;
}

function RoleDeleteBlockedNotice({ role, tenures, childRoles, onDismiss }: RoleDeleteBlockedNoticeProps) {
  const entries = useWorldStore((world) => world.entries);
  const threshold = useSpoilerThreshold();
  // The name goes through the spoiler threshold first. Where it yields none, a label made from the
  // id is used, and "A holder" if that is empty too.
  const nameOf = ({ character }: FactionTenure) => {
    const id = linkedId(character);
    return shownEntryName(entries, id, threshold, "character") ?? (humanizeLabel(id) || "A holder");
  };
  // The parent may still mark this office as blocked after the last record has been moved. There
  // is nothing to list then, so the notice vanishes by itself.
  if (tenures.length + childRoles.length === 0) return null;
  return (
    <SeverityNotice
      severity="danger"
      live
      actions={
        <Button size="small" look="quiet" onClick={onDismiss}>
          Close
        </Button>
      }
    >
      <p>{`“${officeTitle(role)}” cannot be deleted yet.`}</p>
      <p>It still has:</p>
      {tenures.length > 0 && (
        <p>{`• ${counted(tenures.length, "tenure record")}: ${tenures.map(nameOf).join(", ")}`}</p>
      )}
      {childRoles.length > 0 && (
        <p>{`• ${counted(childRoles.length, "child role")}: ${childRoles.map(officeTitle).join(", ")}`}</p>
      )}
      <p>Move or delete those records first, then try again.</p>
    </SeverityNotice>
  );
}
