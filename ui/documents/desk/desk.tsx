/*
 * Lays out the desk: tools and text in the middle, chapters, outline and fields on one side, the
 * world on the other, and the footer below. useDesk holds the document's state and its editors,
 * and the parts here read it and call back into it. The text shows as one of four views, by format
 * and by whether it is being read or written. Presses on links pass through two stages: the mouse
 * press is held back from the editor, and the click then opens the entry beside the text or offers
 * to make it.
 */
import { useEffect, useMemo, useState, type MouseEvent } from "react";
import { useLocation } from "react-router";

import { inWords } from "../../../common/display-words.ts";
import { useAskedLink } from "../../editing/form/asked-field.ts";
import { EditConflictNotice } from "../../editing/form/edit-conflict-notice.tsx";
import { EntryGoneNotice } from "../../editing/form/entry-editor-frame.tsx";
import { TitleInput } from "../../editing/form/title-input.tsx";
import { EditControllerProvider } from "../../editing/form/use-edit-controller.ts";
import { StubCreateDialog } from "../../editing/rich-text/stub-create-dialog.tsx";
import { EntryBody } from "../../entries/entry-body.tsx";
import { rowKey, type LoadedEntry } from "../../store/loaded-entry.ts";
import { textsIn } from "../../store/rules/stored-values.ts";
import { schemaOf, useSchemasStore } from "../../store/schemas-store.ts";
import { useShownEntries } from "../../store/use-visible-entries.ts";
import { useLoaded } from "../../store/world-data.ts";
import { Button } from "../../widgets/button.tsx";
import { EntryTypeLabel } from "../../widgets/entry-type-label.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { keepCaret } from "../../widgets/typing-target.ts";
import { nameOfDocument } from "../books.ts";
import { BesidePanel } from "../panels/beside-panel.tsx";
import { CastPanel } from "../panels/cast-panel.tsx";
import { ChaptersPanel } from "../panels/chapters-panel.tsx";
import { NarrativeMentionsRail } from "../panels/mentions-rail.tsx";
import { NotEntriesYetPanel } from "../panels/not-entries-yet-panel.tsx";
import { OutlinePanel } from "../panels/outline-panel.tsx";
import { ProseChecksPanel } from "../panels/prose-checks-panel.tsx";
import { useOutline } from "../panels/use-outline.ts";
import { ProseEditor } from "../prose/prose-editor.tsx";
import { ScriptEditor } from "../screenplay/editor/script-editor.tsx";
import { ScriptReadView } from "../screenplay/script-read-view.tsx";
import { DeskFooter } from "./desk-footer.tsx";
import { type DeskPane, DeskTools } from "./desk-tools.tsx";
import { DocumentFields } from "./document-fields.tsx";
import { useDesk } from "./use-desk.ts";

const SCRIPT_HINT = "Scene headings become the outline. Start a line with INT. or EXT. for a scene.";

/** A press on these opens their entry, or makes the one that is missing. */
const MISSING_LINK = "[data-wiki-link].hvk-entry-link--broken";
/**
 * A link counts when it names the type of its entry and is not a picture, or when it is marked as
 * broken. Pictures are left out so that a press on one still reaches the editor.
 */
const FOLLOWED_LINK = `[data-wiki-link][data-entry-type]:not(.hvk-editor__picture), ${MISSING_LINK}`;

/**
 * Asked anew on every call, so a resized window is taken into account: 1023 pixels still count as
 * narrow, 1024 do not.
 */
const liesOverText = () => matchMedia("(max-width: 1023px)").matches;
/**
 * Kept outside the component, because going to another chapter mounts a new desk and would lose
 * component state. It lasts until the page is reloaded.
 */
let lastOpenPane: DeskPane | null = null;

/** The links to other chapters lie in a pane, which stays open on the way. */
function useOpenPane() {
  // A narrow window starts with both panes closed, or the remembered one would cover the text.
  const [openPane, setOpenPane] = useState(() => (liesOverText() ? null : lastOpenPane));
  // The void makes the effect return nothing; React would otherwise receive the assigned pane as
  // its cleanup function.
  useEffect(() => void (lastOpenPane = openPane), [openPane]);
  return [openPane, setOpenPane] as const;
}

