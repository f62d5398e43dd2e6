// @vitest-environment happy-dom
import { act, fireEvent, screen, waitFor, within } from "@testing-library/react";
import { expect, test } from "vitest";

import { pageOnCore, press } from "../../../test/page-on-core.ts";
import { startStandIns } from "../../../test/services/frame/stand-ins.ts";
import { imageServerStandIn } from "../../../test/services/image-server.ts";
import { useEntryModeStore } from "../../store/editing-stores.ts";

/**
 * Each candidate tile is a button whose label begins so; an empty list means that no tile is
 * shown.
 */
const candidates = () => screen.queryAllByRole("button", { name: /^Make picture/ });

test("a server that stops in the middle says so, what it painted stays, and all goes once the person has read how much", async () => {
  await using standIns = await startStandIns();
  const painter = await standIns.use(imageServerStandIn);
  await using tavro = await pageOnCore({
    files: {
      "places/mill.md": "---\nname: The mill\n---\n",
      "_assets/generated/character/oda/batch-3/candidate-00.png": "of before",
    },
    route: "/entries/mill",
    env: standIns.env,
  });
  act(() => useEntryModeStore.getState().setMode("edit"));
  await press("Make a picture");
  fireEvent.change(await screen.findByPlaceholderText(/bell-keeper/), { target: { value: "A mill" } });
  // Pictures are numbered from 0, so the connection breaks at the second of the four ordered. The
  // first is painted by then, which is why one tile is expected below.
  painter.server.fault({ kind: "drop", on: "candidate_01" });
  await press("Paint");
  await screen.findByText("Could not reach ComfyUI. Check your network and the configured host.");
  await waitFor(() => expect(candidates()).toHaveLength(1));

  await press(/^Remove all candidates/);
  const question = await screen.findByRole("alertdialog");
  // The mill has one painted picture and Oda has the one laid on disk above. The tiles show the
  // mill's alone, but the question counts the whole world.
  within(question).getByText(/^2 pictures of 2 entries, 0\.\d MB in all/);
  fireEvent.click(within(question).getByRole("button", { name: "Remove them" }));
  await waitFor(() => expect(candidates()).toEqual([]));
  // Oda's file must be gone too, though her entry was never opened here.
  await expect(tavro.read("_assets/generated/character/oda/batch-3/candidate-00.png")).rejects.toThrow(
    "ENOENT",
  );
});
