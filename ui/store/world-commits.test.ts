import { expect, onTestFinished, test } from "vitest";

import type { GitStatus } from "../../common/git.ts";
import { installFakeBridge } from "./testing/fake-bridge.ts";
import { keepAllInHistory } from "./world-commits.ts";

test("a history begins with all that is written, or the next save would replace what nothing keeps", async () => {
  const core = installFakeBridge();
  onTestFinished(() => core.uninstall());
  const notAdded = ["places/Ærø.md", "_schemas/place.yaml", "images/map.png", ".halvek/1/revision.json"];
  core.answer("gitInitRepo", () => async () => ({ notAdded }) as unknown as GitStatus);
  await keepAllInHistory();
  expect(core.requestsOf("gitCommitPaths")).toEqual([[notAdded.slice(0, 2), expect.any(String)]]);
});
