/*
 * Loads the capture styles and exports an empty list of screens.
 */
import "./capture.css";
import type { Screen } from "../services/screen.ts";

export const CAPTURE_SCREENS: readonly Screen[] = [];
