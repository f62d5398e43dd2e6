/** The middle of Prepare: one Scene with its frame, its pieces and the game master's notes. */
import { useState } from "react";
import { worldAssetAddressFor } from "../../../common/asset-url.ts";
import { ITEM_KIND_LABELS } from "../../../common/campaign/scenes/projected-scene.ts";
import { confirmDialog, promptDialog } from "../../services/dialogs.tsx";
import { Button } from "../../widgets/button.tsx";
import { entryTypeIcon } from "../../widgets/entry-types.ts";
import { FormDialog } from "../../widgets/form-dialog.tsx";
import { IconButton } from "../../widgets/icon-button.tsx";
import { Icon, type IconName } from "../../widgets/icon.tsx";
import { Menu, type MenuLine } from "../../widgets/menu.tsx";
import { Segments } from "../../widgets/segments.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { TextInput } from "../../widgets/text-input.tsx";
import { STATUS_CHOICES } from "../board/maps-tab.tsx";
import { MediaChooser } from "../board/media-field.tsx";
import { useCampaignTab } from "../campaign-tabs.ts";
import { useCampaignWorld } from "../campaign-world.ts";
import { EntryChooser } from "../entry-chooser.tsx";
import { changeCampaign, useCampaign } from "../held-campaign.ts";
import { NO_TABLE_YET, TABLE_UNANSWERED } from "../hosted/closing-warnings.ts";
import { useUnansweredTable } from "../hosted/use-closing.ts";
import { useLiveStage } from "../hosted/use-live-stage.tsx";
import { SecretText, Seen } from "../section-card.tsx";
import { mapName } from "../store/battle-maps.ts";
import { patched } from "../store/lists.ts";
import type { CampaignScene, ScenePiece } from "../store/scene-deck.ts";
import { newSceneItem, type PieceDraft } from "../store/scene-pieces.ts";
import { copySceneInDeck, firstPlacement, moveScene, removeScene, templateFromScene } from "./deck-edits.ts";
import { itemName, sceneItemSummary, sceneTitle } from "./deck-view.ts";
import { newRung } from "./ladder-editor.tsx";
import { huggedTo, offFrameNote } from "./placement.ts";
import { usePlayedStage } from "./played-stage.ts";
import { StageEditor } from "./stage-editor.tsx";
import { chooseItem, editDeck, editScene, usePieceNames } from "./use-scene.ts";

/**
 * The Record type demands an icon for each kind, so a new kind of piece does not compile until it
 * has one here. The icon for an entry is a fallback, used when its row is not found.
 */
const KIND_ICONS: Record<ScenePiece["kind"], IconName> = {
  image: "image",
  video: "film",
  text: "type",
  entry: "book-open",
  map: "map",
  group: "layers",
};

/**
 * Edits to the title, status and notes go through `change`, while the frame and the pieces have
 * their own editors below. The parent says which piece is chosen, and it is compared by identity,
 * so `chosen` must be the very object that stands in scene.items.
 */
