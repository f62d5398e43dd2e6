/*
 * Finds the playback track that belongs to the current Scene's audio and plays it through a hidden
 * audio element, with one line of text saying how that goes. The address comes from `useMedia`,
 * `useTrack` keeps the element at the table's playhead, and the element's own events report back
 * to the fetcher.
 */
import { useState } from "react";
import { useStore } from "zustand";

import { Icon } from "../../../widgets/icon.tsx";
import type { PlaybackTrack } from "../table/table-reading.ts";
import { useTable } from "../table/table-context.ts";
import { ambienceLine } from "./playback.ts";
import { useMedia } from "./use-media.ts";
import { useTrack } from "./use-track.ts";

/** The Scene's own sound, on every page. A track that an earlier Scene left playing at the service is not heard. */
export function TableSound() {
  const { publication, playback } = useStore(useTable().model);
  const uid = publication?.scene?.audio?.assetProjectionUid;
  const track = playback.find(({ sessionMediaUid }) => sessionMediaUid === uid);
  // The key gives another sound a new component, so the old element and its playing state are not
  // carried over.
  return track && <Sound key={uid} track={track} />;
}

function Sound({ track }: { track: PlaybackTrack }) {
  const id = track.sessionMediaUid;
  const media = useMedia([{ id, priority: 0, mode: "stream" }]);
  // Kept as state and not as a ref, because `useTrack` can only attach after a render that sees
  // the element.
  const [element, setElement] = useState<HTMLAudioElement | null>(null);
  const [isPlaying, setPlaying] = useState(false);
  const needsTap = useTrack(element, track);
  const src = media.sourceOf(id);
  return (
    <p className="hvk-note companion-sound" role="status" data-testid="player-ambience">
      <Icon name="volume-2" />
      {ambienceLine({ held: media.heldFor(id), isPlaying, needsTap })}
      {src && (
        <audio
          ref={setElement}
          src={src}
          preload="auto"
          onPlay={() => setPlaying(true)}
          onPause={() => setPlaying(false)}
          onError={() => media.fetcher.reportUnsupported(id)}
          onLoadedMetadata={() => media.fetcher.reportElementReady(id)}
        />
      )}
    </p>
  );
}
