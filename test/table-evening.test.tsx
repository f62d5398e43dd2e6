// @vitest-environment happy-dom
/** Random evenings on a bad line: what the players hold in the end is what the game master's screen says. */
import { act } from "@testing-library/react";
import { expect, test, vi } from "vitest";

import type { CellRect } from "../common/campaign/board/cells.ts";
import { changeCampaign, heldCampaign, holdCampaign } from "../ui/campaign/held-campaign.ts";
import { refreshLiveState } from "../ui/campaign/hosted/live-state-watch.ts";
import { pressStage, useStageState } from "../ui/campaign/hosted/publishing/stage-changes.ts";
import { endTable, goLive } from "../ui/campaign/hosted/session-actions.ts";
import { tablePace } from "../ui/campaign/hosted/table-keeper.ts";
import { blackoutStage, revealOnStage } from "../ui/campaign/scenes/live-stage.ts";
import { loadCampaign } from "../ui/campaign/store/campaign-store.ts";
import { newScene, newSceneItem } from "../ui/campaign/store/scene-pieces.ts";
import { campaignOf, filesOf, mapOf, pixelMarker, playerOf, stubCanvas } from "./hosted-campaign.ts";
import { pageOnCore } from "./page-on-core.ts";
import { campaignStandIn } from "./services/campaign.ts";
import type { Mishap } from "./services/frame/faults.ts";
import { startStandIns } from "./services/frame/stand-ins.ts";
import { signIn } from "./signed-in.ts";

Object.assign(tablePace, { lookEveryMs: 300 });

const EVENINGS = 3;
const CHAIRS = ["Bram", "Cleo"];
/** Some lie across two tiles. */
const ROOMS = Array.from({ length: 20 }, (_, at) => ({
  x: 4 + (at % 5) * 18,
  y: Math.floor(at / 5) * 16,
  w: 16,
  h: 15,
}));

const pixelsOf = (rects: readonly CellRect[]) =>
  rects.flatMap(({ x, y, w, h }) =>
    Array.from({ length: w * h }, (_, at) => pixelMarker(x + (at % w), y + Math.floor(at / w))),
  );
const listOf = (things: Iterable<string>) => [...new Set(things)].toSorted().join();

