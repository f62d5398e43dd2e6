// @vitest-environment happy-dom
import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import { useState } from "react";
import { afterEach, beforeEach, expect, test } from "vitest";

import type { CloseRequest } from "../../common/bridge/application.ts";
import type { Devadidov } from "../../common/bridge/devadidov.ts";
import { createMemoryDraftDatabase } from "./draft-database.ts";
import { flushKeptDrafts, setDraftDatabase } from "./kept-drafts.ts";
import { useKeptForm } from "./kept-form.ts";
import { useWorldStore } from "./world-store.ts";

let database = createMemoryDraftDatabase();
/** A close request, and what was still kept at the moment of its answer. */
let ask: (request: CloseRequest) => void;
/**
 * Null until an answer is given, so an empty list means that it was given with nothing kept.
 */
let keptAtAnswer: string[] | null;

beforeEach(() => {
  database = createMemoryDraftDatabase();
  setDraftDatabase(database);
  keptAtAnswer = null;
  const core: Partial<Devadidov> = {
    setHasUnsavedChanges: async () => false,
    onCloseRequest: (listener) => {
      ask = listener;
      return () => undefined;
    },
    answerCloseRequest: async () => void (keptAtAnswer = await database.keys()),
  };
  globalThis.devadidov = core as Devadidov;
  useWorldStore.setState({ path: "/worlds/sallow" });
});
afterEach(cleanup);

/**
 * The draft is loaded through promises and then sets state. A real timer of 5 ms lets them end,
 * and `act` has React apply the result before the box is read.
 */
const settled = () => act(async () => new Promise((done) => setTimeout(done, 5)));

function Form({ address }: { address: string }) {
  const [saved, setSaved] = useState({ text: "" });
  const [form, setForm] = useState(saved);
  // Unsaved is judged by object, not by text: typing makes a new one, while saving and discarding
  // both leave `form` and `saved` the same object, which turns `unsaved` back to null.
  useKeptForm({
    address,
    unsaved: form === saved ? null : form,
    bringBack: setForm,
    canSave: true,
    // The comma yields true; on false the hook would keep the draft.
    save: async () => (setSaved(form), true),
    discard: () => setForm(saved),
  });
  return <input value={form.text} onChange={({ target }) => setForm({ text: target.value })} />;
}

const box = () => screen.getByRole<HTMLInputElement>("textbox");

async function open(address: string): Promise<string> {
  render(<Form key={address} address={address} />);
  await settled();
  return box().value;
}

async function crash(): Promise<void> {
  await flushKeptDrafts();
  // Unmounting with something unsaved leaves the draft alone, for the hook discards it here only
  // when nothing is unsaved or the key has changed.
  cleanup();
}

async function typeAndCrash(address: string, text: string): Promise<void> {
  await open(address);
  fireEvent.change(box(), { target: { value: text } });
  await settled();
  await crash();
}

test("after a crash the words stand in the form of the thing and the world that they were typed for", async () => {
  await typeAndCrash("/calendars/tides", "Saltmonth");
  expect(await open("/calendars/moons")).toBe("");
  // `getByRole` throws on two boxes, so the form before has to go first. The hook also reads the
  // world once, on mounting, so a new path counts only for the next form.
  cleanup();
  useWorldStore.setState({ path: "/worlds/other" });
  expect(await open("/calendars/tides")).toBe("");
  cleanup();
  useWorldStore.setState({ path: "/worlds/sallow" });
  expect(await open("/calendars/tides")).toBe("Saltmonth");
  fireEvent.change(box(), { target: { value: "Saltmonth, then Reed" } });
  await settled();
  await crash();
  expect(await open("/calendars/tides")).toBe("Saltmonth, then Reed");
});

test.each(["save", "discard"] as const)(
  "the window may close only once nothing is left to come back: %s",
  async (choice) => {
    await typeAndCrash("/calendars/tides", "Saltmonth");
    await open("/calendars/tides");
    // A slow disk.
    const { remove } = database;
    // An answer that did not wait for the removal would come within these 50 ms and find the key
    // still listed.
    database.remove = async (key) => {
      await new Promise((done) => setTimeout(done, 50));
      await remove(key);
    };
    ask({ id: 1, choice });
    await expect.poll(() => keptAtAnswer).toEqual([]);
  },
);
