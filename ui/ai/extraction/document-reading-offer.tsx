import { lazy, Suspense } from "react";

import { DocumentOffer } from "../../editing/file-offers/document-offer.tsx";
import type { AnyEntry } from "../../store/loaded-entry.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { Spinner } from "../../widgets/spinner.tsx";

const DocumentReading = lazy(() =>
  import("./document-reading.tsx").then((flow) => ({ default: flow.DocumentReading })),
);

/** On the page of a stored document. The reading itself is loaded when somebody asks for it. */
export function DocumentReadingOffer({ entry }: { entry: AnyEntry }) {
  // Another world may have a page of the same name, and gets nothing of this reading.
  const world = useWorldStore(({ path }) => path);
  return (
    <DocumentOffer
      key={world}
      entry={entry}
      readingFlow={(text) => (
        <Suspense fallback={<Spinner>Opening…</Spinner>}>
          <DocumentReading text={text} />
        </Suspense>
      )}
    />
  );
}
