/*
 * Copies a text when pressed and shows a check once the clipboard has taken it; a failure is only
 * logged.
 */
import { useState } from "react";

import { IconButton } from "../../widgets/icon-button.tsx";

/** Puts a text on the system's clipboard, and says so. */
export function CopyButton({ text, name = text }: { text: string; name?: string }) {
  const [copied, setCopied] = useState<string | null>(null);
  // Compared with the text itself, so a new text brings the copy icon back.
  const isCopied = copied === text;
  return (
    <IconButton
      small
      icon={isCopied ? "check" : "copy"}
      label={isCopied ? "Copied" : `Copy “${name}”`}
      onClick={() =>
        void navigator.clipboard.writeText(text).then(
          () => setCopied(text),
          (error: unknown) => console.warn("[devadidov] the clipboard took no text:", error),
        )
      }
    />
  );
}
