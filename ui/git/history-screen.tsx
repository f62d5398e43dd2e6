/*
 * Shows one entry's history: a list of versions on one side, and the chosen version compared with
 * the present entry on the other. EntryHistoryScreen finds the entry from the route and stops
 * early when it is absent or hidden. EntryHistory then calls useEntryHistory once and hands its
 * state to the notice, the comparison and the list. Choosing a version changes the selection in
 * that hook, which reads the file and passes it back for Comparison to set against the entry.
 * Actions run through the same hook, so they share one busy state.
 */
import { useMemo, useState } from "react";
import { useNavigate, useParams, useSearchParams } from "react-router";

import { counted, inWords } from "../../common/display-words.ts";
import { findEntryById } from "../store/entry-index.ts";
import { entryRoute } from "../store/entry-route.ts";
import { rowKey, type LoadedEntry } from "../store/loaded-entry.ts";
import { schemaOf, useSchemasStore } from "../store/schemas-store.ts";
import { isEntryHidden } from "../store/rules/visible-entries.ts";
import { frontmatterLinkIds } from "../store/rules/wiki-links.ts";
import type { SpoilerThreshold } from "../store/rules/spoilers.ts";
import { useReader, useSpoilerThreshold } from "../store/use-visible-entries.ts";
import { useEntry, useWorldStore } from "../store/world-store.ts";
import { Button } from "../widgets/button.tsx";
import { EmptyState } from "../widgets/empty-state.tsx";
import { EntryTypeLabel } from "../widgets/entry-type-label.tsx";
import { humanizeLabel } from "../widgets/labels.ts";
import { Page } from "../widgets/page.tsx";
import { RetryButton } from "../widgets/retry-button.tsx";
import { Segments } from "../widgets/segments.tsx";
import { SeverityNotice } from "../widgets/severity-notice.tsx";
import { Spinner } from "../widgets/spinner.tsx";
import { ComparedText, type ComparisonLayout } from "../entries/compared-text.tsx";
import { compareEntries } from "./entry-comparison.ts";
import { useEntryHistory, type HistoryNotice, type ReadVersion } from "./use-entry-history.ts";
import { versionTime } from "./version-list.ts";
import { VersionPicker } from "./version-picker.tsx";

/** The earlier versions of one entry. */
export function EntryHistoryScreen() {
  const { id = "" } = useParams();
  const [search] = useSearchParams();
  // The type from the address narrows the search when it is given; an absent one becomes
  // undefined, because get returns null.
  const entry = useEntry(id, search.get("type") ?? undefined);
  const threshold = useSpoilerThreshold();
  // This comes before EntryHistory is mounted, so for a hidden entry neither its name is shown nor
  // its versions are read.
  if (entry && isEntryHidden(entry, threshold)) {
    return (
      <Page>
        <EmptyState
          icon="eye-off"
          title="The spoiler filter hides this entry"
          body="Its earlier versions are here again once you see more, under Settings › World."
        />
      </Page>
    );
  }
  // The key starts the component afresh for another entry. Otherwise the chosen version, the
  // notice and the limit of one entry would carry over to the next.
  if (entry) return <EntryHistory key={rowKey(entry)} entry={entry} />;
  return (
    <Page>
      <EmptyState
        icon="search"
        title="This entry is not here"
        body="It may have been renamed or moved to the Bin. It has its history again when it comes back."
      />
    </Page>
  );
}

/**
 * Taken from the hook itself, so the components below follow whatever it returns.
 */
type EntryHistoryState = ReturnType<typeof useEntryHistory>;

function EntryHistory({ entry }: { entry: LoadedEntry }) {
  // Called once and passed down. A second call further below would have its own selection, notice
  // and busy state.
  const state = useEntryHistory(entry);
  const { history, days, selected, read, notice, busy } = state;
  // Undefined when no schema is found for the type; the label is then made from the type itself.
  const typeName = useSchemasStore(({ schemas }) => schemaOf(schemas, entry.type)?.name);
  // False for a history that was read but is empty, so that case goes to NoVersions together with
  // loading and failure. While versions exist but the first text has not arrived, the comparison
  // is left out and the list can already be used.
  const hasVersions = history.kind === "ready" && history.versions.length > 0;
  return (
    <Page data-testid="entry-history">
      <div className={hasVersions ? "hvk-split git-history" : undefined}>
        <div className="git-history__page">
          <header>
            <EntryTypeLabel type={entry.type} label={typeName ?? humanizeLabel(entry.type)} />
            <h1 className="hvk-title hvk-title--large">{entry.entry.name}</h1>
          </header>
          {notice && <Notice notice={notice} entry={entry} isBusy={busy !== null} onUndo={state.undo} />}
          {hasVersions ? (
            read && <Comparison entry={entry} read={read} state={state} />
          ) : (
            <NoVersions {...state} />
          )}
        </div>
        {hasVersions && (
          <aside className="git-history__versions">
            <Button
              icon="tag"
              busy={busy === "naming"}
              onClick={() => void state.nameDraft()}
              data-testid="history-name-draft"
            >
              Name this draft…
            </Button>
            <VersionPicker days={days} selected={selected?.hash} onChoose={state.choose} />
            {state.showEarlier && (
              <Button look="quiet" onClick={state.showEarlier}>
                Show earlier versions
              </Button>
            )}
          </aside>
        )}
      </div>
    </Page>
  );
}

