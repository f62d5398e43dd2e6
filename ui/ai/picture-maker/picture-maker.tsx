import { lazy, Suspense } from "react";

import type { PictureMakerProps } from "../../editing/assets/picture-maker-slot.ts";

const Dialog = lazy(() =>
  import("./picture-maker-dialog.tsx").then((maker) => ({ default: maker.PictureMakerDialog })),
);

/** For `PictureMakerProvider`. The dialog is loaded when somebody opens it. */
export function drawPictureMaker(props: PictureMakerProps) {
  return (
    <Suspense>
      <Dialog {...props} />
    </Suspense>
  );
}
