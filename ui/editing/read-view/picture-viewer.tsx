/*
 * Shows the pictures of a page in a dialog and steps through them. A call of enlarge reads the
 * images out of the rendered page and stores them with the place of the pressed one; PictureViewer
 * draws that state and reports moves and closing back. The page must draw the returned viewer, or
 * nothing appears.
 */
import { useState, type KeyboardEvent, type RefObject } from "react";

import { AppDialog } from "../../widgets/app-dialog.tsx";
import { Button } from "../../widgets/button.tsx";
import { IconButton } from "../../widgets/icon-button.tsx";

interface ShownPicture {
  src: string;
  alt: string;
  caption: string;
}

/** Every picture of the page that can be pressed, in reading order. */
const PICTURES = "figure > button > img";

/** Shows the pictures of a page large, one after the other. */
export function usePictureViewer(page: RefObject<HTMLElement | null>) {
  // Null means closed. The pictures are copied at the press, so later changes to the page do not
  // alter the list being stepped through.
  const [open, setOpen] = useState<{ pictures: ShownPicture[]; at: number } | null>(null);

  /** Begins with the picture at this place in a part of the page. */
  function enlarge(part: Element | null, index: number): void {
    const all = [...(page.current?.querySelectorAll<HTMLImageElement>(PICTURES) ?? [])];
    const pressed = part?.querySelectorAll<HTMLImageElement>(PICTURES)[index];
    // The index counts within the part, this place within the page: after one hero picture, index
    // 1 in the body becomes place 2. If the part is null or has no such picture, the result is -1
    // and nothing opens.
    const at = all.findIndex((image) => image === pressed);
    if (at >= 0) setOpen({ pictures: all.map(readPicture), at });
  }

  const viewer = open && (
    <PictureViewer
      pictures={open.pictures}
      at={open.at}
      onMove={(at) => setOpen({ ...open, at })}
      onClose={() => setOpen(null)}
    />
  );
  return { viewer, enlarge };
}

function readPicture(image: HTMLImageElement): ShownPicture {
  const caption = image.closest("figure")?.querySelector("figcaption")?.textContent ?? "";
  return { src: image.src, alt: image.alt, caption };
}

interface PictureViewerProps {
  pictures: readonly ShownPicture[];
  at: number;
  onMove: (at: number) => void;
  onClose: () => void;
}

function PictureViewer({ pictures, at, onMove, onClose }: PictureViewerProps) {
  const picture = pictures[at];
  if (!picture) return null;
  const last = pictures.length - 1;
  function move(event: KeyboardEvent): void {
    // Other keys leave the place as it is, and there is no going round at the ends: with three
    // pictures, the right arrow at place 2 gives 3, which is ignored.
    const to = event.key === "ArrowLeft" ? at - 1 : event.key === "ArrowRight" ? at + 1 : at;
    if (to !== at && to >= 0 && to <= last) onMove(to);
  }
  // The title falls back with || because a missing caption or alt text is an empty string here,
  // which ?? would accept as the title.
  return (
    <AppDialog
      title={picture.caption || picture.alt || "Picture"}
      onClose={onClose}
      data-testid="picture-viewer"
    >
      <div className="read-viewer" onKeyDown={move}>
        <img src={picture.src} alt={picture.alt} />
        <div className="hvk-actions">
          {last > 0 && (
            <>
              <IconButton
                icon="chevron-left"
                label="Previous picture"
                disabled={at === 0}
                onClick={() => onMove(at - 1)}
              />
              <IconButton
                icon="chevron-right"
                label="Next picture"
                disabled={at === last}
                onClick={() => onMove(at + 1)}
              />
              <span className="hvk-note">{`${at + 1} of ${pictures.length}`}</span>
            </>
          )}
          {/* With its word on it: a tooltip would take the first press of Escape for itself. */}
          <Button className="hvk-end" onClick={onClose} data-autofocus>
            Close
          </Button>
        </div>
      </div>
    </AppDialog>
  );
}
