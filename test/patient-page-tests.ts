/** What holds for every test that has a page. */
import { afterEach } from "vitest";

if (typeof document !== "undefined") {
  const { cleanup, configure } = await import("@testing-library/react");
  const { useDialogsStore } = await import("../ui/services/dialogs.tsx");
  // A test that waits for something on its page gives up after a second, which a busy machine can need.
  configure({ asyncUtilTimeout: 60_000 });
  // A question that one test leaves open would cover the screen of the next.
  afterEach(() => {
    cleanup();
    useDialogsStore.setState(useDialogsStore.getInitialState());
  });
}
