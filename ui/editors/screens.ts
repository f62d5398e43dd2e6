/*
 * Loads the editors' stylesheet as a side effect and contributes no screens.
 */
import "./editors.css";
import type { Screen } from "../services/screen.ts";

export const EDITORS_SCREENS: readonly Screen[] = [];
