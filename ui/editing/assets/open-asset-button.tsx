import { useState } from "react";

import { messageOf } from "../../../common/unknown-values.ts";
import { bridge } from "../../bridge/devadidov.ts";
import { alertDialog } from "../../services/dialogs.tsx";
import { Button, type ButtonSize } from "../../widgets/button.tsx";
import type { AssetKind } from "./asset-kinds.ts";

/** Kinds of file that no page of Tavro can show or play. */
export const needsOtherProgram = (kind: AssetKind): boolean =>
  kind === "document" || kind === "other" || kind === "pdf";

/** Hands a file of the world to the program that the system has for it. */
export function OpenAssetButton({ path, name, size }: { path: string; name: string; size?: ButtonSize }) {
  const [isBusy, setBusy] = useState(false);
  async function open(): Promise<void> {
    setBusy(true);
    const answer = await bridge()
      .openAssetFile(path)
      .catch((error: unknown) => ({ error: messageOf(error) }));
    setBusy(false);
    if ("error" in answer) await alertDialog(answer.error, { title: "The file was not opened" });
  }
  return (
    <Button
      size={size}
      icon="external-link"
      aria-label={`Open ${name}`}
      busy={isBusy}
      onClick={() => void open()}
    >
      Open
    </Button>
  );
}
