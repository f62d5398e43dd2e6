/*
 * Shows a banner with links to the entries and forms that have unsaved words kept for the open
 * world. `KeptDraftsNotice` decides whether it may appear; `WithKeptChanges` then gathers entries
 * and forms in two separate effects and joins them into one list of links. The entries are looked
 * up again when a listed one changes in the store, the forms when the address changes. An entry
 * that leaves the world after it was listed moves to `removed` and is named without a link.
 */
import { Fragment, useEffect, useState } from "react";
import { useLocation } from "react-router";

import { inWords } from "../../common/display-words.ts";
import { keptChanges } from "../editing/form/entry-edit.ts";
import { renamedElsewhere, takeToNewName } from "../editing/form/renamed-elsewhere.ts";
import { entryRoute } from "../store/entry-route.ts";
import { entryIndexOf } from "../store/entry-index.ts";
import { keptDraftsOf, loadKeptDraft, tellUnreadable } from "../store/kept-drafts.ts";
import { entryKey, rowKey, type LoadedEntry } from "../store/loaded-entry.ts";
import { HIDDEN_ENTRY, isEntryHidden } from "../store/rules/visible-entries.ts";
import { useSpoilerThreshold } from "../store/use-visible-entries.ts";
import { useWorldStore } from "../store/world-store.ts";
import { Button } from "../widgets/button.tsx";
import { SeverityNotice } from "../widgets/severity-notice.tsx";
import { findKeptForms, type KeptFormLink } from "./kept-forms.ts";
import { findWorkOfLostFolders } from "./worlds/moved-world.ts";

/**
 * After a crash or a power cut the world looks as it was last saved. This says which entries have more: their own pages
 * offer it back. There it keeps quiet, and whoever returns from one sees what is left.
 */
export function KeptDraftsNotice() {
  const world = useWorldStore((state) => state.path);
  const { pathname } = useLocation();
  // The closing slash matters: `/entries/x` counts as an entry's page, a bare `/entries` does not.
  // Leaving such a page mounts the inner component anew, which makes it look again.
  const isEntryPage = /^\/(?:entries|documents|owner\/content\/[^/]+\/entry)\//.test(pathname);
  // Holds the world's path, not a yes or no, so dismissing the notice in one world does not
  // silence it in another.
  const [dismissedIn, setDismissedIn] = useState<string | null>(null);
  if (world === null || isEntryPage || dismissedIn === world) return null;
  return (
    <WithKeptChanges key={world} world={world} pathname={pathname} onDismiss={() => setDismissedIn(world)} />
  );
}

interface KeptRows {
  rows: readonly LoadedEntry[];
  /** They were among the rows until they left the world, as when a sync removed them. */
  removed: readonly LoadedEntry[];
}

interface WithKeptChangesProps {
  world: string;
  pathname: string;
  onDismiss: () => void;
}

/**
 * Mounted with the world as its key, so no rows, removed entries or forms of one world are carried
 * into the next.
 */
