/*
 * Lists files with their reasons in a collapsible section, or renders nothing when there are none.
 * The title counts them all, while the rows are drawn in portions to keep a long list light.
 */
import { useState } from "react";

import { Button } from "../../widgets/button.tsx";
import { CollapsibleSection } from "../../widgets/section.tsx";
import type { LeftOut } from "./import-parse.ts";

const AT_A_TIME = 200;

/** What did not come in, each with its reason. */
export function FileList({
  title,
  files,
  defaultOpen,
}: {
  title: string;
  files: readonly LeftOut[];
  defaultOpen?: boolean;
}) {
  // Grows by 200 at each click: with 450 files the button shows at 200 and 400 and is gone at 600.
  const [most, setMost] = useState(AT_A_TIME);
  if (files.length === 0) return null;
  return (
    <CollapsibleSection title={`${title} (${files.length})`} defaultOpen={defaultOpen ?? false}>
      <ul className="import-files">
        {files.slice(0, most).map(({ path, why }, place) => (
          <li key={place}>
            {path} <span className="hvk-note">{why}</span>
          </li>
        ))}
      </ul>
      {files.length > most && (
        <Button look="quiet" onClick={() => setMost(most + AT_A_TIME)}>
          Show more
        </Button>
      )}
    </CollapsibleSection>
  );
}
