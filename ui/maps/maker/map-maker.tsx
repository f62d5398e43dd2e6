/*
 * Opens the drawing session of the entry being edited and shows the map maker once it is there.
 * The session comes from a store kept per edit controller, so leaving this screen and returning
 * finds the same editor and history. The context hands it to the canvas, the side panel and the
 * notices. Until it is open, or if opening fails, an empty canvas holds the place.
 */
import { useEffect, useState, type CSSProperties } from "react";
import { useStore } from "zustand";

import { messageOf } from "../../../common/unknown-values.ts";
import { useEditController, useIsReadOnly } from "../../editing/form/use-edit-controller.ts";
import { WorkspaceHead } from "../../graphs/canvas/workspace-head.tsx";
import { Button } from "../../widgets/button.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { INK, PAPER } from "../drawing/drawing.ts";
import { SidePanel } from "../panels/side-panel.tsx";
import { MapCanvas } from "./map-canvas.tsx";
import { sessionOf, type MapSession } from "./map-session.ts";
import { SessionContext, useMapSession } from "./session-context.ts";

/**
 * The session exists only in the open state, so nothing below can be rendered without one.
 */
type Opening =
  | { kind: "opening" }
  | { kind: "failed"; message: string }
  | { kind: "open"; session: MapSession };

export function MapMaker() {
  const controller = useEditController();
  const isReadOnly = useIsReadOnly(controller);
  const [opening, setOpening] = useState<Opening>({ kind: "opening" });
  // "Try again" sets the state back to opening, which runs this again. A failed session has been
  // dropped from the store by then, so the retry reads the file anew; a session still opening is
  // shared.
  useEffect(() => {
    if (opening.kind !== "opening") return;
    sessionOf(controller).then(
      (session) => setOpening({ kind: "open", session }),
      (error: unknown) => setOpening({ kind: "failed", message: messageOf(error) }),
    );
  }, [controller, opening.kind]);

  return (
    <>
      <WorkspaceHead />
      {opening.kind === "failed" && (
        <SeverityNotice
          severity="danger"
          variant="banner"
          actions={<Button onClick={() => setOpening({ kind: "opening" })}>Try again</Button>}
        >
          {`The drawing could not be opened, and its file was left as it is. ${opening.message}`}
        </SeverityNotice>
      )}
      {opening.kind === "open" ? (
        <SessionContext value={opening.session}>
          <FileNotices />
          <div className="hvk-room" style={{ "--paper": PAPER, "--ink": INK } as CSSProperties}>
            <MapCanvas isReadOnly={isReadOnly} />
            <SidePanel isReadOnly={isReadOnly} />
          </div>
        </SessionContext>
      ) : (
        <div className="hvk-room hvk-canvas" />
      )}
    </>
  );
}

/**
 * Further warnings are only counted: five show as three and ", and 2 more".
 */
const MOST_WARNINGS = 3;

/**
 * Reads the session's own notices store. Dismissing clears it there, so the banner does not return
 * when the screen is mounted again.
 */
function FileNotices() {
  const { notices } = useMapSession();
  const { warnings, keptAs } = useStore(notices);
  // A save that kept an older file clears the warnings and sets `keptAs`, so the banner changes
  // from the reading trouble to the name of the kept file.
  if (warnings.length === 0 && keptAs === null) return null;
  const more = warnings.length > MOST_WARNINGS ? `, and ${warnings.length - MOST_WARNINGS} more` : "";
  return (
    <SeverityNotice
      severity="warn"
      variant="banner"
      live
      actions={
        <Button look="quiet" onClick={() => notices.setState({ warnings: [], keptAs: null })}>
          Dismiss
        </Button>
      }
    >
      {keptAs === null
        ? `Not all of this drawing could be read: ${warnings.slice(0, MOST_WARNINGS).join("; ")}${more}. Nothing is written until you change it, and what is on the disk is kept.`
        : `Your drawing is saved. The file that was there before is kept as ${keptAs}.`}
    </SeverityNotice>
  );
}
