/** A film whose element or address is replaced goes on where it was. One that the table controls leaves no memory. */

export interface FilmMemory {
  current: { assetUid: string; seconds: number; wasPlaying: boolean } | null;
}

/** Answers its own undo. */
export function rememberFilmPosition(
  film: HTMLVideoElement,
  assetUid: string,
  memory: FilmMemory,
): () => void {
  const listening = new AbortController();
  const on = (event: string, act: () => void) =>
    film.addEventListener(event, act, { signal: listening.signal });
  let isRecording = film.readyState > 0;

  on("loadedmetadata", () => {
    isRecording = true;
    if (memory.current?.assetUid !== assetUid) return void (memory.current = null);
    const { seconds, wasPlaying } = memory.current;
    const last = film.duration > 0 ? Math.max(0, film.duration - 0.25) : Infinity;
    if (Math.min(seconds, last) > 0) film.currentTime = Math.min(seconds, last);
    if (wasPlaying) film.play().catch(() => undefined);
  });
  on("error", () => (isRecording = false));
  for (const event of ["timeupdate", "seeking", "seeked", "play", "pause"])
    on(event, () => {
      if (isRecording && !film.error)
        memory.current = { assetUid, seconds: film.currentTime, wasPlaying: !film.paused };
    });
  return () => listening.abort();
}
