/*
 * Shows a standing warning for as long as the world store lists damaged settings files, and
 * nothing when that list is empty. Its button hands over to beginSettingsAnew, and the sentence
 * turns to singular or plural by the number of files.
 */
import { inWords } from "../../common/display-words.ts";
import { useWorldStore } from "../store/world-store.ts";
import { Button } from "../widgets/button.tsx";
import { SeverityNotice } from "../widgets/severity-notice.tsx";
import { beginSettingsAnew } from "./worlds/open-anyway.ts";

/** Told as the world opens, and not by the first save that is refused. */
export function DamagedSettingsBanner() {
  const files = useWorldStore((world) => world.damagedSettings);
  // Returns only after the store hook has run, since React needs the same hooks on each render.
  if (files.length === 0) return null;
  return (
    <SeverityNotice
      severity="warn"
      variant="banner"
      live
      data-testid="damaged-settings"
      actions={
        <Button size="small" onClick={() => void beginSettingsAnew()}>
          Begin anew…
        </Button>
      }
    >
      Some settings of this world cannot be changed: {inWords(files)} {files.length === 1 ? "is" : "are"}{" "}
      damaged, or a newer version of Tavro wrote {files.length === 1 ? "it" : "them"}.
    </SeverityNotice>
  );
}
