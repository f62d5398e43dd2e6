/** The right pane while no piece is chosen: what belongs to the Scene as a whole. */
import { Fragment, useState } from "react";
import { counted } from "../../../common/display-words.ts";
import { fileNameOf } from "../../editing/assets/asset-kinds.ts";
import { Button } from "../../widgets/button.tsx";
import { Range } from "../../widgets/range.tsx";
import { Segments } from "../../widgets/segments.tsx";
import { SelectField } from "../../widgets/select-field.tsx";
import { TextField } from "../../widgets/text-field.tsx";
import { TickBox } from "../../widgets/tick.tsx";
import { type Patch, patchedRecord } from "../../store/rules/patched-record.ts";
import { MediaField } from "../board/media-field.tsx";
import { useCampaign } from "../held-campaign.ts";
import { CampaignSection } from "../section-card.tsx";
import { encounterName } from "../store/encounters.ts";
import { patched, removeFrom, replaceIn, withOptional } from "../store/lists.ts";
import type { CampaignScene, SceneSnapshot } from "../store/scene-deck.ts";
import { mintUid } from "../store/uids.ts";
import { itemName } from "./deck-view.ts";
import { sceneMapOf } from "./scene-projection.ts";
import { LocalSound } from "./sound-panel.tsx";
import { TwoStepDestroyButton } from "./two-step-destroy-button.tsx";
import { editScene, usePieceNames } from "./use-scene.ts";

/**
 * Without `as const` the values would widen to string and no longer fit the type of
 * scene.transition.
 */
const TRANSITION_CHOICES = [
  { value: "cut", label: "Cut" },
  { value: "fade", label: "Fade" },
] as const;

/**
 * The select works with strings, so the booleans of a snapshot are spelled out here and turned
 * back in its onChange. The third answer, to leave a piece alone, is the empty choice and not a
 * line in this list.
 */
const SNAPSHOT_CHOICES = [
  { value: "true", label: "Put it on the stage" },
  { value: "false", label: "Take it off the stage" },
];

/**
 * Each control writes a single field through `change`, so there is no draft to save or throw away.
 * Controls that would have nothing to offer are left out: the board tick without a map, the
 * section without sections, the fight without encounters.
 */
export function ScenePane({ scene }: { scene: CampaignScene }) {
  const campaign = useCampaign();
  const { sections } = campaign.sceneDeck;
  // The patch may carry undefined for a field, as setSound does when the sound is taken away, and
  // the Patch type lets it through.
  const change = (patch: Patch<CampaignScene>) => editScene(scene, (now) => patchedRecord(now, patch));
  const { audio } = scene;
  // The order of the spread matters: defaults first, then what the Scene already had, then the new
  // file. Swapping the file of a sound with volume 0.3 and no loop keeps both settings and changes
  // the path and name. A first sound starts looped at 0.8. Taking the sound away drops its
  // settings too, so the next one begins with the defaults again.
  const setSound = (assetRef: string | undefined) =>
    change({
      audio: assetRef
        ? { loop: true, volume: 0.8, ...audio, assetRef, name: fileNameOf(assetRef) }
        : undefined,
    });
  // Volume is held from 0 to 1 and shown from 0 to 100: 0.8 stands at 80, and a move to 35 stores
  // 0.35. The rounding is needed because 0.29 * 100 gives 28.999999999999996 in floating point.
  return (
    <aside className="hvk-pane" aria-label="This Scene">
      <CampaignSection title="How it arrives">
        <Segments
          label="Transition"
          options={TRANSITION_CHOICES}
          value={scene.transition}
          onChange={(transition) => change({ transition })}
        />
        {sceneMapOf(scene, campaign.maps) && (
          <TickBox checked={scene.mapMode} onChange={(mapMode) => change({ mapMode })}>
            Run it on the board
          </TickBox>
        )}
        {sections.length > 0 && (
          <SelectField
            label="Section"
            allowEmpty
            emptyLabel="Unfiled"
            options={sections.map(({ section_uid, label }) => ({ value: section_uid, label }))}
            value={scene.sectionUid}
            onChange={(sectionUid) => change({ sectionUid })}
          />
        )}
        {scene.templateName && <p className="hvk-note">Made from the template “{scene.templateName}”.</p>}
      </CampaignSection>
      <CampaignSection title="Sound">
        <MediaField label="Sound" kind="audio" path={audio?.assetRef} onChange={setSound} />
        {audio && (
          <>
            <TickBox checked={audio.loop} onChange={(loop) => change({ audio: { ...audio, loop } })}>
              Play it round and round
            </TickBox>
            <span className="hvk-field__label" aria-hidden>
              Volume
            </span>
            <Range
              label="Volume"
              min={0}
              max={100}
              value={Math.round(audio.volume * 100)}
              spoken={`${Math.round(audio.volume * 100)}%`}
              onChange={(percent) => change({ audio: { ...audio, volume: percent / 100 } })}
            />
            <LocalSound audio={audio} />
          </>
        )}
      </CampaignSection>
      <Snapshots scene={scene} />
      <CampaignSection title="Encounter">
        {campaign.encounters?.length ? (
          <SelectField
            label="The fight this Scene runs"
            allowEmpty
            emptyLabel="None"
            options={campaign.encounters.map((one) => ({
              value: one.encounter_uid,
              label: encounterName(one),
            }))}
            value={scene.encounterUid}
            onChange={(encounterUid) => change({ encounterUid })}
          />
        ) : (
          <p className="hvk-note">Prepare a fight under Encounters, and this Scene can run it.</p>
        )}
      </CampaignSection>
    </aside>
  );
}

