import { createListeners, type Listeners } from "../../common/listeners.ts";

/** For whoever wants to know that something happened. One that throws stops nobody. The name is for the log. */
export function createObservers(name: string): Listeners<[]> {
  return createListeners((error) => console.warn(`[halvek] ${name} observer threw:`, error));
}
