import { SeverityNotice } from "../widgets/severity-notice.tsx";

/** Told before anybody writes in vain, with the way out of it. */
export function ReadOnlyNotice({ what, file }: { what: string; file: string }) {
  return (
    <SeverityNotice severity="warn">
      Tavro does not understand everything that the file of this world’s {what} holds, so nothing can be
      changed here. It may be damaged, or a newer version of Tavro wrote it. Mend{" "}
      <code className="hvk-code">{file}</code> in a text editor, or choose “Begin anew” at the top of this
      page.
    </SeverityNotice>
  );
}
