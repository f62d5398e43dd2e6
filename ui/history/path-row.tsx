import { useState } from "react";

import { bridge } from "../bridge/devadidov.ts";
import { Button } from "../widgets/button.tsx";

/** A file or folder of the open world that the person may want to look at, such as a backup. */
export function PathRow({ label, path }: { label: string; path: string }) {
  const [note, setNote] = useState<string | null>(null);
  const [isCopied, setCopied] = useState(false);
  const reveal = () =>
    bridge()
      .worldsRevealInside(path)
      .then(
        (answer) => setNote(answer.status === "revealed" ? null : answer.message),
        () => setNote("Tavro could not open the file manager. Copy the path instead."),
      );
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
        <Button size="small" icon="folder-open" onClick={() => void reveal()}>
          Show in folder
        </Button>
        <Button size="small" look="quiet" icon={isCopied ? "check" : "copy"} onClick={() => void copy()}>
          {isCopied ? "Copied" : "Copy path"}
        </Button>
        {note && (
          <span className="hvk-note" role="status">
            {note}
          </span>
        )}
      </div>
    </div>
  );
}
