/*
 * Shows the assistant's picture as a looping silent film or as its still poster. The system's wish
 * for less motion, the app's own setting and a film that failed to play each lead to the poster.
 */
import { useState } from "react";

import { useSettingsStore } from "../../store/settings-store.ts";
import { ASSISTANT_SCENE } from "../../widgets/brand-art.ts";
import { useMediaQuery } from "./use-media-query.ts";

/** The writing quill: a film, or its first moment where nothing is to move. */
export function AskTavroScene({ compact = false }: { compact?: boolean }) {
  const systemWantsStillness = useMediaQuery("(prefers-reduced-motion: reduce)");
  const personWantsStillness = useSettingsStore((settings) => settings.accessibility.reduceMotion);
  const [hasFailed, setFailed] = useState(false);
  // `hasFailed` is not set back, so after a playback error the poster stays until the scene is
  // mounted again.
  const isStill = systemWantsStillness || personWantsStillness || hasFailed;
  // `compact` is tested first and shows the poster even where motion is welcome. With `compact`
  // false and one of the three reasons true, the result is "still"; with none of them, "video".
  const variant = compact ? "compact" : isStill ? "still" : "video";
  return (
    <div className="ask-scene" data-variant={variant} data-testid="ask-tavro-scene">
      {variant === "video" ? (
        <video
          src={ASSISTANT_SCENE.video}
          poster={ASSISTANT_SCENE.poster}
          autoPlay
          loop
          muted
          playsInline
          preload="auto"
          disablePictureInPicture
          onError={() => setFailed(true)}
          data-testid="ask-tavro-scene-video"
        />
      ) : (
        <img src={ASSISTANT_SCENE.poster} alt="" draggable={false} />
      )}
    </div>
  );
}
