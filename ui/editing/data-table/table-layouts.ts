/** How a person arranged the table of each entry type. Kept on this computer, for each world by itself. */
import { isMapping } from "../../../common/unknown-values.ts";
import { textsIn } from "../../store/rules/stored-values.ts";
import type { TableSort } from "./table-order.ts";

export interface TableLayout {
  /** The ids of the fields that have a column, in their order. */
  columns: readonly string[];
  sort?: TableSort | undefined;
}

const storageKey = (world: string, type: string): string => `halvek.dataTable:${type}:${world}`;

export function recallLayout(world: string | null, type: string): TableLayout | undefined {
  if (world === null) return undefined;
  try {
    return readLayout(JSON.parse(localStorage.getItem(storageKey(world, type)) ?? "null"));
  } catch {
    // A layout is quickly made again.
    return undefined;
  }
}

export function rememberLayout(world: string | null, type: string, layout: TableLayout): void {
  if (world === null) return;
  try {
    localStorage.setItem(storageKey(world, type), JSON.stringify(layout));
  } catch (error) {
    console.warn("[devadidov] the table’s columns could not be remembered:", error);
  }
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
