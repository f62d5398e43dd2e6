// @vitest-environment happy-dom
import { rm, writeFile } from "node:fs/promises";

import { screen } from "@testing-library/react";
import { expect, test } from "vitest";

import { pageOnCore, press } from "../../../test/page-on-core.ts";
import { accountStandIn } from "../../../test/services/account.ts";
import { startStandIns } from "../../../test/services/frame/stand-ins.ts";
import { signIn } from "../../../test/signed-in.ts";
import { useNotificationStore } from "../../services/notifications.ts";
import { useWorldManifestStore } from "../../store/world-identity-store.ts";
import { useWorldStore } from "../../store/world-store.ts";

// One world is carried through the whole life of a sync, and each step starts from what the one
// before left behind, so the order can't be changed. The first press fails for want of an
// identity, which is why the link to the settings shows up.
test("the card syncs, shows what arrived, names what was left alone, and deletes the copy after a question", async () => {
  await using standIns = await startStandIns();
  const { server } = await standIns.use(accountStandIn);
  const files = {
    "places/mill.md": "---\nid: mill\ntype: place\nname: Mill\n---\n",
    "_enums/ranks.yaml":
      "id: ranks\nname: Ranks\nvalues: []\ncreated_at: 2026-01-01\nupdated_at: 2026-01-01\n",
    "notes.txt": "Short.",
  };
  await using tavro = await pageOnCore({
    env: standIns.env,
    files,
    route: "/account?tab=data",
    prepare: signIn,
  });
  await press("Sync now");
  await screen.findByRole("link", { name: "Open World settings" });

  // Adopting gives the world its identity. The sync store listens for that and drops the failed
  // outcome, so the link goes without another press.
  await useWorldManifestStore.getState().adopt();
  expect(screen.queryByRole("link", { name: "Open World settings" })).toBeNull();
  server.fault({ kind: "drop", on: "personal_sync_worlds", times: 1 });
  await press("Sync now");
  await screen.findByText(/^Sync did not finish: your account could not be reached\. Nothing/);
  // While uploads are held the count stays at 0, which leaves time to press Stop. The stall lasts
  // until lift() is called, unlike the drop above, which is spent after one request.
  const lift = server.fault({ kind: "stall", on: "POST /rest/v1/personal_sync_files" });
  await press("Sync now");
  await screen.findByText(/^Sending files: 0 of \d+$/);
  await press("Stop");
  await screen.findByText(/^You stopped the sync/);
  lift();
  // Goes past the card and its question, so the next sync finds no copy and has to send the files
  // again.
  await tavro.bridge.personalSyncDeleteCopy();
  await press("Sync now");
  await screen.findByText(/^Synced: \d+ sent\.$/);
  await press("Sync now");
  await screen.findByText("Everything was already in step.");

  // Without its base, this computer is one that has never had the entry.
  await rm(`${tavro.dataFolder}/personal-sync`, { recursive: true });
  await rm(`${tavro.world}/places/mill.md`);
  await useWorldStore.getState().reload();
  await press("Sync now");
  await screen.findByText("Synced: 1 received.");
  expect(useWorldStore.getState().getEntryById("mill")).toBeDefined();

  // Without its base, nobody knows which side changed a file that differs.
  await rm(`${tavro.dataFolder}/personal-sync`, { recursive: true });
  // A string pattern replaces only its first match, so "name: Mill" becomes "name: Old Mill" and
  // the rest of the file stays the same.
  for (const path of ["places/mill.md", "_enums/ranks.yaml"] as const)
    await writeFile(`${tavro.world}/${path}`, files[path].replace("name: ", "name: Old "));
  await press("Sync now");
  const replaced = await screen.findByRole("list", { name: "Replaced here" });
  // The items have no separator in textContent. The names carry no "Old", since the account's
  // versions won, and polling allows for stores that reload after the files arrive.
  await expect.poll(() => replaced.textContent).toBe("Pick list “Ranks”Mill");

  // 7 MB is over the 6 MB limit the card states. Nothing else changed, so the skipped file alone
  // decides the title.
  await writeFile(`${tavro.world}/notes.txt`, Buffer.alloc(7 * 1024 * 1024));
  await press("Sync now");
  await screen.findByText("Some files were left alone.");
  screen.getByText(/^notes.txt was left as it is/);

  await press("Delete the synced copy…");
  await press("Delete the copy");
  await screen.findByText("The synced copy was deleted.");

  // Held until the card has been left, so the outcome has to come as a notification. The exact
  // list of one also shows that the syncs made with the card open left none.
  const liftLast = server.fault({ kind: "stall", on: "personal_sync_worlds" });
  await press("Sync now");
  await tavro.go("/browser");
  liftLast();
  await expect
    .poll(() => useNotificationStore.getState().events.map(({ message }) => message))
    .toEqual([expect.stringMatching(/^Synced: \d+ sent/)]);
});
