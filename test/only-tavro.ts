/** For all tests of the window: they drive one that can be seen, and whatever the browser shows of its own fails them. */
import { afterEach } from "vitest";

import { hasVirtualScreen, startVirtualScreen } from "../runtime/testing/virtual-screen.ts";
import { strangers } from "./launch-tavro.ts";

if (hasVirtualScreen()) await startVirtualScreen();

afterEach(() => {
  const seen = strangers.splice(0);
  if (seen.length > 0) throw new Error(`The browser showed ${seen.join(", ")}.`);
});
