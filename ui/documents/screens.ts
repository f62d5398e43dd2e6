import "./documents.css";
import type { Screen } from "../services/screen.ts";

export const DOCUMENTS_SCREENS: readonly Screen[] = [];
