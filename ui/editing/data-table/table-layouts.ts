/** How a person arranged the table of each entry type. Kept on this computer, for each world by itself. */
import { isMapping } from "../../../common/unknown-values.ts";
import { readStored, store } from "../../services/window-storage.ts";
import { textsIn } from "../../store/rules/stored-values.ts";
import type { TableSort } from "./table-order.ts";

export interface TableLayout {
  /** The ids of the fields that have a column, in their order. */
  columns: readonly string[];
  sort?: TableSort | undefined;
}

const storageKey = (world: string, type: string): string => `halvek.dataTable:${type}:${world}`;

export function recallLayout(world: string | null, type: string): TableLayout | undefined {
  return world === null ? undefined : readLayout(readStored(storageKey(world, type)));
}

export function rememberLayout(world: string | null, type: string, layout: TableLayout): void {
  if (world !== null) store(storageKey(world, type), layout);
}

function readLayout(stored: unknown): TableLayout | undefined {
  if (!isMapping(stored) || !Array.isArray(stored["columns"])) return undefined;
  const { sort } = stored;
  const columns = textsIn(stored["columns"]);
  if (!isMapping(sort) || typeof sort["fieldId"] !== "string") return { columns };
  return {
    columns,
    sort: { fieldId: sort["fieldId"], direction: sort["direction"] === "desc" ? "desc" : "asc" },
  };
}