test("what players hold after a random evening is what the stage shows", async () => {
  await using standIns = await startStandIns();
  const service = await standIns.use(campaignStandIn);
  const grid = { cols: 96, rows: 64, cellSizePx: 1, originXPx: 0, originYPx: 0, feetPerCell: 5 };
  // The last one is a bare grid.
  const maps = ["images/gate.png", "images/cellar.png", ""].map((path) => mapOf(path, 1, { grid }));
  const scenes = [...maps, null].map((map, at) => {
    const texts = ["a", "b", "c"].map((name) => newSceneItem({ kind: "text", text: `words ${at}${name}` }));
    const board = map ? [newSceneItem({ kind: "map", mapRef: map.map_uid, initiallyShown: true })] : [];
    return newScene({ title: `Scene ${at}`, status: "ready", items: [...board, ...texts] });
  });
  const campaign = campaignOf(scenes, { players: CHAIRS.map((name) => playerOf(name)), maps });
  await using tavro = await pageOnCore({
    files: { ...filesOf(campaign), "images/gate.png": "a gate", "images/cellar.png": "a cellar" },
    env: standIns.env,
    prepare: signIn,
  });
  stubCanvas();
  const loaded = await loadCampaign(tavro.bridge, campaign.campaign_uid);
  if (loaded.outcome !== "loaded") throw new Error(JSON.stringify(loaded));
  holdCampaign(loaded.handle, loaded.campaign);
  await tavro.go("/campaign?tab=scene");
  await act(refreshLiveState);

  const held = (chair: string) => {
    const { generations, current, tiles, media } = service.table();
    const share = generations.get(current ?? 0)?.shares.get(`player:${chair}`);
    const { revealed = [] } = JSON.parse(share?.mapPayload ?? "{}") as { revealed?: CellRect[] };
    const pictures = (tiles.get(`player:${chair}`) ?? []).map(
      (uid) => media.get(uid)?.bytes.toString() ?? "",
    );
    return {
      words: listOf(share?.scenePayload?.match(/words \d\w/g) ?? []),
      uncovered: listOf(pixelsOf(revealed)),
      // While no map is shown, the table keeps the last one's.
      picture:
        share?.mapPayload && listOf(pictures.flatMap((bytes) => bytes.match(/<pixel \d+,\d+>/g) ?? [])),
    };
  };
  function onStage(): ReturnType<typeof held> {
    const { liveSceneUid, revealed, blackout } = useStageState.getState().shown!.live;
    const items = scenes.find(({ scene_uid }) => scene_uid === liveSceneUid)?.items ?? [];
    const shown = blackout ? [] : items.filter(({ uid }) => revealed.includes(uid));
    const board = shown.find((item) => item.kind === "map");
    const map = heldCampaign()!.maps.find(({ map_uid }) => map_uid === board?.mapRef);
    const uncovered = listOf(pixelsOf(map?.fog.revealed ?? []));
    return {
      words: listOf(shown.flatMap((item) => (item.kind === "text" ? item.text : []))),
      uncovered,
      picture: map && (map.art.path ? uncovered : ""),
    };
  }

  for (let seed = 1; seed <= EVENINGS; seed++) {
    let state = seed * 7919;
    const below = (count: number) => (state = (state * 48_271) % 2_147_483_647) % count;
    const pick = <Thing,>(things: readonly Thing[]) => things[below(things.length)]!;
    const aMoment = () => act(() => new Promise((over) => setTimeout(over, below(500))));
    await act(() => goLive(campaign.campaign_uid));
    await act(() => pressStage({ kind: "put", sceneUid: scenes[0]!.scene_uid }));

    const lifts: (() => void)[] = [];
    const press = (one: Parameters<typeof pressStage>[0]) => void pressStage(one);
    const steps = [
      function drawFog() {
        const [map, rooms] = [pick(maps), ROOMS.filter(() => below(2) === 0)];
        const draw = (now: typeof map) =>
          now.map_uid === map.map_uid ? { ...now, fog: { revealed: rooms } } : now;
        changeCampaign((now) => ({ ...now, maps: now.maps.map(draw) }));
      },
      function showAndTakeOff() {
        const sceneUid = useStageState.getState().shown?.live.liveSceneUid;
        const scene = scenes.find(({ scene_uid }) => scene_uid === sceneUid);
        for (const { uid } of scene?.items ?? []) {
          const isShown = below(2) === 0;
          const make = (live: Parameters<typeof revealOnStage>[0]) =>
            revealOnStage(live, scene!, uid, isShown);
          press({ kind: "change", sceneUid: sceneUid!, make });
        }
      },
      function turnLights() {
        const [sceneUid, isDark] = [useStageState.getState().shown?.live.liveSceneUid, below(2) === 0];
        if (sceneUid) press({ kind: "change", sceneUid, make: (live) => blackoutStage(live, isDark) });
      },
      () => press({ kind: "put", sceneUid: pick(scenes).scene_uid }),
      function spoilLine() {
        const on = pick([
          "/media",
          "/media",
          "/tile-sync",
          "/stage",
          "/advance",
          "/generation",
          "/runtime-board",
        ]);
        const kind = pick<Extract<Mishap["kind"], "stall" | "drop" | "lose-answer">>([
          "stall",
          "drop",
          "lose-answer",
        ]);
        const lift = service.server.fault({ kind, on });
        lifts.push(lift);
        setTimeout(lift, below(1500));
      },
    ];
    for (let step = 0; step < 40; step++) {
      await act(async () => pick(steps)());
      if (below(3) > 0) await aMoment();
    }
    for (const lift of lifts) lift();
    await vi.waitFor(() => {
      for (const chair of CHAIRS) expect(held(chair), `evening ${seed}, ${chair}`).toEqual(onStage());
    }, 60_000);
    await act(() => endTable());
  }
});
