/*
 * Passes one seat down the React tree and derives from its model the view that pages draw, working
 * it out again only when the model is replaced.
 */
import { createContext, use, useMemo } from "react";
import { useStore } from "zustand";

import { type CompanionView, companionView } from "./host-model.ts";
import type { SeatAtTable } from "./seat-at-table.ts";

export const TableContext = createContext<SeatAtTable | null>(null);

export function useTable(): SeatAtTable {
  const table = use(TableContext);
  if (!table) throw new Error("A page of the companion is drawn outside its host.");
  return table;
}

export function useCompanionView(): CompanionView {
  const model = useStore(useTable().model);
  return useMemo(() => companionView(model), [model]);
}
