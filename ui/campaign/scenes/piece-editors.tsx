/** Where a piece sits on the frame, who may ever see it, and what belongs to a group. */
import { audienceKey } from "../../../common/campaign/audiences.ts";
import { ITEM_KIND_LABELS } from "../../../common/campaign/scenes/projected-scene.ts";
import type { Placement } from "../../../common/campaign/table-words.ts";
import { Button } from "../../widgets/button.tsx";
import { Icon } from "../../widgets/icon.tsx";
import { TickBox } from "../../widgets/tick.tsx";
import { audienceChoices } from "../audience/audience-choices.ts";
import { NumberBox } from "../board/number-box.tsx";
import { useCampaign } from "../held-campaign.ts";
import { CampaignSection } from "../section-card.tsx";
import { patched } from "../store/lists.ts";
import type { CampaignScene, ScenePiece } from "../store/scene-deck.ts";
import { centred, movedInList, moveItemInGroup, placeItem, setItemAudience } from "./deck-edits.ts";
import { andKnowLabel, audiencesOfItem, itemName, restrictionSentence } from "./deck-view.ts";
import { editScene, usePieceNames } from "./use-scene.ts";

/**
 * Item can be narrowed to one kind of piece, as GroupMembersEditor does, so that fields such as
 * memberUids are there without a check.
 */
export interface PieceProps<Item = ScenePiece> {
  scene: CampaignScene;
  item: Item;
}

/**
 * The order is that of the boxes on screen. "as const" keeps the keys literal, so that
 * item.placement[key] is typed, and a misspelt key does not compile.
 */
const PLACEMENT_FIELDS = [
  ["xPct", "Across"],
  ["yPct", "Down"],
  ["widthPct", "Wide"],
  ["heightPct", "Tall"],
  ["rotationDeg", "Turn"],
] as const;

export function PlacementEditor({ scene, item }: PieceProps) {
  // The edit is worked out from the scene that editScene hands in, not from the one that was
  // rendered. Only the fields that change are passed, so typing in one box does not write back
  // older values of the others.
  const place = (change: Partial<Placement>) => editScene(scene, (now) => placeItem(now, item.uid, change));
  // The list of items is also the stacking order, with the last one in front: 1 moves towards the
  // end, -1 towards the start.
  const restack = (direction: -1 | 1) =>
    editScene(scene, (now) => patched(now, { items: movedInList(now.items, item, direction) }));
  // The two stacking buttons compare by identity, so item must be the very object in scene.items;
  // a copy would leave them enabled at the ends. A piece without a rotation shows 0. Stacking is
  // not offered for a lone piece.
  return (
    <CampaignSection
      title="On the frame"
      actions={
        <Button look="quiet" size="small" onClick={() => place(centred(item.placement))}>
          Centre it
        </Button>
      }
    >
      <div className="hvk-placement">
        {PLACEMENT_FIELDS.map(([key, label]) => (
          <NumberBox
            key={key}
            label={label}
            value={item.placement[key] ?? 0}
            onChange={(value) => place({ [key]: value })}
          />
        ))}
      </div>
      {scene.items.length > 1 && (
        <div className="hvk-actions">
          <Button size="small" disabled={item === scene.items.at(-1)} onClick={() => restack(1)}>
            Bring forward
          </Button>
          <Button size="small" disabled={item === scene.items[0]} onClick={() => restack(-1)}>
            Send back
          </Button>
        </div>
      )}
    </CampaignSection>
  );
}

export function ItemAudiencesEditor({ scene, item }: PieceProps) {
  const campaign = useCampaign();
  // Audiences are compared by key, because two objects for the same audience would not be equal.
  const granted = audiencesOfItem(item).map(audienceKey);
  const { restricted, sentence } = restrictionSentence(item, campaign);
  // The key serves for comparing and for React, while the edit gets the audience itself. The ticks
  // show the item's own audiences; for a group, they do not tell whether its members still agree.
  return (
    <CampaignSection title="Who may see it">
      {item.kind === "group" && (
        <p className="hvk-note">
          <b>A tick here sets every member too.</b> A piece that joins later keeps its own audiences.
        </p>
      )}
      <p className="hvk-note">
        {restricted ? (
          <>
            <b>{sentence}</b> Nobody else is sent it, even on the stage.
          </>
        ) : (
          sentence
        )}
      </p>
      {audienceChoices(campaign).map(({ key, label, audience }) => (
        <TickBox
          key={key}
          checked={granted.includes(key)}
          onChange={(isGranted) =>
            editScene(scene, (now) => setItemAudience(now, item.uid, audience, isGranted))
          }
        >
          {label}
        </TickBox>
      ))}
    </CampaignSection>
  );
}

/**
 * The narrowed type keeps other kinds of piece out, so a caller must check the kind first, as
 * PiecePane does.
 */
export function GroupMembersEditor({ scene, item }: PieceProps<Extract<ScenePiece, { kind: "group" }>>) {
  const names = usePieceNames();
  // Groups are left out, this one included, so no group can be put into itself or another from
  // here.
  const candidates = scene.items.filter(({ kind }) => kind !== "group");
  // Membership is held in the group's memberUids, and the tick is read from there, not from the
  // member. Unticking passes false to the same edit, and the piece stays on the Scene.
  return (
    <CampaignSection title="In this group">
      <p className="hvk-note">
        {candidates.length === 0
          ? "Nothing else on this Scene to group yet."
          : "Its members go on and off the stage together."}
      </p>
      {candidates.map((one) => (
        <TickBox
          key={one.uid}
          checked={item.memberUids.includes(one.uid)}
          onChange={(add) => editScene(scene, (now) => moveItemInGroup(now, item.uid, one.uid, add))}
        >
          <span className="hvk-clip">
            {ITEM_KIND_LABELS[one.kind]}: {itemName(one, names)}
          </span>
        </TickBox>
      ))}
    </CampaignSection>
  );
}

/** The fonts lack the wide plus sign that the label begins with. */
export function KnowLabel({ item }: { item: ScenePiece }) {
  // The sign must be a single UTF-16 unit, since label[0] and slice(1) both cut there. A label
  // that began with a word would lose its first letter to the icon.
  const label = andKnowLabel(item);
  // The sign stays in the text, under a class of its own, and the icon is drawn beside it, so the
  // wording still comes whole from andKnowLabel.
  return (
    <span>
      <span className="hvk-hidden">{label[0]}</span>
      <Icon name="plus" className="hvk-sign" />
      {label.slice(1)}
    </span>
  );
}
