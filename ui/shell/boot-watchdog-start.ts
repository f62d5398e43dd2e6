/*
 * Arms the watchdog as soon as this module is evaluated.
 */
import { armBootWatchdog } from "./boot-watchdog.ts";

armBootWatchdog();
