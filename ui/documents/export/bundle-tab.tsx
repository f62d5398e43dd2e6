/*
 * Lets the person choose engine files and a destination, start or stop the writing, and read how
 * it went. It keeps no state of its own: choices, folder, progress, problem and result live in the
 * writer, and the buttons call back into it. The bundle is used for its level and to see whether
 * there is anything to write. Once a result and a destination are both there, the outcome is put
 * into sentences below the buttons.
 */
import { counted } from "../../../common/display-words.ts";
import { Button } from "../../widgets/button.tsx";
import { ProgressBar } from "../../widgets/progress-bar.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { ShowInFolder } from "../../widgets/show-in-folder.tsx";
import { TickBox } from "../../widgets/tick.tsx";
import type { Bundle } from "./build-bundle.ts";
import type { EngineChoices } from "./engine-files.ts";
import type { useBundleExport } from "./use-export.ts";
import type { BundleWritten } from "./write-bundle.ts";

/**
 * Can be drawn before the bundle is ready: the write button is then disabled, and the note "No
 * entry would travel." waits for a bundle that is known to be empty.
 */
export function BundleTab({
  writer,
  bundle,
}: {
  /**
   * Typed by what the hook returns, so a change to the hook shows up here as a type error.
   */
  writer: ReturnType<typeof useBundleExport>;
  /** Null while it is being put together. */
  bundle: Bundle | null;
}) {
  const { destination, engine, isBusy, problem, result } = writer;
  // Makes a tick box for one engine choice and hands the writer just the key that changed. It is
  // locked during a run, so the choices cannot shift under files that are being written.
  const tick = (key: keyof EngineChoices, words: string) => (
    <TickBox checked={engine[key]} disabled={isBusy} onChange={(on) => writer.chooseEngine({ [key]: on })}>
      {words}
    </TickBox>
  );
  // While the bundle is null its threshold is unknown, and the first note takes the wording for a
  // level below "all". The options for plain text and pictures show only with JSON or CSV ticked,
  // as they shape those files alone; hiding them does not reset them.
  return (
    <>
      <p className="hvk-note">
        Every entry travels as a markdown file, with its pictures
        {bundle?.manifest.threshold === "all"
          ? " and its designer notes"
          : "; a picture that no entry shows or links to stays at home"}
        . Whoever has Tavro can open the folder as a world, without your calendars and entry types: those
        travel only in a copy of this world’s own folder. To give somebody a story as a PDF or a Word
        document, export it from its page under <a href="#/documents">Documents</a>.
      </p>
      <section className="hvk-stack">
        <h2 className="hvk-heading">For a game engine</h2>
        <p className="hvk-note">These files can come along.</p>
        {tick("json", "One JSON file of all entries")}
        {tick("csv", "A CSV data table for each entry type")}
        {(engine.json || engine.csv) && (
          <div className="hvk-stack export__options">
            {tick("plain", "Plain text: no markdown, and links as names")}
            {tick("pictures", "List each entry’s pictures")}
          </div>
        )}
      </section>
      <section className="hvk-stack">
        <h2 className="hvk-heading">Destination</h2>
        <p className="hvk-note">
          A folder outside this world, best an empty one. Files of the same name are replaced; all else stays,
          even what an earlier export at a higher spoiler level put there.
        </p>
        <div className="hvk-actions">
          <Button icon="folder-output" disabled={isBusy} onClick={() => void writer.chooseFolder()}>
            Choose a folder…
          </Button>
          {destination && <span className="export__path">{destination}</span>}
        </div>
      </section>
      <div className="hvk-stack">
        <div className="hvk-actions">
          <Button
            look="primary"
            disabled={!bundle?.entries.length}
            busy={isBusy}
            busyLabel="Writing…"
            onClick={() => void writer.write()}
          >
            Write the bundle
          </Button>
          {isBusy && <Button onClick={writer.stop}>Stop</Button>}
          {bundle?.entries.length === 0 && <span className="hvk-note">No entry would travel.</span>}
        </div>
        {isBusy && <ProgressBar value={writer.done} label="Writing the bundle" />}
        {problem && (
          <SeverityNotice severity="danger" live>
            {problem}
          </SeverityNotice>
        )}
        {result && destination !== null && <Written result={result} destination={destination} />}
      </div>
    </>
  );
}

/**
 * Sums up a run, also one that was stopped or partly failed. The link to the folder is offered
 * only if at least one file was written, as otherwise there may be nothing to see there.
 */
function Written({ result, destination }: { result: BundleWritten; destination: string }) {
  const { writtenFiles, copiedImages, skippedImages, errors, isStopped } = result;
  // Parts that do not apply are false and get filtered out before joining. With 5 files, 2 copied
  // and 1 skipped it reads "Wrote 5 files and copied 2 attached files. 1 attached file was missing
  // or could not be copied." The sentence on errors must stay last: its colon leads into the list
  // below.
  const sentences = [
    isStopped && "Stopped: the bundle is not complete.",
    copiedImages > 0
      ? `Wrote ${counted(writtenFiles, "file")} and copied ${counted(copiedImages, "attached file")}.`
      : `Wrote ${counted(writtenFiles, "file")}.`,
    skippedImages > 0 &&
      `${counted(skippedImages, "attached file was", "attached files were")} missing or could not be copied.`,
    errors.length > 0 && `${counted(errors.length, "item")} failed:`,
  ];
  // One skipped picture or one error is enough to turn the notice from "ok" to "warn", even if the
  // run reached its end.
  const isWhole = !isStopped && skippedImages === 0 && errors.length === 0;
  return (
    <>
      <SeverityNotice
        severity={isWhole ? "ok" : "warn"}
        live
        actions={writtenFiles > 0 && <ShowInFolder path={destination} />}
      >
        {sentences.filter(Boolean).join(" ")}
      </SeverityNotice>
      {errors.length > 0 && (
        <ul className="export__list export__failures" aria-label="Failed items">
          {errors.map((error, position) => (
            <li key={position}>{error}</li>
          ))}
        </ul>
      )}
    </>
  );
}
