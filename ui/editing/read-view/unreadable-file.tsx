/*
 * Stands in for the page of an entry whose file could not be read properly. The parse errors sort
 * it into one of three cases: too large, could not be opened, or a head that cannot be understood.
 * The case decides the explanation and whether mending is offered, while reading again is offered
 * in all three. The body is shown below as plain source.
 */
import { useState } from "react";

import { CLOSED_FILE, TOO_LONG } from "../../../common/markdown-text.ts";
import type { ShownEntry } from "../../store/rules/visible-entries.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { Button } from "../../widgets/button.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { mendFile } from "../mend-file.ts";

/** A file whose head cannot be understood, as it is written. A save would have to guess what it says, so there is none. */
export function UnreadableFile({ entry: { relativePath, parseErrors, body } }: { entry: ShownEntry }) {
  const [isReading, setReading] = useState(false);
  // Reloads the whole world, not just this file. The button is busy until that is done.
  const readAgain = async () => {
    setReading(true);
    await useWorldStore.getState().reload();
    setReading(false);
  };
  // This case is tested first in the text below, so a file with both problems is explained as too
  // large. Either of the two takes the mend button away.
  const isTooLong = parseErrors.includes(TOO_LONG);
  // Compared by its beginning, unlike TOO_LONG, which has to match a whole error. A message that
  // goes on after CLOSED_FILE is thus still recognised.
  const isClosed = parseErrors.some((problem) => problem.startsWith(CLOSED_FILE));
  return (
    <div className="read-unreadable">
      <SeverityNotice
        severity="danger"
        data-testid="entry-unreadable"
        actions={
          <>
            {!isTooLong && !isClosed && (
              <Button size="small" onClick={() => void mendFile(relativePath)}>
                Mend the file
              </Button>
            )}
            <Button size="small" busy={isReading} onClick={() => void readAgain()}>
              Read it again
            </Button>
          </>
        }
      >
        {isTooLong ? (
          <>
            <b>This file is too large for Tavro.</b> Nothing in it is lost. Divide{" "}
            <code className="hvk-code">{relativePath}</code> into smaller files in a text editor, or move it
            out of the world’s folder.
          </>
        ) : isClosed ? (
          <>
            <b>This file could not be opened.</b> Another program may have it open, you may lack the right to
            read it, or it is not on this computer at the moment:{" "}
            <code className="hvk-code">{relativePath}</code>
          </>
        ) : (
          <>
            <b>Tavro cannot read the first lines of this file.</b> Nothing in it is lost. Open{" "}
            <code className="hvk-code">{relativePath}</code> in a text editor and mend the lines between the
            dashes. Or let Tavro do it: what it cannot read then stands at the beginning of the text.
            <details>
              <summary>What is wrong</summary>
              <pre className="hvk-code read-source">{parseErrors.join("\n")}</pre>
            </details>
          </>
        )}
      </SeverityNotice>
      <pre className="hvk-code read-source">{body}</pre>
    </div>
  );
}
