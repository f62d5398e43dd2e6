import { AboutBox } from "../app-about.tsx";
import { BinToast } from "../bin/bin-toast.tsx";
import { useUiStore } from "../../services/frame-state.ts";
import { CreateEntryDialog } from "../library/create-entry-dialog.tsx";
import { CommandPalette } from "../palette/palette.tsx";
import { ShortcutSheet } from "./shortcuts-sheet.tsx";
import { Tour } from "../tour/tour.tsx";

/** What opens over any screen. */
export function FrameOverlays() {
  const newEntry = useUiStore((state) => state.newEntry);
  const endNewEntry = useUiStore((state) => state.endNewEntry);
  return (
    <>
      <CommandPalette />
      <ShortcutSheet />
      <AboutBox />
      <Tour />
      <BinToast />
      {newEntry && <CreateEntryDialog {...newEntry} onClose={endNewEntry} />}
    </>
  );
}
