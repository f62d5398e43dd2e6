// @vitest-environment happy-dom
import { act, fireEvent, screen, waitFor } from "@testing-library/react";
import { expect, test } from "vitest";

import { gate, pageWithAi } from "../../../test/ai-page.ts";
import { plainPicture } from "../../../test/services/broker-picture.ts";
import { useEntryModeStore } from "../../store/editing-stores.ts";

const page = { files: { "characters/oda.md": "---\nname: Oda\n---\n" }, route: "/entries/oda" };
/**
 * Waits for the button, so each step below can follow the last one without a wait of its own.
 */
const press = async (name: string) => fireEvent.click(await screen.findByRole("button", { name }));

async function describePicture(): Promise<void> {
  act(() => useEntryModeStore.getState().setMode("edit"));
  await press("Make a picture");
  fireEvent.change(await screen.findByPlaceholderText(/bell-keeper/), {
    target: { value: "A bell" },
  });
}

test("a failure leaves the description or the picture, and what is not kept is discarded", async () => {
  await using tavro = await pageWithAi(page);
  const discarded: string[] = [];
  // Notes each discarded id and still passes the call on, so the core really lets go of the
  // picture.
  const pictureDiscard = (id: string) => (discarded.push(id), tavro.bridge.pictureDiscard(id));
  globalThis.devadidov = { ...tavro.bridge, pictureDiscard };
  // Holds back the second answer until the person has pressed Stop. The first is refused at once.
  const late = gate();
  tavro.broker.script("generate-picture", { refuse: "rate_limited" }, () =>
    late.passed.then(() => plainPicture("", "portrait")),
  );
  await describePicture();
  // Closes and opens the dialog without typing again. Generate would stay disabled below if the
  // description had been lost.
  await press("Not now");
  await press("Make a picture");
  await press("Generate");
  await screen.findByText(/Too many pictures are being made/);
  await press("Generate");
  await press("Stop");
  late.open();
  // The picture arrived after Stop, when nobody was waiting for it, so it has to be discarded on
  // arrival.
  await waitFor(() => expect(discarded).toHaveLength(1));

  const backOnline = tavro.broker.server.fault({ kind: "drop" });
  await press("Generate");
  await screen.findByText(/Tavro could not be reached/);
  backOnline();
  await press("Generate");
  // This core has no browser to convert the picture with.
  await press("Keep");
  await screen.findByText("The picture could not be saved: The picture could not be prepared for saving.");
  // A failed save must leave the picture in place, ready for another try.
  await screen.findByRole("button", { name: "Keep" });
  // Leaving the page with a picture that was not kept is the second way to a discard.
  await tavro.go("/browser");
  await waitFor(() => expect(discarded).toHaveLength(2));
  const again = { pictureId: discarded[1]!, destSubfolder: "assets", entryId: "oda" };
  // "gone" shows that the core no longer holds the second picture, not merely that the page asked
  // for its removal.
  expect(await tavro.bridge.pictureKeep(again)).toEqual({ kind: "gone" });
});

// One case for each of the two kinds that the dialog explains before anything is generated.
test.each([
  [{ prepare: async () => {} }, "Sign in to your Tavro account to generate pictures."],
  [{ env: { HALVEK_BROKER_URL: "" } }, "Picture generation is not available in this copy of Tavro."],
])("where no picture can be made, the maker says so at once (%#)", async (options, sentence) => {
  await using _tavro = await pageWithAi({ ...page, ...options });
  await describePicture();
  await screen.findByText(sentence);
  // A description has been typed, so it is the missing access and not an empty field that disables
  // the button.
  expect(screen.getByRole<HTMLButtonElement>("button", { name: "Generate" }).disabled).toBe(true);
});
