import "./account.css";
import type { Screen } from "../services/screen.ts";

export const ACCOUNT_SCREENS: readonly Screen[] = [];
