/*
 * Loads the style sheets for graphs and planner; its list of screens is empty.
 */
import "./graphs.css";
import "./planner/planner.css";
import type { Screen } from "../services/screen.ts";

export const GRAPHS_SCREENS: readonly Screen[] = [];
