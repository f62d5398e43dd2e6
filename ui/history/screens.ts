import "./history.css";
import type { Screen } from "../services/screen.ts";

export const HISTORY_SCREENS: readonly Screen[] = [];
