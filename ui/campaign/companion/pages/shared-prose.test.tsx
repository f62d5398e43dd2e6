// @vitest-environment happy-dom
import { render, screen } from "@testing-library/react";
import { expect, test } from "vitest";

import { MediaContext } from "../media/use-media.ts";
import { TableMediaFetcher } from "../media/media-fetcher.ts";
import { SharedProse } from "./shared-prose.tsx";

test("a picture in a shared text is fetched from the table, and its name stands there until it arrives", async () => {
  // Only the one client method that fetches media is supplied. It answers every id with a single
  // byte, the length of the id.
  const fetcher = new TableMediaFetcher({
    campaignSessionFetchMedia: async (id) => ({ outcome: "ok", value: { body: Uint8Array.of(id.length) } }),
  });
  // The address in the markdown is a media id, not a web address.
  const text = <SharedProse markdown="Look: ![The gate](uid-dusk)" />;
  const { container } = render(<MediaContext value={fetcher}>{text}</MediaContext>);
  // Checked before anything is awaited, so the picture cannot have arrived yet.
  expect(container.textContent).toBe("Look: The gate");
  expect((await screen.findByAltText<HTMLImageElement>("The gate")).src).toMatch(/^blob:/);
});
