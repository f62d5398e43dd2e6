import { useState } from "react";

import { Button } from "../widgets/button.tsx";
import { ShowInFolder } from "../widgets/show-in-folder.tsx";

/** A file or folder of the open world that the person may want to look at, such as a backup. */
export function PathRow({ label, path }: { label: string; path: string }) {
  const [isCopied, setCopied] = useState(false);
  const copy = () =>
    navigator.clipboard.writeText(path).then(
      () => setCopied(true),
      () => setCopied(false),
    );
  return (
    <div className="history-path" role="group" aria-label={label}>
      <p className="hvk-eyebrow">{label}</p>
      <p className="history-file">{path}</p>
      <div className="hvk-actions">
        <ShowInFolder path={path} />
        <Button size="small" look="quiet" icon={isCopied ? "check" : "copy"} onClick={() => void copy()}>
          {isCopied ? "Copied" : "Copy path"}
        </Button>
      </div>
    </div>
  );
}
