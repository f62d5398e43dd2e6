/*
 * Draws the boxes of a scene, each with its art, map or words, and keeps films in step with the
 * table. PlayerStage asks for the media of all boxes at once and hands the result down. Each
 * StageBoxView then looks for a playback track for its art: with one, useTrack receives the film
 * and the track; without one, the player has the controls and the position is remembered across a
 * change of element.
 */
import { use, useEffect, useRef, useState } from "react";
import { useStore } from "zustand";

import type { MapProjection } from "../../../../common/campaign/board/projected-map.ts";
import { AudienceBoard } from "../../board/audience-board.tsx";
import { placementStyle } from "../../scenes/stage-frame.tsx";
import { TableMapContext } from "../map/use-table-map.ts";
import { TAP_FOR_SOUND } from "../media/playback.ts";
import { useMedia, type WatchedMedia } from "../media/use-media.ts";
import { useTrack } from "../media/use-track.ts";
import { useTable } from "../table/table-context.ts";
import { type FilmMemory, rememberFilmPosition } from "./film-memory.ts";
import { artDraw, type StageBox } from "./stage-boxes.ts";

interface PlayerStageProps {
  boxes: readonly StageBox[];
  map: MapProjection | null;
  transition: string | undefined;
}

export function PlayerStage({ boxes, map, transition }: PlayerStageProps) {
  // Spotlit art asks with priority 1 and the rest with 2. Videos are streamed, other art is
  // fetched as a blob, and boxes without art ask for nothing.
  const media = useMedia(
    boxes.flatMap(({ art, spotlit }) =>
      art ? [{ id: art.uid, priority: spotlit ? 1 : 2, mode: art.kind === "video" ? "stream" : "blob" }] : [],
    ),
  );
  return (
    <div
      className="hvk-stage"
      data-theme="hearth"
      data-theme-mode="dark"
      data-transition={transition}
      data-testid="stage-frame"
    >
      {boxes.map((box) => (
        <StageBoxView key={box.projectionUid} box={box} media={media} map={map} />
      ))}
    </div>
  );
}

function StageBoxView({
  box,
  media,
  map,
}: {
  box: StageBox;
  media: WatchedMedia;
  map: MapProjection | null;
}) {
  const { art } = box;
  const drawn = artDraw(art, (uid) => media.heldFor(uid));
  // A track for this art means that the table controls the film, which hides the player's controls
  // and switches the position memory off.
  const track = useStore(useTable().model).playback.find(
    ({ sessionMediaUid }) => sessionMediaUid === art?.uid,
  );
  // The tiles can be something other than an object, and `typeof null` is also "object", hence
  // both the type check and the `?.`.
  const tileMap = use(TableMapContext)?.tiles;
  const tiles = typeof tileMap === "object" ? tileMap?.placed : undefined;
  const isControlled = track !== undefined;
  // Kept as state and not as a ref, so that a new video element causes a render and the effects
  // below run for it. The element is replaced whenever its source changes, because the source is
  // its key.
  const [film, setFilm] = useState<HTMLVideoElement | null>(null);
  const needsTap = useTrack(film, track);
  // Belongs to the box, so it outlives the video element and can hand the position on to the next
  // one.
  const memory = useRef<FilmMemory["current"]>(null);
  const uid = art?.uid ?? "";
  // The returned undo takes the listeners off the old element before the next one is set up. Once
  // a track takes over, the memory is cleared, so a film released later does not jump back to
  // where the player had left it.
  useEffect(() => {
    if (isControlled) memory.current = null;
    return film && !isControlled ? rememberFilmPosition(film, uid, memory) : undefined;
  }, [film, uid, isControlled]);

  // Images and videos share this handler, which tells the fetcher which art the browser failed to
  // show.
  const onError = () => media.fetcher.reportUnsupported(uid);
  return (
    <div
      className="hvk-stage__box"
      style={placementStyle(box.placement)}
      data-testid={`stage-box-${box.projectionUid}`}
      data-art={drawn.draw}
      data-spotlit={box.spotlit}
      data-dimmed={box.dimmed}
      data-off-frame={box.offFrame || undefined}
      aria-hidden={box.dimmed || undefined}
    >
      {map && box.mapUid === map.map_uid && <AudienceBoard map={map} tiles={tiles} label="The map" />}
      {drawn.draw === "image" && (
        <img
          src={drawn.src}
          alt=""
          draggable={false}
          onError={onError}
          data-testid="stage-art-image"
          data-media={uid}
        />
      )}
      {drawn.draw === "video" && (
        <video
          key={drawn.src}
          ref={setFilm}
          src={drawn.src}
          loop={art?.loop}
          controls={!isControlled && !box.dimmed}
          preload="metadata"
          playsInline
          onError={onError}
          onLoadedMetadata={() => media.fetcher.reportElementReady(uid)}
          data-testid="stage-art-video"
          data-media={uid}
          data-loop={art?.loop}
          data-controlled={isControlled}
        />
      )}
      <div>
        <small>{box.kindLabel}</small>
        {"note" in drawn && <small data-testid={`stage-art-${drawn.draw}`}>{drawn.note}</small>}
        {needsTap && <small>{TAP_FOR_SOUND}</small>}
        {box.caption && <b>{box.caption}</b>}
        {box.lines.map((line, index) => (
          <p key={index}>{line}</p>
        ))}
      </div>
    </div>
  );
}
