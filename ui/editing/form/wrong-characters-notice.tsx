import type { LoadedEntry } from "../../store/loaded-entry.ts";
import { Button } from "../../widgets/button.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { mendFile } from "../mend-file.ts";

/** What stands for bytes that are no UTF-8 text. */
const REPLACEMENT = "\uFFFD";

/** Told before anybody writes in such an entry, for no save could keep those characters. */
export function WrongCharactersNotice({ entry: { entry, body, relativePath } }: { entry: LoadedEntry }) {
  if (!body.includes(REPLACEMENT) && !JSON.stringify(entry).includes(REPLACEMENT)) return null;
  return (
    <SeverityNotice
      severity="warn"
      variant="banner"
      data-testid="entry-wrong-characters"
      actions={
        <Button size="small" onClick={() => void mendFile(relativePath)}>
          Mend the file
        </Button>
      }
    >
      Another program wrote this entry in a way that shows some characters wrong. Mend the file before you
      write here; nothing is lost.
    </SeverityNotice>
  );
}