export function SceneEditor({ scene, chosen }: { scene: CampaignScene; chosen: ScenePiece | null }) {
  const names = usePieceNames();
  const { rowsByUid } = useCampaignWorld();
  const { live, notice } = useLiveStage();
  const isUnanswered = useUnansweredTable();
  // With no live table this compares undefined with a uid and comes out false, so the list falls
  // back to how the Scene is prepared.
  const isOnTable = live?.liveSceneUid === scene.scene_uid;
  // SceneMenu reports what it did through this, and null draws no notice.
  const [said, setSaid] = useState<string | null>(null);
  // The patch is laid over the Scene that editScene passes in, not over the one that was rendered,
  // so a change to one field does not put back an older value of another.
  const change = (patch: Partial<CampaignScene>) => editScene(scene, (now) => patched(now, patch));
  // For other kinds `entry` is false, and for an entry that the world does not hold it is
  // undefined. Both fall through to the icon of the kind.
  const iconOf = (item: ScenePiece) => {
    const entry = item.kind === "entry" && rowsByUid.get(item.entryRef);
    return entry ? entryTypeIcon(entry.type) : KIND_ICONS[item.kind];
  };
  const offFrame = offFrameNote(scene.items.map(({ placement }) => placement));
  return (
    <section className="hvk-room__work hvk-scene" aria-label={sceneTitle(scene)}>
      <div className="scene-head">
        <TextInput
          className="hvk-title scene-title"
          aria-label="Scene title"
          placeholder="Untitled Scene"
          autoFocus={scene.title === ""}
          value={scene.title}
          onChange={(title) => change({ title })}
        />
        <Segments
          label="Status"
          options={STATUS_CHOICES}
          value={scene.status}
          onChange={(status) => change({ status })}
        />
        <SceneMenu scene={scene} say={setSaid} />
      </div>
      {said && (
        <SeverityNotice severity="ok" variant="row" live>
          {said}
        </SeverityNotice>
      )}
      {isOnTable && <Seen by="players">On the table now</Seen>}
      <StageEditor scene={scene} chosen={chosen} />
      {offFrame && (
        <SeverityNotice severity="info" variant="row">
          {offFrame}
        </SeverityNotice>
      )}
      <div className="hvk-stack hvk-stack--tight">
        <div className="hvk-pane__head scene-adds">
          <h2 className="hvk-heading hvk-heading--small">On this Scene</h2>
          <AddPiece scene={scene} />
        </div>
        {scene.items.length === 0 && (
          <p className="hvk-note">Nothing yet. What you add is held back until you say that it is shown.</p>
        )}
        {scene.items.map((item) => {
          // On the table the live stage decides, and off it the prepared setting does. A piece
          // with initiallyShown true that is missing from live.revealed reads "Held back" while
          // its Scene is live and "Shown from the start" otherwise. A blackout holds back every
          // piece, whatever is revealed.
          const isSeen = isOnTable
            ? live?.blackout === false && live.revealed.includes(item.uid)
            : item.initiallyShown;
          const seenBy = isSeen ? "players" : "gm";
          // Pressing the chosen piece again lets go of it, by choosing null.
          return (
            <button
              key={item.uid}
              type="button"
              className="hvk-cue scene-piece"
              data-seen={seenBy}
              aria-pressed={item === chosen}
              onClick={() => chooseItem(item === chosen ? null : item.uid)}
            >
              <Icon name={iconOf(item)} />
              <b className="hvk-clip">{itemName(item, names)}</b>
              <span className="hvk-note hvk-cue__text hvk-clip">
                {item.kind === "entry" ? sceneItemSummary(item, names) : ITEM_KIND_LABELS[item.kind]}
              </span>
              <Seen by={seenBy}>
                {!isSeen ? "Held back" : isOnTable ? "On the table now" : "Shown from the start"}
              </Seen>
            </button>
          );
        })}
      </div>
      <label className="hvk-secret">
        <Seen by="gm">Your notes. They never leave this screen.</Seen>
        <SecretText value={scene.dmNotes} onChange={(dmNotes) => change({ dmNotes })} />
      </label>
      {notice}
      {!live && (
        <SeverityNotice severity="info" variant="row">
          <span className="hvk-note">{isUnanswered ? TABLE_UNANSWERED : NO_TABLE_YET}</span>
        </SeverityNotice>
      )}
    </section>
  );
}

/**
 * Text and groups need no answer first and are added at the press, and a map is picked from its
 * menu. Pictures, videos and entries open a dialog through `asking`, which holds one value, so two
 * of these dialogs cannot be open together.
 */
