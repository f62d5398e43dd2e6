/** Changing a faction's members from its tree. */
import { useState } from "react";

import type { LoadedEntry } from "../../store/loaded-entry.ts";
import { isEntryHidden } from "../../store/rules/visible-entries.ts";
import { wikiLinkTarget } from "../../store/rules/wiki-links.ts";
import { useShownEntry, useSpoilerThreshold } from "../../store/use-visible-entries.ts";
import { useEntry } from "../../store/world-store.ts";
import { Button } from "../../widgets/button.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import type { FactionMember } from "./faction-organisation.ts";
import { MemberDialog, removeMember } from "./member-dialog.tsx";
import type { ShownTreeLayout } from "./use-tree-layout.ts";

interface MemberToolsProps {
  faction: LoadedEntry;
  arrangement: ShownTreeLayout;
}

/** A member of another rank goes to the automatic place in that rank's row. */
function placeAnew({ change }: ShownTreeLayout, characterId: string): void {
  // The same change is given twice: as a new set of positions for the layout at hand, and as a
  // call on the core that clears the one position. With places for "a" and "b", clearing "a"
  // leaves just "b"; an id without a place changes nothing.
  change(
    ({ nodePositions }) => ({
      nodePositions: Object.fromEntries(Object.entries(nodePositions).filter(([id]) => id !== characterId)),
    }),
    (core, ...tree) => core.treeLayoutClearNodePosition(...tree, characterId),
  );
}

/** For a faction without offices, in a world that still records members: the offer of its leader, and a way to add any. */
export function NewMemberTools({
  faction,
  arrangement,
  members,
}: MemberToolsProps & { members: readonly FactionMember[] }) {
  // Null keeps the dialog closed. "leader" opens it with that character and role filled in,
  // "anyone" with the character still to be picked.
  const [asking, setAsking] = useState<"leader" | "anyone" | null>(null);
  const threshold = useSpoilerThreshold();
  // The link is read from the entry as shown to this reader, not from the full one. The hook has
  // to run on every render, so a string is passed even when there is no link.
  const leader = useEntry(wikiLinkTarget(useShownEntry(faction).entry["leader"]) ?? "", "character");
  // The offer needs a leader whose entry is found, is not hidden at this threshold and is not a
  // member yet. It also waits for the arrangement to be ready, as the earlier dismissal is read
  // from its layout.
  const isOffered =
    leader !== undefined &&
    !isEntryHidden(leader, threshold) &&
    arrangement.isReady &&
    !arrangement.layout.leader_prompt_dismissed &&
    !members.some(({ characterId }) => characterId === leader.entry.id);
  // Used by the quiet button and after the leader was added. The flag belongs to the tree's
  // layout, not to the faction.
  const dismiss = () =>
    arrangement.change(
      () => ({ leader_prompt_dismissed: true }),
      (core, ...tree) => core.treeLayoutSetLeaderPromptDismissed(...tree, true),
    );
  return (
    <>
      {isOffered && (
        <SeverityNotice severity="info" className="leader-prompt" data-testid="leader-prompt">
          <p>
            {`${leader.entry.name || leader.entry.id} leads this faction. Add them as a member?`}
            {members.length === 0 && " A faction has either members with ranks, or offices."}
          </p>
          <div className="hvk-actions">
            <Button size="small" onClick={() => setAsking("leader")}>
              Add as a member…
            </Button>
            <Button size="small" look="quiet" onClick={dismiss}>
              Leave it
            </Button>
          </div>
        </SeverityNotice>
      )}
      {members.length > 0 && (
        <Button size="small" icon="plus" onClick={() => setAsking("anyone")}>
          Add a member…
        </Button>
      )}
      {asking && (
        <MemberDialog
          faction={faction}
          characterId={asking === "leader" ? (leader?.entry.id ?? null) : null}
          role={asking === "leader" ? "Leader" : undefined}
          onSaved={({ characterId, isRankChanged }) => {
            // A place set by hand belongs to the row of the old rank, so it is given up when the
            // rank differs. The id comes from the dialog, since "anyone" leaves the choice to it.
            if (isRankChanged) placeAnew(arrangement, characterId);
            // Still "leader" here, because the dialog calls onSaved before onClose resets it. With
            // the flag set, the offer does not return if the leader is later removed as a member.
            if (asking === "leader") dismiss();
          }}
          onClose={() => setAsking(null)}
        />
      )}
    </>
  );
}

/** Taking a member away is always offered: it is the way out of rows that came back after the world's update. */
export function MemberTools(props: MemberToolsProps & { characterId: string; canEdit: boolean }) {
  const { faction, arrangement, characterId, canEdit } = props;
  // The dialog is mounted just while this is true, so each opening starts from the membership as
  // it is then and drops what was typed before.
  const [isEditing, setEditing] = useState(false);
  return (
    <div className="hvk-actions">
      {canEdit && (
        <Button size="small" onClick={() => setEditing(true)}>
          Role and rank…
        </Button>
      )}
      <Button size="small" look="danger" onClick={() => void removeMember(faction.entry.id, characterId)}>
        Remove member…
      </Button>
      {isEditing && (
        <MemberDialog
          faction={faction}
          characterId={characterId}
          onSaved={({ isRankChanged }) => isRankChanged && placeAnew(arrangement, characterId)}
          onClose={() => setEditing(false)}
        />
      )}
    </div>
  );
}
