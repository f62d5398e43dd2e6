/*
 * Shows the sounds of the room as a list with play, volume, loop and remove controls, and the
 * saved mixes below it. Layers and mixes are campaign data, changed through changeTools and handed
 * back in as props, whereas what is playing and what went wrong come from useTableSound. Editing a
 * layer leaves the saved mixes alone, because a mix holds layers of its own. Playing a mix does
 * both: it writes the mix's layers back into the list and then stops and starts sounds to match.
 */
import { useState } from "react";

import { Button } from "../../widgets/button.tsx";
import { IconButton } from "../../widgets/icon-button.tsx";
import { Range } from "../../widgets/range.tsx";
import { Tag } from "../../widgets/tag.tsx";
import { MediaChooser } from "../board/media-field.tsx";
import { QuickAdd } from "../quick-add.tsx";
import { CampaignSection } from "../section-card.tsx";
import { type SoundLayer, type SoundMix, type TableTools, TOOL_SENTENCES } from "../store/table-tools.ts";
import { mintUid } from "../store/uids.ts";
import { changeTools } from "./change-tools.ts";
import { useTableSound } from "./table-sound.ts";

/**
 * The change is given the layers that changeTools hands over, not those of the last render, and
 * the mixes are carried along untouched.
 */
const setLayers = (change: (layers: readonly SoundLayer[]) => readonly SoundLayer[]) =>
  changeTools("ambience", (ambience) => ({ ...ambience, layers: change(ambience.layers) }));

const setMixes = (change: (mixes: readonly SoundMix[]) => readonly SoundMix[]) =>
  changeTools("ambience", (ambience) => ({ ...ambience, mixes: change(ambience.mixes) }));

export function Ambience({ ambience: { layers, mixes } }: Pick<TableTools, "ambience">) {
  const sound = useTableSound(layers);
  const [isChoosing, setChoosing] = useState(false);

  function add(assetRef: string): void {
    // Strips everything up to the last slash, then the last extension: "sounds/rain.loop.mp3"
    // becomes "rain.loop".
    const name = assetRef.replace(/^.*\//, "").replace(/\.[^.]*$/, "");
    // The uid is new for each addition, so the same asset can be in the list twice with separate
    // volumes. Adding a layer does not start it.
    setLayers((all) => [...all, { layerUid: mintUid(), name, assetRef, loop: true, volume: 0.7 }]);
    setChoosing(false);
  }
  // Returns the sentence that explains a refusal, or nothing once the mix is saved. A missing name
  // is reported before a missing sound.
  function saveMix(name: string): string | void {
    if (name === "" || layers.length === 0) return TOOL_SENTENCES[name === "" ? "no-name" : "no-layers"];
    // Takes in the whole list with its present volumes and loops, including layers that are not
    // playing.
    setMixes((all) => [...all, { mixUid: mintUid(), name, layers }]);
  }
  /** The other layers fall silent, and stay in the list. */
  function playMix(mix: SoundMix): void {
    const isInMix = (uid: string) => mix.layers.some(({ layerUid }) => layerUid === uid);
    // The mix's layers go first, with their saved volume and loop, and one that was removed from
    // the list comes back. With A, B, C in the list and a mix of C and A, the result is C, A, B.
    setLayers((all) => [...mix.layers, ...all.filter(({ layerUid }) => !isInMix(layerUid))]);
    for (const uid of sound.playing) if (!isInMix(uid)) sound.stop(uid);
    // Plays the layer as the mix holds it, since the layers of this render still have the settings
    // from before the change.
    for (const layer of mix.layers) sound.play(layer);
  }
  const actions = (
    <>
      {sound.playing.length > 0 && (
        <Button look="quiet" size="small" onClick={sound.stopAll}>
          Stop all
        </Button>
      )}
      <Button look="quiet" size="small" icon="plus" onClick={() => setChoosing(true)}>
        Sound
      </Button>
    </>
  );
  return (
    <CampaignSection title="Sound in this room" actions={actions}>
      {layers.length === 0 && <p className="hvk-note">Sounds added here play on this computer only.</p>}
      {layers.map((layer) => {
        const { layerUid, name } = layer;
        const isPlaying = sound.playing.includes(layerUid);
        // Finds the layer by uid in the current list and replaces just the members given, so a
        // volume change keeps the loop setting.
        const patch = (change: Partial<SoundLayer>) =>
          setLayers((all) => all.map((one) => (one.layerUid === layerUid ? { ...one, ...change } : one)));
        // The slider works in whole percent while the layer stores 0 to 1, so 70 is saved as 0.7.
        // Rounding is needed on the way back, as 0.29 * 100 comes out slightly below 29.
        return (
          <div key={layerUid}>
            <div className="campaign-line">
              <IconButton
                small
                icon={isPlaying ? "circle-stop" : "play"}
                label={`${isPlaying ? "Stop" : "Play"} ${name}`}
                onClick={() => (isPlaying ? sound.stop(layerUid) : sound.play(layer))}
              />
              <span className="hvk-clip" style={{ flex: "0 0 35%" }}>
                {name}
              </span>
              <Range
                label={`Volume of ${name}`}
                min={0}
                max={100}
                value={Math.round(layer.volume * 100)}
                onChange={(percent) => patch({ volume: percent / 100 })}
              />
              <IconButton
                small
                icon="refresh-cw"
                label={`Loop ${name}`}
                pressed={layer.loop}
                onClick={() => patch({ loop: !layer.loop })}
              />
              <IconButton
                small
                icon="x"
                label={`Remove ${name}`}
                onClick={() => setLayers((all) => all.filter((one) => one.layerUid !== layerUid))}
              />
            </div>
            {sound.problems.has(layerUid) && (
              <p className="campaign-problem" role="alert">
                {sound.problems.get(layerUid)}
              </p>
            )}
          </div>
        );
      })}
      {mixes.length > 0 && (
        <div className="campaign-row">
          {mixes.map((mix) => (
            <Tag
              key={mix.mixUid}
              removeLabel={`Forget ${mix.name}`}
              onRemove={() => setMixes((all) => all.filter((one) => one !== mix))}
            >
              <Button look="link" title="Play this mix" onClick={() => playMix(mix)}>
                {mix.name}
              </Button>
            </Tag>
          ))}
        </div>
      )}
      <QuickAdd label="Name of the mix" action="Save mix" onAdd={saveMix} />
      {isChoosing && (
        <MediaChooser kind="audio" isForHere onChoose={add} onDismiss={() => setChoosing(false)} />
      )}
    </CampaignSection>
  );
}
