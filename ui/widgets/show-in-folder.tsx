/*
 * Asks the bridge to reveal a path and shows a message beside the button if that fails. A later
 * success clears the message.
 */
import { useState } from "react";
import { bridge } from "../bridge/devadidov.ts";
import { Button } from "./button.tsx";

/** Leads to a file of the open world, or to one that was just exported. */
export function ShowInFolder({ path }: { path: string }) {
  const [problem, setProblem] = useState<string | null>(null);
  // An answer other than "revealed" brings its own message; a rejected call gets the fixed one, so
  // no rejection stays unhandled.
  const show = () =>
    bridge()
      .worldsRevealInside(path)
      .then(
        (answer) => setProblem(answer.status === "revealed" ? null : answer.message),
        () => setProblem("Tavro could not open the file manager. Copy the path instead."),
      );
  return (
    <>
      <Button size="small" icon="folder-open" onClick={() => void show()}>
        Show in folder
      </Button>
      {problem && (
        <span className="hvk-note" role="status">
          {problem}
        </span>
      )}
    </>
  );
}
