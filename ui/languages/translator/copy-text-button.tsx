/*
 * Writes to the clipboard and turns the promise's outcome into the button's label and icon.
 */
import { useState } from "react";

import { Button } from "../../widgets/button.tsx";

/** Puts a text on the system's clipboard, and says how that went. */
export function CopyTextButton({ text, label }: { text: string; label: string }) {
  const [last, setLast] = useState<{ text: string; outcome: string } | null>(null);
  // An outcome counts only for the text it was made with, so a changed `text` brings the plain
  // label back.
  const outcome = last?.text === text ? last.outcome : null;
  const copy = () =>
    navigator.clipboard.writeText(text).then(
      () => setLast({ text, outcome: "Copied" }),
      () => setLast({ text, outcome: "Not copied" }),
    );
  return (
    <Button
      size="small"
      look="quiet"
      icon={outcome === "Copied" ? "check" : "copy"}
      onClick={() => void copy()}
    >
      {outcome ?? label}
    </Button>
  );
}
