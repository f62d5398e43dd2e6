import { useEffect, useRef, useState, type ReactNode } from "react";
import { Icon } from "../../widgets/icon.tsx";
import { carriesFiles, droppedPaths } from "./file-drop.ts";

export interface PageFileDropProps {
  onFiles: (paths: readonly string[]) => void;
  /** Tells what a drop will do. */
  children: ReactNode;
}

/** Takes files that are dropped anywhere on the page where no field does. Draws only the hint, while files are held over it. */
export function PageFileDrop({ onFiles, children }: PageFileDropProps) {
  const isOver = useFilesOverPage(onFiles);
  if (!isOver) return null;
  return (
    <div className="hvk-drop-hint" role="status">
      <Icon name="image-plus" />
      <span>{children}</span>
    </div>
  );
}

/** While files are held still over a page, it hears of them at least this often. */
const HEARD_AGAIN_MS = 400;

/** Whether files are held over the page, where nothing else takes them. */
function useFilesOverPage(onFiles: (paths: readonly string[]) => void): boolean {
  const [isOver, setOver] = useState(false);
  const latest = useRef(onFiles);
  useEffect(() => void (latest.current = onFiles));

  useEffect(() => {
    let leaving: ReturnType<typeof setTimeout> | undefined;
    const isMeant = (event: DragEvent) =>
      carriesFiles(event) &&
      !event.defaultPrevented &&
      // Not a dialog over it.
      event.target instanceof Element &&
      event.target.closest(".hvk-main") !== null;
    const onDragOver = (event: DragEvent) => {
      clearTimeout(leaving);
      const meant = isMeant(event);
      setOver(meant);
      if (!meant) return;
      event.preventDefault();
      // Nothing tells of a drag that left the window or was given up.
      leaving = setTimeout(() => setOver(false), HEARD_AGAIN_MS);
    };
    const onDrop = (event: DragEvent) => {
      clearTimeout(leaving);
      setOver(false);
      if (!isMeant(event)) return;
      event.preventDefault();
      const paths = droppedPaths(event);
      if (paths.length > 0) latest.current(paths);
    };
    // At the window itself the application refuses every file that nobody took.
    document.addEventListener("dragover", onDragOver);
    document.addEventListener("drop", onDrop);
    return () => {
      clearTimeout(leaving);
      document.removeEventListener("dragover", onDragOver);
      document.removeEventListener("drop", onDrop);
    };
  }, []);
  return isOver;
}
