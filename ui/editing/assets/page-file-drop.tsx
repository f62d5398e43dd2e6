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

/** Whether files are held over the page, where nothing else takes them. */
function useFilesOverPage(onFiles: (paths: readonly string[]) => void): boolean {
  const [isOver, setOver] = useState(false);
  const latest = useRef(onFiles);
  useEffect(() => void (latest.current = onFiles));

  useEffect(() => {
    const isMeant = (event: DragEvent) =>
      carriesFiles(event) &&
      !event.defaultPrevented &&
      // Not a dialog over it.
      event.target instanceof Element &&
      event.target.closest(".hvk-main") !== null;
    const onDragOver = (event: DragEvent) => {
      const meant = isMeant(event);
      setOver(meant);
      if (meant) event.preventDefault();
    };
    const onDragLeave = ({ relatedTarget }: DragEvent) => {
      if (relatedTarget === null) setOver(false);
    };
    // Nothing tells of a drag that was given up, but the pointer moves by itself again.
    const onPointerMove = () => setOver(false);
    const onDrop = (event: DragEvent) => {
      setOver(false);
      if (!isMeant(event)) return;
      event.preventDefault();
      const paths = droppedPaths(event);
      if (paths.length > 0) latest.current(paths);
    };
    // At the window itself the application refuses every file that nobody took.
    // A drop counts where the last of these was taken, and a quick pointer is not heard of again before it.
    document.addEventListener("dragenter", onDragOver);
    document.addEventListener("dragover", onDragOver);
    document.addEventListener("dragleave", onDragLeave);
    document.addEventListener("pointermove", onPointerMove);
    document.addEventListener("drop", onDrop);
    return () => {
      document.removeEventListener("dragenter", onDragOver);
      document.removeEventListener("dragover", onDragOver);
      document.removeEventListener("dragleave", onDragLeave);
      document.removeEventListener("pointermove", onPointerMove);
      document.removeEventListener("drop", onDrop);
    };
  }, []);
  return isOver;
}
