/*
 * Loads the Discord styles and offers an empty list of screens.
 */
import "./discord.css";
import type { Screen } from "../services/screen.ts";

export const DISCORD_SCREENS: readonly Screen[] = [];
