import "./ai.css";
import type { Screen } from "../services/screen.ts";

export const AI_SCREENS: readonly Screen[] = [];