/**
 * Stands in the place of the comparison as long as there is nothing to choose from.
 */
function NoVersions({ history, busy, readAgain, startHistory, nameDraft }: EntryHistoryState) {
  switch (history.kind) {
    case "loading":
      return <Spinner>Looking through the history…</Spinner>;
    case "failed":
      // Trying again sets the history back to loading, so this message gives way to the spinner at
      // once.
      return (
        <SeverityNotice severity="danger" live actions={<RetryButton onRetry={readAgain} />}>
          The history could not be read. {history.message}
        </SeverityNotice>
      );
    case "no-repository":
      return (
        <EmptyState
          icon="history"
          title="Earlier versions are not kept"
          body="With git on this computer, Tavro can keep every version of what you write."
          action={{
            label: busy ? "Starting…" : "Keep earlier versions",
            // The promise can be dropped, since the hook catches a failure and shows it in a
            // dialog. The new history is read afterwards, which replaces this state.
            onClick: () => void startHistory(),
            "data-testid": "history-start",
          }}
        />
      );
    // Reached with an empty list alone, because the caller shows the comparison and the list as
    // soon as there is one version.
    case "ready":
      return (
        <EmptyState
          icon="history"
          title="No earlier versions yet"
          body="The next save adds the first one. You can also keep the entry as it is now."
          action={{ label: "Name this draft…", onClick: () => void nameDraft() }}
        />
      );
  }
}

interface NoticeProps {
  notice: HistoryNotice;
  entry: LoadedEntry;
  /**
   * True during whichever action the hook is running, not just an undo, so Undo cannot start while
   * a draft is being named.
   */
  isBusy: boolean;
  /**
   * Takes the commit from the notice, which holds what the entry was before the replacement.
   */
  onUndo: (replaced: string) => Promise<void>;
}

function Notice({ notice, entry, isBusy, onUndo }: NoticeProps) {
  const navigate = useNavigate();
  const threshold = useSpoilerThreshold();
  switch (notice.kind) {
    case "brought-back":
      // Undo hands back the commit that this very notice carries. When it succeeds, the hook puts
      // the "undone" notice here, which offers no further Undo. The warning about dead links is
      // worked out from the entry as it is at this render, so it speaks of the version that was
      // brought back once the store holds it.
      return (
        <SeverityNotice
          severity="ok"
          live
          data-testid="history-brought-back"
          actions={
            <>
              <Button
                size="small"
                disabled={isBusy}
                onClick={() => void onUndo(notice.replaced)}
                data-testid="history-undo"
              >
                Undo
              </Button>
              <Button
                size="small"
                look="quiet"
                onClick={() => void navigate(entryRoute(entry.entry.id, entry.type))}
              >
                Open the entry
              </Button>
            </>
          }
        >
          {`The version of ${notice.time} is back. What it replaced is kept in the history.${deadLinksWords(entry, threshold)}`}
        </SeverityNotice>
      );
    case "undone":
      return (
        <SeverityNotice severity="ok" live data-testid="history-undone">
          The entry is again as it was before.
        </SeverityNotice>
      );
    case "named":
      return (
        <SeverityNotice severity="ok" live data-testid="history-named">
          {`“${notice.name}” is kept in the history.`}
        </SeverityNotice>
      );
  }
}

