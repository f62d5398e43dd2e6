/** The right pane while a piece is chosen. */
import { useState } from "react";
import { audienceTagProblems } from "../../../common/campaign/audience-tags.ts";
import { ITEM_KIND_LABELS } from "../../../common/campaign/scenes/projected-scene.ts";
import { Button } from "../../widgets/button.tsx";
import { IconButton } from "../../widgets/icon-button.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { TextAreaField } from "../../widgets/text-area-field.tsx";
import { TickBox } from "../../widgets/tick.tsx";
import { MediaField } from "../board/media-field.tsx";
import { useOpenMapUid } from "../board/open-map.ts";
import { useCampaignTab } from "../campaign-tabs.ts";
import { useCampaign } from "../held-campaign.ts";
import { changeWithMembers, removeItem } from "./deck-edits.ts";
import { itemName, undoneDisguise } from "./deck-view.ts";
import { LadderEditor } from "./ladder-editor.tsx";
import {
  GroupMembersEditor,
  ItemAudiencesEditor,
  KnowLabel,
  PlacementEditor,
  type PieceProps,
} from "./piece-editors.tsx";
import { TwoStepDestroyButton } from "./two-step-destroy-button.tsx";
import { chooseItem, editItem, editScene, usePieceNames } from "./use-scene.ts";

/**
 * Fits any kind of piece: audiences, placement and removal are common to all, while the ladder and
 * the member list depend on the kind. What the piece itself holds is left to PieceContent.
 */
export function PiecePane({ scene, item }: PieceProps) {
  const names = usePieceNames();
  // Holds the uid of the piece whose removal was begun, not just a yes or no. If another piece is
  // chosen while the pane stays mounted, that uid does not match the new armedKey, so the first
  // press cannot carry over to the wrong piece.
  const [armed, setArmed] = useState<string | null>(null);
  // An entry or a map is called by its own name; the others go by the label of their kind. The
  // same title names the pane for screen readers.
  const title =
    item.kind === "entry" || item.kind === "map" ? itemName(item, names) : ITEM_KIND_LABELS[item.kind];
  const disguise = undoneDisguise(item, names, useCampaign());
  // Goes through changeWithMembers, unlike the andKnow tick, which edits this one piece. The
  // callback may be given a piece other than item, so it copies the one it gets and sets a single
  // field.
  const setShown = (initiallyShown: boolean) =>
    editScene(scene, (now) => changeWithMembers(now, item.uid, (one) => ({ ...one, initiallyShown })));
  return (
    <aside className="hvk-pane" aria-label={title}>
      <section className="hvk-stack">
        <div className="hvk-pane__head">
          <h2 className="hvk-heading hvk-clip">{title}</h2>
          <IconButton
            small
            look="quiet"
            icon="x"
            label="Back to the Scene’s settings"
            onClick={() => chooseItem(null)}
          />
        </div>
        <PieceContent scene={scene} item={item} />
        <TickBox checked={item.initiallyShown} onChange={setShown}>
          Shown from the start
        </TickBox>
        {item.kind === "entry" && (
          <TickBox checked={item.andKnow} onChange={(andKnow) => editItem(scene, item, { andKnow })}>
            <KnowLabel item={item} />
          </TickBox>
        )}
        {disguise && <SeverityNotice severity="warn">{disguise}</SeverityNotice>}
      </section>
      {item.kind === "entry" && <LadderEditor scene={scene} item={item} />}
      {item.kind === "group" && <GroupMembersEditor scene={scene} item={item} />}
      <ItemAudiencesEditor scene={scene} item={item} />
      <PlacementEditor scene={scene} item={item} />
      <div className="hvk-pane__last">
        <TwoStepDestroyButton
          armed={armed}
          armedKey={item.uid}
          setArmed={setArmed}
          label="Remove from this Scene"
          armedLabel="Remove for good"
          cancelLabel="Keep"
          onDestroy={() => editScene(scene, (now) => removeItem(now, item.uid))}
        />
      </div>
    </aside>
  );
}

/**
 * Edits what is peculiar to each kind. An entry and a group give nothing here, because PiecePane
 * places their editors further down, below the common ticks.
 */
function PieceContent({ scene, item }: PieceProps) {
  // Only the map needs goTo, but a hook must run on every render in the same order, so it cannot
  // move into its case.
  const [, goTo] = useCampaignTab();
  switch (item.kind) {
    case "text": {
      // Only the first problem is told; once that is mended, the next one appears. With none,
      // problem is undefined, and so is the warning.
      const [problem] = audienceTagProblems(item.text);
      const warning =
        problem &&
        `Tavro cannot read the audience tag in line ${problem.line}, so its passage is kept from everyone.`;
      // A piece that has no words yet asks for the focus, so that typing can begin at once; one
      // that has words leaves the focus alone.
      return (
        <TextAreaField
          label="Words"
          rows={5}
          autoFocus={item.text === ""}
          warning={warning}
          value={item.text}
          onChange={(text) => editItem(scene, item, { text })}
        />
      );
    }
    case "image":
    case "video":
      // An empty choice is ignored, so a piece keeps its last file and never ends up without one
      // through this field. Looping is offered for films alone, although both kinds share the
      // field.
      return (
        <>
          <MediaField
            required
            label={ITEM_KIND_LABELS[item.kind]}
            kind={item.kind}
            path={item.assetRef}
            onChange={(assetRef) => assetRef && editItem(scene, item, { assetRef })}
          />
          {item.kind === "video" && (
            <TickBox checked={item.loop} onChange={(loop) => editItem(scene, item, { loop })}>
              Play it round and round
            </TickBox>
          )}
        </>
      );
    case "map": {
      // The map is chosen before the tab changes, so that the Maps tab has the right one from its
      // first render.
      const open = () => {
        useOpenMapUid.setState({ mapUid: item.mapRef });
        goTo("maps");
      };
      return (
        <Button size="small" icon="map" onClick={open}>
          Prepare its fog and tokens
        </Button>
      );
    }
    case "entry":
    case "group":
      return null;
  }
}
