/*
 * Draws the import screen and holds no state of its own. usePickListImport supplies the draft that
 * was read, its problems and the actions, and the screen sends edits back as functions from one
 * draft to the next. Because the problems and the right to create are derived from the draft, a
 * tick or a replacement of dashes changes them at the next render. While a job runs, the controls
 * for reading, ticking, replacing and creating are disabled.
 */
import { counted } from "../../../common/display-words.ts";
import "./pick-lists.css";
import { Button } from "../../widgets/button.tsx";
import { CollapsibleSection } from "../../widgets/section.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { Table } from "../../widgets/table.tsx";
import { TickBox } from "../../widgets/tick.tsx";
import { type DraftList, type DraftPack, kept, withoutLongDashes, withRemoved } from "./pack-draft.ts";
import { LONG_DASH_NOTE } from "./pack-plan.ts";
import { usePickListImport } from "./use-pick-list-import.ts";

/** Makes studio packs of prepared pick lists. Nothing is written until Create. */
export function PickListImport() {
  const { picked, busy, progress, problem, problems, canCreate, change, pick, create } = usePickListImport();
  // Any running job disables the controls, while the value of busy itself picks the one button
  // that shows it is working.
  const isBusy = busy !== undefined;
  // One box for packs and lists alike; the key alone tells withRemoved which is meant. isOff
  // serves the lists of an unticked pack: they look unticked and cannot be changed, but this only
  // covers their own removed flag and does not write to it.
  const tick = ({ key, name, removed }: DraftPack | DraftList, isOff = false) => (
    <TickBox
      checked={!removed && !isOff}
      disabled={isBusy || isOff}
      onChange={(checked) => change((draft) => withRemoved(draft, key, { removed: !checked }))}
    >
      {name || key}
    </TickBox>
  );
  const tidyButton = (
    <Button size="small" disabled={isBusy} onClick={() => change(withoutLongDashes)}>
      Replace with commas
    </Button>
  );

  // Unticked packs and lists stay on screen so that they can be ticked again. The list count in a
  // pack's line and the number on the Create button go by the kept ones.
  return (
    <div className="list-packs">
      <p className="list-packs__quiet">
        {picked
          ? `Read from ${picked.label}. Untick what you want to leave out.`
          : "Each pack is a folder with a pack.yaml file and an _enums folder that holds its lists. Nothing is saved until you press Create."}
      </p>
      <div className="list-packs__row">
        <Button disabled={isBusy} busy={busy === "zip"} busyLabel="Reading…" onClick={() => pick("zip")}>
          Choose a zip file…
        </Button>
        <Button
          disabled={isBusy}
          busy={busy === "folder"}
          busyLabel="Reading…"
          onClick={() => pick("folder")}
        >
          Choose a folder…
        </Button>
      </div>
      {problem && (
        <SeverityNotice severity="danger" live>
          {problem}
        </SeverityNotice>
      )}
      {problems.map(({ level, text }, place) => (
        <div key={place} data-level={level}>
          <SeverityNotice
            severity={level === "block" ? "warn" : "info"}
            actions={text === LONG_DASH_NOTE ? tidyButton : undefined}
          >
            {`${level === "block" ? "Fix" : "Note"}: ${text}`}
          </SeverityNotice>
        </div>
      ))}
      {picked?.draft.packs.map((pack) => (
        <section key={pack.key} className="list-packs__pack" aria-label={pack.name || pack.key}>
          <div className="list-packs__row">
            <strong>{tick(pack)}</strong>
            <span className="list-packs__quiet">
              {[
                `Version ${pack.version}`,
                counted(kept(pack.lists).length, "list"),
                ...pack.genres.map((genre) => genre.replaceAll("_", " ")),
              ].join(" · ")}
            </span>
          </div>
          {pack.description && <p className="list-packs__quiet">{pack.description}</p>}
          {pack.lists.length > 0 && (
            <Table
              label={`Lists of ${pack.name || pack.key}`}
              rows={pack.lists}
              rowKey={({ key }) => key}
              columns={[
                {
                  key: "name",
                  head: "List",
                  width: "35%",
                  // The copy changes only the label, which is the name, then fileId, then key. The
                  // key stays the same, so the tick still reaches the real list.
                  cell: (list) => tick({ ...list, name: list.name || list.fileId }, pack.removed),
                },
                {
                  key: "first",
                  head: "Begins with",
                  // Up to five values in the draft's order; an empty one takes up a place here as
                  // well.
                  cell: ({ values }) =>
                    values
                      .slice(0, 5)
                      .map(({ value }) => value)
                      .join(" · "),
                },
                {
                  key: "count",
                  head: "Values",
                  number: true,
                  width: "6rem",
                  // Counts empty values too, though they are not saved: a list of three with one
                  // empty shows 3 and is saved with 2.
                  cell: ({ values }) => values.length,
                },
              ]}
            />
          )}
        </section>
      ))}
      {picked && picked.draft.unread.length > 0 && (
        <CollapsibleSection title="Left out" aside={picked.draft.unread.length} defaultOpen>
          <ul className="list-packs__quiet">
            {picked.draft.unread.map((sentence) => (
              <li key={sentence}>{sentence}</li>
            ))}
          </ul>
        </CollapsibleSection>
      )}
      {picked && (
        <div>
          <Button
            look="primary"
            disabled={!canCreate || isBusy}
            busy={busy === "create"}
            busyLabel={progress}
            onClick={create}
          >
            Create {counted(kept(picked.draft.packs).length, "pack")}
          </Button>
        </div>
      )}
    </div>
  );
}
