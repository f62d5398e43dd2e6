import { useEffect, useState } from "react";

import { onComingBack } from "../table/coming-back.ts";
import type { PlaybackTrack } from "../table/table-reading.ts";
import { applyTrackToElement } from "./playback.ts";

/**
 * Makes an element follow the table's track, and answers whether the browser wants a tap first. Without a track the
 * element is the player's own; it is paused once, when the table lets go of it.
 */
export function useTrack(element: HTMLMediaElement | null, track: PlaybackTrack | undefined): boolean {
  const [needsTap, setNeedsTap] = useState(false);
  // Every reading brings the same track anew, and that must not touch the element.
  const written = track && JSON.stringify(track);
  const isControlled = written !== undefined;

  useEffect(() => {
    if (!element || written === undefined) return undefined;
    const listening = new AbortController();
    const { signal } = listening;
    const apply = () => {
      setNeedsTap(false);
      applyTrackToElement(element, JSON.parse(written) as PlaybackTrack, waitForTap, Date.now());
    };
    const waitForTap = () => {
      if (signal.aborted) return;
      setNeedsTap(true);
      // A browser counts the end of a touch as a gesture, not its beginning.
      for (const gesture of ["pointerup", "keydown"])
        window.addEventListener(gesture, apply, { signal, once: true });
    };
    // Only with its length known can a playhead that has gone round be placed.
    element.addEventListener("loadedmetadata", apply, { signal });
    const stop = onComingBack(apply);
    apply();
    return () => {
      listening.abort();
      stop();
    };
  }, [element, written]);

  useEffect(() => (element && isControlled ? () => element.pause() : undefined), [element, isControlled]);
  return needsTap && isControlled;
}