/** One document to read and write, with the world at its sides. */
export function Desk({ saved }: { saved: LoadedEntry }) {
  const desk = useDesk(saved);
  const { controller, document, shownText, isScript, isReading, isReadOnly, beside } = desk;
  useLoaded(useSchemasStore);
  const schema = useSchemasStore(({ schemas }) => schemaOf(schemas, "document"));
  const others = useShownEntries("document");
  // Puts the document as it is being edited in the place of its saved row, so a new name shows
  // among the chapters before it is saved. With rows a, b and c and b open, the result is a, the
  // draft of b, c. If the list lacks the open document, it is not added. The memo also keeps the
  // array the same between renders, which matters because books.ts caches its groupings by array.
  const documents = useMemo(
    () => others.map((row) => (row.entry.id === document.entry.id ? document : row)),
    [others, document],
  );
  // State rather than a ref: once the article is mounted the desk renders again, and useOutline
  // receives the element instead of null.
  const [sheet, setSheet] = useState<HTMLElement | null>(null);
  // Reported by the script editor alone. The footer is given 0 for prose, so a count left from a
  // screenplay does not show after a change of format.
  const [pages, setPages] = useState(0);
  const [openPane, setOpenPane] = useOpenPane();
  // The broken link whose entry is about to be made; null keeps the dialog closed.
  const [missing, setMissing] = useState<{ slug: string; name: string } | null>(null);
  // A read-only document passes null, so there is no editor for an asked link to act on.
  useAskedLink(isReadOnly ? null : desk.editor);
  const outline = useOutline(sheet, desk.editor, shownText);
  // Runs in the capture phase, before the mouse press reaches the editor inside. Any press on the
  // page closes the left pane in a narrow window, but only one on a link goes further than that.
  const press = (event: MouseEvent) => {
    // In a narrow window the left pane lies over the text. Beside it a pane stays: the text must not move under the pointer.
    if (liesOverText()) setOpenPane((pane) => (pane === "document" ? null : pane));
    // Who looks a link up writes on where they were. Selected, the link would be replaced by their next letter.
    if (!(event.target as Element).closest(FOLLOWED_LINK)) return;
    // Preventing the default leaves the focus and the selection alone, and stopping the event
    // keeps it from the editor. The click is an event of its own and still arrives at onClick
    // below.
    event.preventDefault();
    event.stopPropagation();
  };

  return (
    <EditControllerProvider value={controller}>
      <EntryGoneNotice controller={controller} />
      {schema && <EditConflictNotice controller={controller} schema={schema} />}
      <OpenedScriptNotice />
      <div
        className="hvk-room hvk-desk"
        data-format={isScript ? "screenplay" : "prose"}
        data-testid="desk"
        onMouseDown={keepCaret}
      >
        <aside
          className="hvk-pane"
          aria-label="About the document"
          data-open={openPane === "document" || undefined}
        >
          <ChaptersPanel document={document} documents={documents} />
          <OutlinePanel {...outline} hint={isScript ? SCRIPT_HINT : undefined} />
          <DocumentFields desk={desk} />
        </aside>
        <article ref={setSheet} className="hvk-room__work hvk-desk__sheet">
          <DeskTools
            desk={desk}
            openPane={openPane}
            onTogglePane={(pane) => setOpenPane(pane === openPane ? null : pane)}
          />
          <div
            className="hvk-desk__page"
            data-reading={isReading || undefined}
            onClick={(event) => {
              // Found before the link is followed, as closest also catches a press on something
              // nested within the link.
              const broken = (event.target as Element).closest<HTMLElement>(MISSING_LINK);
              // Following comes first: a link that opens an entry also opens the pane where it
              // appears. Only a link that was not followed, is broken and stands in a writable
              // document leads to the dialog. Its slug is pinned there, so the new entry answers
              // the link as written.
              if (desk.followLink(event)) setOpenPane("world");
              else if (broken && !isReadOnly)
                setMissing({ slug: broken.dataset["slug"] ?? "", name: broken.innerText });
            }}
            onMouseDownCapture={press}
          >
            <EntryTypeLabel type="document" label={isScript ? "Screenplay" : (schema?.name ?? "Document")} />
            {isReading || isReadOnly ? (
              <h1 className="hvk-title hvk-title--large">{nameOfDocument(document)}</h1>
            ) : (
              <TitleInput
                value={document.entry.name}
                placeholder={controller.id}
                onChange={(name) => controller.patch("name", name)}
              />
            )}
            {isReading &&
              (isScript ? (
                <ScriptReadView source={shownText} />
              ) : (
                <EntryBody text={shownText} className="hvk-manuscript" />
              ))}
            {!isReading &&
              (isScript ? (
                <ScriptEditor ref={desk.setScript} onPageCount={setPages} />
              ) : (
                <ProseEditor ref={desk.setProse} checks={desk.checks.marks} />
              ))}
          </div>
        </article>
        <aside
          className="hvk-pane"
          aria-label="The world around the text"
          data-open={openPane === "world" || undefined}
          onClick={desk.followLink}
        >
          {beside && <BesidePanel key={rowKey(beside)} row={beside} onClose={desk.closeBeside} />}
          {isScript && <CastPanel source={shownText} onOpen={desk.openBeside} />}
          <NotEntriesYetPanel
            own={document.entry.id}
            body={shownText}
            isScript={isScript}
            isReadOnly={isReadOnly}
            onLink={desk.linkName}
            onCreated={desk.openBeside}
          />
          <ProseChecksPanel checks={desk.checks} isReadOnly={isReadOnly} />
          <NarrativeMentionsRail body={shownText} />
        </aside>
      </div>
      <DeskFooter desk={desk} pages={isScript ? pages : 0} />
      {missing && (
        <StubCreateDialog
          initialName={missing.name}
          pinnedSlug={missing.slug}
          onDismiss={() => setMissing(null)}
          onCreated={(id) => {
            // Closes the dialog and then shows the new entry beside the text, so the writer stays
            // in the document.
            setMissing(null);
            desk.openBeside(id);
          }}
        />
      )}
    </EditControllerProvider>
  );
}

/** What a script that was just opened from a file holds that other programs keep off the page. */
function OpenedScriptNotice() {
  // Router state can be absent or come from another page, so it is typed as unknown and nothing in
  // it is taken for granted.
  const state = useLocation().state as { readAsText?: unknown } | null;
  // Dismissing lasts as long as this component stays mounted; the router state itself is left as
  // it is.
  const [isRead, setRead] = useState(false);
  // Reduces whatever was passed to a list of texts. An empty list means there is nothing to tell,
  // and no banner appears.
  const signs = textsIn(state?.readAsText);
  if (isRead || signs.length === 0) return null;
  return (
    <SeverityNotice
      severity="info"
      variant="banner"
      actions={<Button onClick={() => setRead(true)}>Dismiss</Button>}
    >
      {`This script has ${inWords(signs)}. Nothing was dropped, but Tavro reads these as text and will print them.`}
    </SeverityNotice>
  );
}
