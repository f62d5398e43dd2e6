import { createListeners, type Listeners } from "../../common/listeners.ts";

/** One that throws stops neither the others nor the capture. */
export function captureListeners<Heard extends unknown[] = []>(): Listeners<Heard> {
  return createListeners((error) => console.warn("[devadidov] session capture: a listener threw:", error));
}
