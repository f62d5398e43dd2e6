import { useEffect } from "react";
import { useLocation } from "react-router";

import { NamingOverlay } from "../../editors/naming/naming-overlay.tsx";
import { useUiStore } from "../../services/frame-state.ts";
import { AboutBox } from "../app-about.tsx";
import { BinToast } from "../bin/bin-toast.tsx";
import { CreateEntryDialog } from "../library/create-entry-dialog.tsx";
import { CommandPalette } from "../palette/palette.tsx";
import { Tour } from "../tour/tour.tsx";
import { ShortcutSheet } from "./shortcuts-sheet.tsx";

/** What opens over any screen. */
export function FrameOverlays() {
  const newEntry = useUiStore((state) => state.newEntry);
  const endNewEntry = useUiStore((state) => state.endNewEntry);
  // Back, or a link in the dialog itself, leads to a screen that it would cover.
  const { pathname } = useLocation();
  useEffect(endNewEntry, [endNewEntry, pathname]);
  return (
    <>
      <CommandPalette />
      <ShortcutSheet />
      <AboutBox />
      <NamingOverlay />
      <Tour />
      <BinToast />
      {newEntry && <CreateEntryDialog {...newEntry} onClose={endNewEntry} />}
    </>
  );
}