function AddPiece({ scene }: { scene: CampaignScene }) {
  const { maps } = useCampaign();
  const [, goTo] = useCampaignTab();
  const [asking, setAsking] = useState<"image" | "video" | "entry" | null>(null);
  const [entryRef, setEntryRef] = useState("");
  const dismiss = () => setAsking(null);

  // The one way in for new pieces. The uid is fixed before the edit, so the same piece can be
  // chosen right after it was added.
  function add(draft: PieceDraft): void {
    // The draft is spread last, so a placement of its own wins over the usual one. addPicture
    // relies on this order for its fitted box.
    const item = newSceneItem({ placement: firstPlacement(scene, draft.kind), ...draft });
    // Adding a map turns mapMode on, and adding anything else leaves it as it was: false stays
    // false for a text, and true stays true.
    editScene(scene, (now) => ({
      ...now,
      items: [...now.items, item],
      mapMode: now.mapMode || item.kind === "map",
    }));
    chooseItem(item.uid);
  }

  // The picture is loaded here first to learn its shape, so that its box can be fitted to it
  // before the piece exists. The piece therefore appears after the decoding has ended, well or
  // badly.
  async function addPicture(assetRef: string): Promise<void> {
    const picture = new Image();
    picture.src = worldAssetAddressFor(assetRef);
    // One that cannot be drawn keeps the usual box.
    await picture.decode().catch(() => undefined);
    // A picture that failed to load reports 0 for both sizes, and the test on the height keeps
    // that from becoming a division by zero. One of 1600 by 900 hands huggedTo a ratio of about
    // 1.78.
    const { naturalWidth, naturalHeight } = picture;
    const usual = firstPlacement(scene, "image");
    const placement = naturalHeight > 0 ? huggedTo(usual, naturalWidth / naturalHeight) : usual;
    add({ kind: "image", assetRef, placement });
  }

  // The dialog allows this only once an entry is chosen, so entryRef is not empty here. The ladder
  // starts with one rung, and clearing entryRef makes the next dialog open with nothing chosen.
  function addEntry(): void {
    add({ kind: "entry", entryRef, ladder: { rungs: [newRung()] } });
    setEntryRef("");
    dismiss();
  }

  // The click handler is optional because the map button is the trigger of a Menu, which does the
  // opening itself. The spoken label adds "Add:", as the plus sign alone carries that meaning on
  // screen.
  const button = (kind: ScenePiece["kind"], onClick?: () => void) => (
    <Button
      look="quiet"
      size="small"
      icon="plus"
      aria-label={`Add: ${ITEM_KIND_LABELS[kind]}`}
      onClick={onClick}
    >
      {ITEM_KIND_LABELS[kind]}
    </Button>
  );
  // A table is sent one board with a Scene.
  const hasBoard = scene.items.some(({ kind }) => kind === "map");
  // Once a map is on the Scene the others stay listed but disabled, under a heading that gives the
  // reason. Two maps and no board give four lines: both maps, the rule and the way to Maps. With
  // no maps at all the rule is dropped, so it does not stand above nothing.
  const mapLines: MenuLine[] = [
    ...(hasBoard ? [{ kind: "heading", label: "A Scene has one map" } as const] : []),
    ...maps.map((map) => ({
      label: mapName(map),
      disabled: hasBoard,
      // The piece holds the uid of the map and not a copy, so it goes on pointing at the
      // campaign's own record.
      onSelect: () => add({ kind: "map", mapRef: map.map_uid }),
    })),
    ...(maps.length > 0 ? [{ kind: "rule" } as const] : []),
    { label: "Go to Maps", onSelect: () => goTo("maps") },
  ];
  // A video goes straight in with the usual box, while a picture takes the way through addPicture
  // to be measured.
  return (
    <>
      {button("image", () => setAsking("image"))}
      {button("video", () => setAsking("video"))}
      {button("text", () => add({ kind: "text", text: "" }))}
      {button("entry", () => setAsking("entry"))}
      <Menu trigger={button("map")} lines={mapLines} />
      {button("group", () => add({ kind: "group" }))}
      {(asking === "image" || asking === "video") && (
        <MediaChooser
          kind={asking}
          onChoose={(assetRef) =>
            asking === "image" ? void addPicture(assetRef) : add({ kind: asking, assetRef })
          }
          onDismiss={dismiss}
        />
      )}
      {asking === "entry" && (
        <FormDialog
          title="Add an entry"
          text="You decide, rung by rung, what the table is told of it."
          actLabel="Add to the Scene"
          busyLabel="Adding…"
          canAct={entryRef !== ""}
          onAct={addEntry}
          onDismiss={dismiss}
          testId="scene-entry"
        >
          <EntryChooser label="Entry" value={entryRef} onChoose={setEntryRef} />
        </FormDialog>
      )}
    </>
  );
}

