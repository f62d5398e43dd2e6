// @vitest-environment happy-dom
import { cp } from "node:fs/promises";

import { act, fireEvent, screen } from "@testing-library/react";
import { expect, test } from "vitest";

import { pageWithAi } from "../../../test/ai-page.ts";
import { followClonedWorlds, manifestOf, useWorldManifestStore } from "../../store/world-identity-store.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { takeArrangementsAlong } from "./cloned-world.ts";

test("a copy that becomes a world of its own keeps the arrangement of its trees and goes on with its conversations", async () => {
  followClonedWorlds(takeArrangementsAlong);
  const uid = "0b7e2a3c-1111-4222-8333-444455556666";
  await using tavro = await pageWithAi({
    files: {
      "_world/world.yaml": `world_uid: ${uid}\nmanifest_version: 1\n`,
      "places/quay.md": "---\nname: Quay\n---\nWet.\n",
    },
    route: "/halvek",
  });
  const ask = async (question: string) => {
    const asked = tavro.broker.calls.length;
    tavro.broker.script("assistant", JSON.stringify({ answer: `About “${question}”` }));
    const box = await screen.findByLabelText("Your question");
    fireEvent.change(box, { target: { value: question } });
    fireEvent.keyDown(box, { key: "Enter" });
    await screen.findByText(`About “${question}”`);
    return JSON.stringify(tavro.broker.calls[asked]);
  };
  await ask("Who keeps the quay?");
  const moved = { quay: { x: 700, y: 300 } };
  await tavro.bridge.treeLayoutUpdateNodePosition("place", `all_${uid}`, "quay", moved.quay);

  const copy = `${tavro.folder}/copy`;
  await cp(tavro.world, copy, { recursive: true });
  tavro.drop(copy);
  await act(() => useWorldStore.getState().loadInto(copy, { activate: true }));
  const identity = () => useWorldManifestStore.getState().resolution;
  await expect.poll(() => identity()?.state).toBe("duplicate-location");
  await act(() => useWorldManifestStore.getState().cloneAsNew());
  const { world_uid: ownUid } = manifestOf(identity())!;
  expect(ownUid).not.toBe(uid);

  for (const one of [uid, ownUid])
    expect(await tavro.bridge.treeLayoutLoad("place", `all_${one}`)).toMatchObject({ nodePositions: moved });
  await tavro.go("/halvek");
  fireEvent.click(await screen.findByRole("button", { name: /^Who keeps the quay/ }));
  expect(await ask("And at night?")).toContain("Who keeps the quay?");
});
