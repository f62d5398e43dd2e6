// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, test, vi } from "vitest";

import { HELD_STATUS } from "../../../common/asset-url.ts";
import { useNotificationStore } from "../../services/notifications.ts";
import { useAssetManifestStore } from "../../store/asset-manifest-store.ts";
import { useBinToastStore } from "../../store/bin-toast-store.ts";
import { FAKE_WORLD, installFakeBridge, type FakeBridge } from "../../store/testing/fake-bridge.ts";
import { useGitStore } from "../../store/git-store.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { importAttachmentAsset, importImageAsset, importWorldAsset } from "./asset-import.ts";
import { bringInFiles } from "./file-drop.ts";

let core: FakeBridge;
/** Whether the window can draw what it is given. */
let isDrawable = true;
beforeEach(async () => {
  // The asset gives the imports a file that is described already; the character gives them an id
  // to stay clear of.
  core = installFakeBridge({
    entries: [
      { type: "asset", fields: { id: "map", name: "Map", file_path: "images/assets/map.png" } },
      { type: "character", fields: { id: "ysolde", name: "Ysolde" } },
    ],
  });
  await useWorldStore.getState().loadInto(FAKE_WORLD);
  core.answer("assetManifestLoad", () => async () => ({ state: "valid", assets: [] }));
  isDrawable = true;
  vi.stubGlobal(
    "Image",
    class {
      onload = () => {};
      onerror = () => {};
      set src(_address: string) {
        // isDrawable is read when the microtask runs, so a test may switch it between two tries at
        // the same picture.
        queueMicrotask(() => (isDrawable ? this.onload() : this.onerror()));
      }
    },
  );
});
// Closing is awaited while the fake bridge is still installed; only then is the bridge taken away.
afterEach(async () => {
  await useWorldStore.getState().closeWorld();
  core.uninstall();
  vi.unstubAllGlobals();
});

interface Request {
  lane: string;
  entry: {
    type: string;
    idBase: string;
    avoidIds: readonly string[];
    frontmatter: Record<string, unknown>;
    describedFiles: readonly string[];
  };
}

/** As the core lands it: a new file, and the entry under its wanted id. */
function landImports(): Request[] {
  // The caller gets this same array before any import has run, and reads it afterwards to see what
  // was asked.
  const requests: Request[] = [];
  core.answer("assetsImportIntent", () => async (asked) => {
    const request = asked as Request;
    requests.push(request);
    const { type, idBase: id, frontmatter } = request.entry;
    // The lane image and the id old-harbour-map give images/assets/old-harbour-map; the path
    // carries no extension.
    const relativePath = `${request.lane}s/assets/${id}`;
    // The entry is really saved in the fake core, because after an ok answer persistAssetImport
    // reads its row back from there.
    const saved = await core.bridge.saveEntryIntent({
      intent: "",
      subsystem: "",
      members: [
        {
          type,
          id,
          frontmatter: { ...frontmatter, id, file_path: relativePath },
          body: "",
          derivation: "authored",
        },
      ],
    });
    if (!saved.ok) return saved;
    // A save calls the hash byteHash, while the entry of an import carries it as token.
    const { byteHash: token, ...entry } = saved.results[0]!;
    const file = { relativePath, bytesCopied: 3, sourceFilename: id, assetUid: `uid of ${id}` };
    return { ok: true, ...file, entry: { ...entry, token } };
  });
  return requests;
}

const rowOf = (id: string) => useWorldStore.getState().getEntryById(id, "asset");

test("a picture is among the world's entries once it has landed", async () => {
  const requests = landImports();
  // The status must be refreshed before the import, so that the store knows of a repository when
  // the commit is due.
  core.answer("gitStatus", (status) => async () => ({ ...(await status()), isRepo: true }));
  await useGitStore.getState().refresh();
  // The stem Old_harbour--map becomes the id old-harbour-map and the name Old Harbour Map, since a
  // run of hyphens or underscores counts as one space. The extension is compared in small letters,
  // so .PNG is still an image.
  const asset = await importImageAsset("C:\\Pictures\\Old_harbour--map.PNG");
  expect(asset).toMatchObject({
    assetId: "old-harbour-map",
    filename: "Old_harbour--map.PNG",
    kind: "image",
  });
  expect(requests[0]).toMatchObject({
    lane: "image",
    entry: { describedFiles: ["images/assets/map.png"], frontmatter: { id: null, dimensions: null } },
  });
  expect(rowOf("old-harbour-map")?.entry).toMatchObject({
    name: "Old Harbour Map",
    file_path: "images/assets/old-harbour-map",
  });
  expect(useAssetManifestStore.getState().status).toBe("ready");
  const versioned = [expect.stringContaining("old-harbour-map"), "_world/asset-manifest.yaml"];
  // The import answers without waiting for the commit, hence the polling. Entry and manifest
  // belong in one commit.
  await expect.poll(() => core.requestsOf("gitCommitPaths")).toEqual([[versioned, "Create old-harbour-map"]]);
});

