/*
 * Lays out the artwork work of one pack: bringing pictures in, following the running work, and
 * acting on the rows. The object from useArtwork is handed whole to the table, the progress line
 * and the dock, so they share the same rows, selection and busy state. The tab itself holds just
 * the picture whose entry is being changed. The table sets it, which opens the dialog, and the
 * dialog's choice goes back through artwork.update.
 */
import { useState } from "react";
import { Link } from "react-router";

import { counted } from "../../../common/display-words.ts";
import type { ArtworkImportView } from "../../../common/studio/artwork.ts";
import type { PackSummary } from "../../../common/studio/registry.ts";
import { bridge } from "../../bridge/devadidov.ts";
import { useFileDrop } from "../../editing/assets/file-drop.ts";
import { Button } from "../../widgets/button.tsx";
import { SelectionDock } from "../../widgets/selection-dock.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { Spinner } from "../../widgets/spinner.tsx";
import { ReadProblem, WorkNotice } from "../shared/use-work.tsx";
import { studioPackRoute } from "../studio-routes.ts";
import { mayBeApproved } from "./artwork-actions.ts";
import { ArtworkTable, artworkButton, leaveOutButton, shipButton } from "./artwork-table.tsx";
import { AssignDialog } from "./assign-dialog.tsx";
import { type Artwork, useArtwork } from "./use-artwork.ts";

export function ArtworkTab({ pack }: { pack: PackSummary }) {
  const artwork = useArtwork(pack);
  const { imports, report, rows, chosen, work, bringIn } = artwork;
  // Null means the dialog is closed. This holds the picture as it was when clicked, not a key that
  // is looked up again.
  const [changed, setChanged] = useState<ArtworkImportView | null>(null);
  // bringIn gets a function instead of a promise, so the bridge call starts when bringIn runs it.
  // The two buttons below follow the same pattern.
  const drop = useFileDrop((paths) => bringIn(() => bridge().artworkImportsExpand(paths)), work.isBusy);
  const choose = (what: "files" | "folder", label: string) => (
    <Button disabled={work.isBusy} onClick={() => bringIn(() => bridge().artworkImportsChoose(what))}>
      {label}
    </Button>
  );
  // Progress also shows before the first report, when there is neither a value nor a problem. A
  // failed report ends that state, so the spinner does not turn forever beside the error.
  return (
    <div className="studio-stack" {...drop}>
      <div className="studio-drop">
        <div className="hvk-actions">
          Drop pictures here, or
          {choose("files", "Choose pictures…")}
          {choose("folder", "Choose folder…")}
        </div>
        <p className="hvk-note">
          PNG, JPG or WebP. Tavro suggests an entry for each by its file name; nothing ships until you approve
          it.
        </p>
      </div>
      <ReadProblem of={[imports, report]} />
      <WorkNotice work={work} />
      {(work.isBusy || (!report.value && !report.problem)) && <Progress artwork={artwork} />}
      {report.value?.kind === "blocked" && (
        <SeverityNotice
          severity="info"
          actions={
            pack.entry_ids.length > 0 && (
              <Link to={studioPackRoute(pack.pack_id, "validation")}>Open the validation</Link>
            )
          }
        >
          {report.value.message}
        </SeverityNotice>
      )}
      {rows.length > 0 && <ArtworkTable artwork={artwork} onChange={setChanged} />}
      {chosen.length > 0 && <ChosenPictures artwork={artwork} />}
      {changed && (
        <AssignDialog
          picture={changed}
          candidates={artwork.candidates}
          pairs={artwork.pairs}
          nameOf={artwork.nameOf}
          onClose={() => setChanged(null)}
          onAssign={(match) => {
            // Closing first is harmless to the next line: setChanged affects the next render,
            // while this handler still holds the picture.
            setChanged(null);
            artwork.update(changed, { match });
          }}
        />
      )}
    </div>
  );
}

/**
 * The count of finished items is raised by one to name the current one: with 2 done of 5 it reads
 * "3 of 5". Stop is offered for batches of more than one item.
 */
function Progress({ artwork: { batch, stop } }: { artwork: Artwork }) {
  return (
    <div className="hvk-actions">
      <Spinner>
        {batch ? `${batch.verb} ${batch.done + 1} of ${batch.of}…` : "Looking at the artwork…"}
      </Spinner>
      {batch && batch.of > 1 && (
        <Button size="small" onClick={stop}>
          Stop
        </Button>
      )}
    </div>
  );
}

function ChosenPictures({ artwork }: { artwork: Artwork }) {
  const { chosen, approve, selection } = artwork;
  const button = artworkButton(artwork);
  // A mixed selection gets both buttons, since one pair of each kind is enough. Imports count for
  // neither, so a selection of imports alone shows just Approve and Clear.
  const hasPair = (isLeftOut: boolean) =>
    chosen.some((row) => row.kind === "pair" && (row.pair.status === "left-out") === isLeftOut);
  // Approve is enabled as soon as one chosen row may be approved, yet it passes on the whole
  // selection.
  return (
    <SelectionDock
      actions={[
        button(
          "Approve",
          () => approve(chosen),
          !chosen.some(mayBeApproved) && "Nothing here waits for approval",
        ),
        hasPair(false) && leaveOutButton(artwork, chosen),
        hasPair(true) && shipButton(artwork, chosen),
        button("Clear", selection.clear),
      ]}
    >
      {counted(chosen.length, "picture")} selected
    </SelectionDock>
  );
}
