import type { ReactNode } from "react";

import { textOrEmpty } from "../../../common/unknown-values.ts";
import { EntryPageActions } from "../../editing/entry-page-actions.tsx";
import { useEditController, useEditState } from "../../editing/form/use-edit-controller.ts";

/** Above a canvas that fills the window: whose it is, and the way back to reading. */
export function WorkspaceHead({ children }: { children?: ReactNode }) {
  const name = useEditState(useEditController(), (state) => textOrEmpty(state.draft["name"]));
  return (
    <header className="graph-head">
      <h1 className="hvk-heading hvk-clip">{name}</h1>
      {children}
      <EntryPageActions mode="edit" />
    </header>
  );
}