test("a portrait does not get the id of the person it shows, and the links with it", async () => {
  const requests = landImports();
  await importImageAsset("/home/Ysolde.png");
  // avoidIds takes ids of every type that begin with idBase: ysolde is in, map is not.
  expect(requests[0]!.entry).toMatchObject({ idBase: "ysolde", avoidIds: ["ysolde"] });
});

test("each file goes where its kind belongs, or where the dialog says", async () => {
  const requests = landImports();
  core.answer("assetsChooseImportSource", () => async (lane) => ({ sourcePath: `/home/${lane}.svg` }));
  for (const path of ["/a.svg", "/b.pdf", "/c.mp3"]) await importWorldAsset(path);
  // With no path given, the dialog decides the lane and not the file: both of these calls get an
  // .svg, yet only "pictures" puts it in the image lane.
  await importWorldAsset(undefined, "pictures");
  await importWorldAsset();
  // This name leaves nothing for an id, so the fallback "attachment" is used. This way in does not
  // store the kind either, hence the undefined below.
  await importAttachmentAsset("/海.txt");
  expect(requests.map(({ lane, entry }) => [lane, entry.idBase, entry.frontmatter["kind"]])).toEqual([
    ["image", "a", "vector"],
    ["image", "b", "pdf"],
    ["attachment", "c", "audio"],
    ["image", "image", "vector"],
    ["attachment", "attachment", "vector"],
    ["attachment", "attachment", undefined],
  ]);
});

test("nothing happens when the person gives up, and a refusal is thrown with its status", async () => {
  core.answer("assetsChooseImportSource", () => async () => null);
  expect(await importImageAsset()).toBeNull();
  const refusal = { ok: false, status: "unreadable-target", error: "it is not there" } as const;
  core.answer("assetsImportIntent", () => async () => refusal);
  await expect(importImageAsset("/gone.png")).rejects.toMatchObject({
    message: "it is not there",
    status: "unreadable-target",
  });
});

test("bytes that the world has already stand for the entry that describes them", async () => {
  // The answer has no entry, so the id comes from the asset whose file_path equals relativePath,
  // here map. The drawing check is skipped too, as it is only for entries just made.
  const known = {
    relativePath: "images/assets/map.png",
    bytesCopied: 0,
    sourceFilename: "same.png",
    deduplicated: true,
  } as const;
  core.answer("assetsImportIntent", () => async () => ({ ok: true, ...known }));
  expect(await importImageAsset("/same.png")).toMatchObject({ assetId: "map" });
});

test("what cannot be drawn goes to the Bin, and that is told", async () => {
  landImports();
  isDrawable = false;
  // A virus scanner lets go of the first one after a moment.
  vi.stubGlobal("fetch", async () => {
    // The first try at drawing has failed by now. The held status makes the import wait and look
    // again, and that second try succeeds.
    isDrawable = true;
    return { status: HELD_STATUS };
  });
  expect(await importImageAsset("/new.png")).toMatchObject({ assetId: "new" });

  // Any status but the held one ends the waiting: one last try fails, the new entry is trashed and
  // the import answers null.
  vi.stubGlobal("fetch", async () => ({ status: 200 }));
  isDrawable = false;
  expect(await importImageAsset("/torn.png")).toBeNull();
  expect(rowOf("torn")).toBeUndefined();
  expect(useBinToastStore.getState()).toMatchObject({
    items: [{ label: "Torn" }],
    message: expect.stringContaining("“torn.png” cannot be shown"),
  });
});

test("a telephone's photo that no window can draw comes in as a file, and that is told", async () => {
  landImports();
  // The kind is "other", so no drawing is tried and the file stays in the world.
  expect(await bringInFiles(["/IMG_4212.HEIC"])).toMatchObject([{ kind: "other" }]);
  expect(useNotificationStore.getState().current?.message).toContain("Save it as a JPEG");
});
