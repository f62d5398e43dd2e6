/*
 * Tells where a file was saved, spoken as a status, with a button leading to it.
 */
import { SeverityNotice } from "./severity-notice.tsx";
import { ShowInFolder } from "./show-in-folder.tsx";

export function SavedFileNotice({ path }: { path: string }) {
  return (
    <SeverityNotice severity="ok" live actions={<ShowInFolder path={path} />}>
      {`Saved as ${path}`}
    </SeverityNotice>
  );
}