/** An earlier version names other entries by the file names that they had then. */
function deadLinksWords({ entry, body }: LoadedEntry, threshold: SpoilerThreshold): string {
  // Read at the moment of rendering and not subscribed to: a change in the world alone does not
  // render the notice again.
  const { entries } = useWorldStore.getState();
  // Links are gathered from the fields and the body together, then those are kept whose id finds
  // no entry.
  const ids = [...frontmatterLinkIds({ ...entry, body })].filter((id) => !findEntryById(entries, id));
  // The empty string lets the caller append the result without asking first. Other results begin
  // with a space, since they follow a finished sentence.
  if (ids.length === 0) return "";
  const links = counted(ids.length, "of its links leads", "of its links lead");
  // Of an entry that is gone, nobody knows whether it was hidden.
  const which = threshold === "all" ? `: ${inWords(ids)}` : "";
  return ` ${links} nowhere, perhaps because a file name has changed since${which}.`;
}

interface ComparisonProps {
  entry: LoadedEntry;
  /**
   * The version whose text has arrived, which can lag behind state.selected for a moment. The
   * heading and the button to bring it back use this one, so they act on what is on screen.
   */
  read: ReadVersion;
  state: EntryHistoryState;
}

/** The chosen version against the entry as it is now. */
function Comparison({ entry, read: { version, entry: earlier }, state }: ComparisonProps) {
  // Kept here and not per version, so the layout stays the same while going through the list.
  const [layout, setLayout] = useState<ComparisonLayout>("together");
  const schema = useSchemasStore(({ schemas }) => schemaOf(schemas, entry.type));
  const reader = useReader();
  // Null has two causes, told apart below by earlier: the version could not be read, or
  // compareEntries withheld it from this reader. The memo spares a new comparison when just the
  // layout or the busy state changes.
  const compared = useMemo(
    () => earlier && compareEntries(earlier, entry, { schema, ...reader }),
    [earlier, entry, schema, reader],
  );
  // Equal text is not enough, as a field may have changed. With no comparison this is undefined,
  // so "Nothing has changed" is not claimed of a version that cannot be shown.
  const isUnchanged = compared?.isSameText && compared.fields.length === 0;
  // The path at that commit against the path now. For places/port.md against places/harbour.md the
  // comparison is still shown, but the button gives way to a note.
  const hasOtherName = version.path !== entry.relativePath;
  // The button is disabled during all the hook's actions and shows its own progress during one. A
  // field without paragraphs differs in a way that has no wording here, so it says just that it
  // has changed. Equal text shrinks to a note in the "together" layout, while side by side it is
  // still printed in full. The hash as key gives the compared text a fresh state for each version.
  return (
    <section className="git-comparison" data-testid="history-comparison">
      <h2 className="hvk-subtitle">{`Since ${versionTime(version.date)}`}</h2>
      {compared && !isUnchanged && (
        <div className="hvk-actions">
          <Segments<ComparisonLayout>
            label="How to compare"
            value={layout}
            onChange={setLayout}
            options={[
              { value: "together", label: "Changes" },
              { value: "beside", label: "Side by side", "data-testid": "history-beside" },
            ]}
          />
          {!hasOtherName && (
            <Button
              look="primary"
              busy={state.busy === "bringing-back"}
              busyLabel="Bringing it back…"
              disabled={state.busy !== null}
              onClick={() => void state.bringBack(version)}
              data-testid="history-bring-back"
            >
              Bring this version back
            </Button>
          )}
        </div>
      )}
      {hasOtherName && (
        <p className="hvk-note">
          {`The entry’s file was called ${version.path} then. A version from before a change of the file name can be looked at, not brought back.`}
        </p>
      )}
      {!compared && (
        <p className="hvk-text">
          {earlier ? "The spoiler filter hides this version." : "This version cannot be shown."}
        </p>
      )}
      {isUnchanged && <p className="hvk-text">Nothing has changed since: this is how the entry is now.</p>}
      {compared && !isUnchanged && (
        <>
          {layout === "together" ? (
            <p className="hvk-note">
              <del>Struck words</del> have gone since this version, <ins>underlined words</ins> have come.
            </p>
          ) : (
            <div className="git-beside git-beside--heads">
              <h3 className="hvk-eyebrow">This version</h3>
              <h3 className="hvk-eyebrow">Now</h3>
            </div>
          )}
          {compared.fields.map(({ key, label, paragraphs }) => (
            <section key={key} className="git-field">
              <h3 className="hvk-eyebrow">{label}</h3>
              {paragraphs ? <ComparedText paragraphs={paragraphs} layout={layout} /> : <p>Has changed.</p>}
            </section>
          ))}
          {compared.isSameText && layout === "together" ? (
            <p className="hvk-note">The text is the same.</p>
          ) : (
            <section className="git-text">
              <ComparedText key={version.hash} paragraphs={compared.text} layout={layout} />
            </section>
          )}
        </>
      )}
    </section>
  );
}