function WithKeptChanges({ world, pathname, onDismiss }: WithKeptChangesProps) {
  const [{ rows, removed }, setKept] = useState<KeptRows>({ rows: [], removed: [] });
  const threshold = useSpoilerThreshold();
  const { byKey } = entryIndexOf(useWorldStore((state) => state.entries));
  // Rows are compared as objects: a save that puts a new object in the store makes this false, and
  // the effect below looks again. A removed entry whose key is back does the same.
  const areLatest =
    rows.every((row) => byKey.get(rowKey(row)) === row) && !removed.some((row) => byKey.has(rowKey(row)));
  useEffect(() => {
    // Each run has its own flag. An answer that arrives after the world or the rows have changed
    // is dropped and cannot overwrite a newer one.
    let isCurrent = true;
    void entriesWithKeptDrafts(world).then((found) => {
      if (!isCurrent) return;
      // Earlier rows and removed ones are all tested again, so an entry that came back leaves
      // `removed`, and one that merely lost its draft never enters it.
      setKept((last) => ({ rows: found, removed: [...last.removed, ...last.rows].filter(isRemoved) }));
    });
    return () => void (isCurrent = false);
  }, [world, areLatest]);
  const [forms, setForms] = useState<readonly KeptFormLink[]>([]);
  useEffect(() => {
    let isCurrent = true;
    void findKeptForms(world).then(
      // Whoever has just saved one and leaves is not told of it.
      (found) => isCurrent && setForms(formsElsewhere(found, pathname)),
      tellUnreadable,
    );
    return () => void (isCurrent = false);
  }, [world, pathname]);
  // The filter is asked first, so a hidden entry shows neither its name nor its id.
  const nameOf = (row: LoadedEntry) =>
    isEntryHidden(row, threshold) ? HIDDEN_ENTRY : row.entry.name || row.entry.id;
  // The forms are filtered once more with the present address, as the state may still be from the
  // one before until its effect has answered.
  const links = [
    ...rows.map((row) => ({ href: entryRoute(row.entry.id, row.type), words: nameOf(row), type: row.type })),
    ...formsElsewhere(forms, pathname).map((form) => ({ ...form, type: undefined })),
  ];
  if (links.length + removed.length === 0) return null;
  return (
    <SeverityNotice
      severity="info"
      variant="banner"
      live
      data-testid="kept-drafts"
      actions={
        <Button size="small" look="quiet" onClick={onDismiss}>
          Dismiss
        </Button>
      }
    >
      <b>Tavro kept changes you had not saved</b>
      {" to "}
      {removed.length > 0 && (
        <>
          {inWords(removed.map(nameOf))}, no longer in this world. They come back with the entry, as from the{" "}
          <a href="#/trash">Bin</a>
          {links.length > 0 && ". There are more for "}
        </>
      )}
      {links.map(({ href, words, type }, index) => (
        <Fragment key={href}>
          {index > 0 && (index === links.length - 1 ? " and " : ", ")}
          <a className="hvk-entry-link" data-entry-type={type} href={`#${href}`}>
            {words}
          </a>
        </Fragment>
      ))}
      .
    </SeverityNotice>
  );
}

/** On its own screen a form shows its words itself. */
const formsElsewhere = (forms: readonly KeptFormLink[], pathname: string) =>
  forms.filter(({ href }) => href.split("?", 1)[0] !== pathname);

/** One that only has another file name now is still here. */
function isRemoved(row: LoadedEntry): boolean {
  // Read from the store at the time of the call, since it runs after an await, when the rendered
  // entries may be old. Without a uid, only the key can tell whether the entry is there.
  const { byKey, byType } = entryIndexOf(useWorldStore.getState().entries);
  const { object_uid: uid } = row.entry;
  const isRenamed =
    uid !== undefined && byType.get(row.type)?.some(({ entry }) => entry["object_uid"] === uid);
  return !byKey.has(rowKey(row)) && !isRenamed;
}

/** The entries whose pages would offer something back. */
async function entriesWithKeptDrafts(world: string): Promise<readonly LoadedEntry[]> {
  const index = entryIndexOf(useWorldStore.getState().entries);
  // The work of lost folders is awaited before the drafts are listed, so the list is taken after
  // it. If either fails, the person is told and no entries are offered.
  const places = await findWorkOfLostFolders(world, index.byKey)
    .then(() => keptDraftsOf(world))
    .catch((error: unknown) => {
      tellUnreadable(error);
      return [];
    });
  const rows = await Promise.all(
    places.map(async ({ key, type, id }) => {
      const draft = await loadKeptDraft(key);
      if (!draft) return [];
      const row = index.byKey.get(entryKey(type, id));
      const renamed = renamedElsewhere(draft, row, index.byType.get(type));
      // Without a new name, a draft counts only if its entry exists and differs from it. With one,
      // the entry is offered only once the draft has been taken along.
      if (!renamed) return row && keptChanges(draft, row) ? [row] : [];
      return (await takeToNewName({ world, key }, draft, renamed)) ? [renamed] : [];
    }),
  );
  return rows.flat();
}
