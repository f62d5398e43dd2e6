import { useEffect, useState, type CSSProperties } from "react";

import { counted } from "../../../common/display-words.ts";
import type { FolderMetadata, RecentFolder } from "../../../common/world.ts";
import { bridge } from "../../bridge/devadidov.ts";
import { useRecentFoldersStore } from "../../store/recent-folders-store.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { AppDialog } from "../../widgets/app-dialog.tsx";
import { Button } from "../../widgets/button.tsx";
import { moveBetweenRadios } from "../../widgets/radio-keys.ts";
import { relativeTimeText } from "../../widgets/relative-time.ts";
import { deleteWorld, removeWorldFromList, showWorldFolder } from "./change-folder-actions.ts";
import { alertDialog } from "../../services/dialogs.tsx";
import { useUiStore } from "../../services/frame-state.ts";
import { mayLeaveWorld } from "../../services/long-runs.ts";
import { chooseWorld, worldNameOf } from "../frame/frame-world.ts";

/** The worlds that this computer knows, to open one, to forget it, or to delete it. */
export function ChangeFolderView() {
  const isOpen = useUiStore((state) => state.changeFolderOpen);
  // Known before the list is opened, so that the keyboard begins at its first world.
  useRecentWorlds();
  return isOpen ? <WorldList /> : null;
}

function WorldList() {
  const close = useUiStore((state) => state.closeChangeFolder);
  const folders = useRecentFoldersStore((state) => state.folders);
  const openPath = useWorldStore((world) => world.path);
  const [chosen, setChosen] = useState<string | null>(null);
  const [isBusy, setBusy] = useState(false);
  const known = useFolderMetadata(folders);
  useRecentWorlds();

  const selected = folders.find(({ path }) => path === chosen)?.path ?? null;
  const isMissing = selected !== null && known.get(selected)?.exists === false;
  const canTouch = selected !== null && !isBusy;
  const canOpen = canTouch && selected !== openPath && !isMissing;

  const openWorld = async (path: string) => {
    if ((await bridge().recentFoldersWhereabouts(path)) !== "here") {
      const message = `There is nothing in ${path} now. If this world is on a drive, connect it and try again.`;
      return alertDialog(message, { title: `“${worldNameOf(path)}” was not found` });
    }
    if (!(await mayLeaveWorld())) return;
    close();
    await useWorldStore.getState().loadInto(path, { activate: true });
  };
  /** One thing after the other, so that no question is about a world that is going. */
  const withSelected = (action: (path: string) => Promise<void>) => () => {
    if (selected === null) return;
    setBusy(true);
    void action(selected).finally(() => setBusy(false));
  };
  const chooseFolder = () => {
    close();
    void chooseWorld();
  };
  return (
    <AppDialog
      wide
      title="Recent worlds"
      onClose={close}
      data-testid="change-folder"
      actions={
        <>
          <Button icon="folder-open" onClick={chooseFolder}>
            Another folder…
          </Button>
          <Button
            look="primary"
            disabled={!canOpen}
            data-testid="change-folder-open"
            onClick={() => selected !== null && void openWorld(selected)}
          >
            Open this world
          </Button>
        </>
      }
    >
      {folders.length === 0 ? (
        <p className="hvk-text">The worlds you open will be listed here.</p>
      ) : (
        <div
          className="shell-worlds"
          role="radiogroup"
          aria-label="Recent worlds"
          onKeyDown={moveBetweenRadios}
        >
          {folders.map(({ path }, at) => (
            <WorldRow
              key={path}
              path={path}
              metadata={known.get(path)}
              isOpen={path === openPath}
              isSelected={path === selected}
              isReachable={selected === null ? at === 0 : path === selected}
              onSelect={() => setChosen(path)}
              onOpen={() => path !== openPath && known.get(path)?.exists !== false && void openWorld(path)}
            />
          ))}
        </div>
      )}
      {folders.length > 0 && (
        <div className="hvk-actions" role="group" aria-label="The chosen world">
          <Button
            look="quiet"
            icon="folder"
            disabled={!canTouch || isMissing}
            data-testid="change-folder-show"
            onClick={withSelected(showWorldFolder)}
          >
            Show the folder
          </Button>
          <Button
            look="quiet"
            disabled={!canTouch}
            data-testid="change-folder-remove"
            onClick={withSelected(removeWorldFromList)}
          >
            Remove from List…
          </Button>
          <Button
            look="danger"
            icon="trash-2"
            disabled={!canTouch || isMissing}
            data-testid="change-folder-delete"
            onClick={withSelected(deleteWorld)}
          >
            Delete World…
          </Button>
        </div>
      )}
    </AppDialog>
  );
}

/** Reads the list again whenever it is shown or another world opens: other windows and other worlds change it. */
export function useRecentWorlds(): void {
  const openPath = useWorldStore((world) => world.path);
  useEffect(() => {
    useRecentFoldersStore
      .getState()
      .refresh()
      .catch((error: unknown) => console.warn("[devadidov] the recent worlds could not be read:", error));
  }, [openPath]);
}

interface WorldRowProps {
  path: string;
  /** Absent until it has been read. */
  metadata: FolderMetadata | undefined;
  isOpen: boolean;
  isSelected: boolean;
  isReachable: boolean;
  onSelect: () => void;
  onOpen: () => void;
}

function WorldRow({ path, metadata, isOpen, isSelected, isReachable, onSelect, onOpen }: WorldRowProps) {
  const isMissing = metadata?.exists === false;
  return (
    <button
      type="button"
      role="radio"
      aria-checked={isSelected}
      tabIndex={isReachable ? 0 : -1}
      className="shell-world-row"
      data-missing={isMissing || undefined}
      data-testid="change-folder-row"
      onClick={onSelect}
      onDoubleClick={onOpen}
      onKeyDown={(event) => {
        if (event.key !== "Enter" || !isSelected) return;
        event.preventDefault();
        onOpen();
      }}
    >
      <span className="hvk-dot" style={metadata && ({ "--type": metadata.accent } as CSSProperties)} />
      <span className="shell-world-row__name">
        <b className="hvk-clip">{worldNameOf(path)}</b>
        {isOpen && (
          <span className="hvk-chip" data-tone="ok">
            open
          </span>
        )}
        {isMissing && <span className="shell-danger">World files not found</span>}
      </span>
      <span className="shell-world-row__facts">{factsText(metadata)}</span>
      <span className="hvk-code hvk-clip" title={path}>
        {path}
      </span>
      <span className="shell-world-row__facts">{metadata?.exists && editedText(metadata)}</span>
    </button>
  );
}

function factsText(metadata: FolderMetadata | undefined): string {
  if (!metadata) return "...";
  return metadata.exists ? counted(metadata.entries, "entry", "entries") : "";
}

const editedText = ({ last_edited }: FolderMetadata): string =>
  last_edited === null ? "no entries yet" : `edited ${relativeTimeText(last_edited)}`;

/** Read one by one as they come: a folder on a sleeping disk must not hold up the others. */
function useFolderMetadata(folders: readonly RecentFolder[]): ReadonlyMap<string, FolderMetadata> {
  const [known, setKnown] = useState<ReadonlyMap<string, FolderMetadata>>(new Map());
  useEffect(() => {
    let isCurrent = true;
    for (const { path } of folders) {
      bridge()
        .recentFoldersMetadata(path)
        .then(
          (metadata) => isCurrent && setKnown((before) => new Map(before).set(path, metadata)),
          (error: unknown) => console.warn("[devadidov] a recent world could not be looked at:", error),
        );
    }
    return () => {
      isCurrent = false;
    };
  }, [folders]);
  return known;
}
