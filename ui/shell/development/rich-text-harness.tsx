/*
 * Gives the rich text editor a Markdown sample with bold words and a link, and prints the Markdown
 * as it stands after each change.
 */
import { useState } from "react";

import { WikiLinkEditor } from "../../editing/rich-text/wiki-link-editor.tsx";
import { HarnessPage } from "./harness-page.tsx";

export function RichTextHarness() {
  const [markdown, setMarkdown] = useState("Some **bold** words and a link to [[an-entry]].\n");
  return (
    <HarnessPage title="Rich text harness" result={markdown}>
      <WikiLinkEditor ariaLabel="Text" minHeight="12rem" value={markdown} onChange={setMarkdown} />
    </HarnessPage>
  );
}
