// @vitest-environment happy-dom
import { cleanup, render, screen } from "@testing-library/react";
import { afterEach, expect, test } from "vitest";

import { installFakeBridge, type FakeBridge } from "../store/testing/fake-bridge.ts";
import { WelcomeScreen } from "./welcome.tsx";

let core: FakeBridge;
afterEach(() => {
  cleanup();
  core.uninstall();
});

test("a person whose drive is not there is told where their world was", async () => {
  core = installFakeBridge();
  const opened_at = "2026-01-01T00:00:00.000Z";
  // The missing folder comes first in the list, and that is the one the screen asks about.
  core.answer("recentFoldersList", () => async () => [
    { path: "/media/stick/Dr. No", opened_at },
    { path: "/worlds/other", opened_at },
  ]);
  // The second folder is found, which must not silence the warning about the first. The path with
  // a space and a dot has to appear whole in the notice.
  core.answer("recentFoldersWhereabouts", () => async (path) => (path === "/worlds/other" ? "here" : "away"));
  render(<WelcomeScreen notice={null} />);
  const notice = await screen.findByTestId("last-world-not-found");
  expect(notice.textContent).toContain("/media/stick/Dr. No");
});