function SceneMenu({ scene, say }: { scene: CampaignScene; say: (sentence: string) => void }) {
  const { sceneDeck } = useCampaign();
  const { live } = usePlayedStage();
  const title = sceneTitle(scene);

  // copySceneInDeck gives back the new deck together with the sentence that tells of it. It runs
  // once, outside the updater, so that the sentence and the deck that is put in place belong to
  // the same copy.
  function copy(): void {
    const { deck, summary } = copySceneInDeck(sceneDeck, scene.scene_uid);
    editDeck(() => deck);
    say(summary);
  }

  async function saveTemplate(): Promise<void> {
    const message = "It keeps the pieces, snapshots and sound, but not your notes or the fight.";
    const name = await promptDialog({
      title: "Save as a template",
      message,
      label: "Name",
      initialText: title,
      okLabel: "Save template",
      cancelLabel: "Not now",
    });
    // Null is a dialog that was called off and ends here. An empty answer goes on, and the next
    // line names the template after the Scene: three spaces trim to nothing, so `title` is used.
    if (name === null) return;
    const template = templateFromScene(scene, name.trim() || title);
    // The template goes to the end of the campaign's own list, which is started here if there was
    // none.
    changeCampaign((campaign) => ({
      ...campaign,
      sceneTemplates: [...(campaign.sceneTemplates ?? []), template],
    }));
    say(`“${template.name}” is now among the templates under New Scene.`);
  }

  async function remove(): Promise<void> {
    const message =
      "Its pieces, snapshots and your notes go, and this cannot be undone. Pictures and entries stay in your world.";
    if (
      await confirmDialog(message, {
        title: `Delete “${title}”?`,
        okLabel: "Delete Scene",
        cancelLabel: "Keep",
        danger: true,
      })
    ) {
      // The deck is taken afresh after the answer and the Scene is found by uid, so changes made
      // while the question stood open are kept.
      editDeck((deck) => removeScene(deck, scene.scene_uid));
    }
  }

  // Whether a move is possible is found by trying it: moveScene has to return the very same deck
  // when there is nowhere to go. If it returned an equal copy instead, both lines would stay
  // enabled at the ends of the order. The trial result is thrown away, and the press moves within
  // the deck of that moment.
  const move = (label: string, icon: IconName, direction: -1 | 1): MenuLine => ({
    label,
    icon,
    disabled: moveScene(sceneDeck, scene, direction) === sceneDeck,
    onSelect: () => editDeck((deck) => moveScene(deck, scene, direction)),
  });
  // The Scene on the table cannot be deleted, and the label says what to do first. The stage is
  // read through usePlayedStage, where `live` is there without a check for null.
  const isOnTable = live.liveSceneUid === scene.scene_uid;
  const lines: MenuLine[] = [
    move("Move earlier", "arrow-up", -1),
    move("Move later", "arrow-down", 1),
    { label: "Make a copy", icon: "copy", onSelect: copy },
    { label: "Save as a template…", icon: "save", onSelect: () => void saveTemplate() },
    { kind: "rule" },
    {
      label: isOnTable ? "Delete (clear the table first)" : "Delete…",
      icon: "trash-2",
      danger: true,
      disabled: isOnTable,
      onSelect: () => void remove(),
    },
  ];
  return (
    <Menu
      align="end"
      lines={lines}
      trigger={<IconButton look="quiet" icon="ellipsis" label="More for this Scene" />}
    />
  );
}
