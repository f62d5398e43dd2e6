import "./packs.css";
import type { Screen } from "../services/screen.ts";

export const PACKS_SCREENS: readonly Screen[] = [];