/**
 * A snapshot maps the uids of pieces to true, false or nothing, and a uid that is missing means
 * that the piece is left as it is. Adding, renaming, choosing and removing all pass through
 * `edit`.
 */
function Snapshots({ scene }: { scene: CampaignScene }) {
  const names = usePieceNames();
  // One uid for the whole list, so opening a snapshot closes the one that was open.
  const [open, setOpen] = useState<string | null>(null);
  // Shared by the remove buttons of all the snapshots, so no more than one of them can be waiting
  // for its second press.
  const [armed, setArmed] = useState<string | null>(null);
  // The callback gets the list from the Scene as it is held at that moment, not the rendered one,
  // so edits in quick succession build on each other.
  const edit = (change: (snapshots: readonly SceneSnapshot[]) => readonly SceneSnapshot[]) =>
    editScene(scene, (now) => patched(now, { snapshots: change(now.snapshots) }));

  // It starts from how the pieces are prepared, not from what is on the stage now. With piece a
  // shown from the start and b held back, `shown` is { a: true, b: false }. The button is disabled
  // while the Scene has no pieces, so this does not start empty.
  function add(): void {
    const shown = Object.fromEntries(scene.items.map((item) => [item.uid, item.initiallyShown]));
    // The label is a suggestion taken from the count, so the third one is "Snapshot 3". Labels
    // need not differ, as the uid tells snapshots apart.
    const snapshot = { uid: mintUid(), label: `Snapshot ${scene.snapshots.length + 1}`, shown };
    edit((snapshots) => [...snapshots, snapshot]);
    // The new snapshot is opened at once, ready for its name and choices.
    setOpen(snapshot.uid);
  }

  return (
    <CampaignSection
      title="Snapshots"
      actions={
        <Button look="quiet" size="small" icon="plus" disabled={scene.items.length === 0} onClick={add}>
          Add snapshot
        </Button>
      }
    >
      {scene.snapshots.length === 0 && (
        <p className="hvk-note">A snapshot puts several pieces on or off the stage with one press.</p>
      )}
      {scene.snapshots.map(({ uid, label, shown }) => {
        // Matching is by uid because the list passed to `edit` may hold newer objects than the one
        // being drawn.
        const isThis = (other: SceneSnapshot) => other.uid === uid;
        const change = (patch: Partial<SceneSnapshot>) =>
          edit((snapshots) => replaceIn(snapshots, isThis, (one) => patched(one, patch)));
        // The `in` test tells a stored false from a missing uid: false selects "Take it off the
        // stage", and missing gives null, shown as "Leave it as it is". On the way back the text
        // "false" is not empty, so it passes the first test and becomes the boolean false. Only
        // the empty choice becomes undefined, which withOptional takes as no value for that piece.
        return (
          <Fragment key={uid}>
            <button
              type="button"
              className="hvk-cue"
              aria-expanded={open === uid}
              onClick={() => setOpen(open === uid ? null : uid)}
            >
              <b className="hvk-cue__text hvk-clip">{label.trim() || "Untitled snapshot"}</b>
              <span className="hvk-note">{counted(Object.keys(shown).length, "item")}</span>
            </button>
            {open === uid && (
              <div className="hvk-stack scene-rung">
                <TextField label="Snapshot name" value={label} onChange={(next) => change({ label: next })} />
                {scene.items.map((item) => (
                  <SelectField
                    key={item.uid}
                    label={itemName(item, names)}
                    value={item.uid in shown ? String(shown[item.uid]) : null}
                    options={SNAPSHOT_CHOICES}
                    allowEmpty
                    emptyLabel="Leave it as it is"
                    onChange={(choice) =>
                      change({
                        shown: withOptional(shown, item.uid, choice ? choice === "true" : undefined),
                      })
                    }
                  />
                ))}
                <TwoStepDestroyButton
                  armed={armed}
                  armedKey={uid}
                  setArmed={setArmed}
                  label="Remove snapshot"
                  armedLabel="Remove for good"
                  cancelLabel="Keep"
                  onDestroy={() => edit((snapshots) => removeFrom(snapshots, isThis))}
                />
              </div>
            )}
          </Fragment>
        );
      })}
    </CampaignSection>
  );
}
