/** Over random campaigns in which everything hidden carries a marker: what reaches the service for whom. */
import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";

import { type Audience, audienceKey } from "../common/campaign/audiences.ts";
import {
  campaignOf,
  mapOf,
  pixelMarker,
  playerOf,
  stubCanvas,
  tokenAt,
  WORLD_FILES,
} from "./hosted-campaign.ts";
import { campaignStandIn } from "./services/campaign.ts";
import { startStandIns } from "./services/frame/stand-ins.ts";
import { signIn } from "./signed-in.ts";
import { startWindowlessCore } from "./windowless-core.ts";
import { worldOnDisk } from "./world-on-disk.ts";
import type { LoadedEntry } from "../ui/store/loaded-entry.ts";
import { createProjectionRegistry } from "../ui/campaign/audience/projection-registry.ts";
import { buildCampaignWorld } from "../ui/campaign/campaign-world.ts";
import { emptyLiveStage, putSceneOnStage } from "../ui/campaign/scenes/live-stage.ts";
import type { Disclosure } from "../ui/campaign/store/disclosures.ts";
import { newScene, newSceneItem, type PieceDraft } from "../ui/campaign/store/scene-pieces.ts";
import { leaksIn } from "../ui/campaign/hosted/publishing/publication-check.ts";
import { buildPublication } from "../ui/campaign/hosted/publishing/publication.ts";
import {
  declarePieces,
  NO_GENERATIONS,
  publishLiveStage,
} from "../ui/campaign/hosted/publishing/publish-live-stage.ts";

const CAMPAIGNS = 6;
const PNG_HEAD = Buffer.from("89504e470d0a1a0a0000000d4948445200000001000000010806000000", "hex");

const EVERYONE: Audience = { kind: "everyone" };
const AUDIENCES: Audience[] = [
  EVERYONE,
  { kind: "party" },
  { kind: "group", groupUid: "scouts" },
  { kind: "player", playerUid: "ann" },
  { kind: "player", playerUid: "bo" },
];

function randomCampaign(seed: number) {
  let state = seed * 7919;
  const below = (count: number) => (state = (state * 48_271) % 2_147_483_647) % count;
  const chance = () => below(3) > 0;
  const someone = () => AUDIENCES[below(AUDIENCES.length)]!;
  const players = ["ann", "bo"].map((uid) =>
    playerOf(uid, { inParty: chance(), groupUids: chance() ? ["scouts"] : [] }),
  );

  /** Said without the campaign's own rules: a share may hold what every one of its readers may know. */
  const readersOf = (key: string) =>
    players.filter(({ playerUid, inParty, groupUids }) =>
      [
        "everyone",
        `player:${playerUid}`,
        inParty && "party",
        ...groupUids.map((uid) => `group:${uid}`),
      ].includes(key),
    );
  const reaches = (marked: Audience | null, served: string) =>
    marked !== null &&
    (marked.kind === "everyone" ||
      (served !== "everyone" &&
        readersOf(served).every((reader) => readersOf(audienceKey(marked)).includes(reader))));

  const markers: { kind: string; text: string; mayKnow: (served: string) => boolean }[] = [];
  function known(kind: string, text: string, ...gates: (Audience | null)[]): string {
    markers.push({ kind, text, mayKnow: (served) => gates.every((gate) => reaches(gate, served)) });
    return text;
  }
  const mark = (kind: string, ...gates: (Audience | null)[]) =>
    known(kind, `mk${seed}x${markers.length}z`, ...gates);
  const secret = (kind: string) => mark(kind, null);
  const secretUid = (kind: string) => known(kind, crypto.randomUUID(), null);

  function prose(kind: string, ...gates: (Audience | null)[]): string {
    const whispered = someone();
    return [
      mark(kind, ...gates),
      `> [audience:dm] ${secret("passage")}\n> ${secret("passage")}`,
      `> [audience:${audienceKey(whispered)}] ${mark("tagged passage", whispered, ...gates)}`,
      `> [audience:prty] ${secret("misspelt tag")}`,
      `> [spoiler:hidden] ${secret("spoiler")}`,
      `See [[${villain.entry.id}]] and ![](${picture(null)}) <!-- ${secret("comment")} -->`,
    ].join("\n\n");
  }

  const pictures: Record<string, Buffer> = {};
  function picture(...gates: (Audience | null)[]): string {
    const path = `images/${secret("path")}.png`;
    pictures[path] = Buffer.concat([PNG_HEAD, Buffer.from(mark("picture", ...gates))]);
    return path;
  }

  const disclosures: Disclosure[] = [];
  function entry(toldTo: Audience | null, body: (gate: Audience | null) => string): LoadedEntry {
    const isSpoiler = !chance();
    const gate = isSpoiler ? null : toldTo;
    const [id, objectUid] = [secret("entry id"), secretUid("entry uid")];
    const fields = {
      id,
      object_uid: objectUid,
      name: mark("name", gate),
      motive: secret("field"),
      hero_image: picture(null),
    };
    const front = { ...fields, entry_type: "character", ...(isSpoiler && { spoiler_level: "hidden" }) };
    if (toldTo)
      disclosures.push({
        audience: toldTo,
        objectUid,
        capability: "view",
        disclosedAtIso: "",
        sessionUid: null,
        origin: "gm-access-grant",
      });
    const row = {
      type: "character",
      relativePath: `characters/${id}.md`,
      entry: front,
      rawFrontmatter: front,
      parseErrors: [],
    };
    return { ...row, body: body(gate), byteHash: "" } as LoadedEntry;
  }
  const villain = entry(null, () => secret("body"));
  const rows = [villain, ...AUDIENCES.map(() => entry(someone(), (gate) => prose("body", gate)))];

  function piece(draft: (gate: Audience | null) => PieceDraft, initiallyShown = chance()) {
    const audience = someone();
    const visibility = { grants: [{ audience, capability: "view" as const }] };
    return newSceneItem({ ...draft(initiallyShown ? audience : null), initiallyShown, visibility });
  }

  const clear = { x: below(3), y: below(3), w: 1 + below(4), h: 1 + below(3) };
  const mapUid = secretUid("map uid");
  let mapGate: Audience | null = null;
  const mapPiece = piece((gate) => ((mapGate = gate), { kind: "map", mapRef: mapUid }), true);
  const gateAt = (x: number, y: number) =>
    x >= clear.x && x < clear.x + clear.w && y >= clear.y && y < clear.y + clear.h ? mapGate : null;
  const cells = Array.from({ length: 48 }, (_, index) => ({ cx: index % 8, cy: Math.floor(index / 8) }));
  for (const { cx, cy } of cells) known("pixel", pixelMarker(cx, cy), gateAt(cx, cy));
  const someCells = () => cells.filter(({ cx, cy }) => below(gateAt(cx, cy) ? 2 : 12) === 0);
  const map = mapOf(picture(null), 1, {
    map_uid: mapUid,
    name: secret("map name"),
    fog: { revealed: [clear] },
    walls: [{ id: secret("wall"), x1: Number(known("wall", "1.70707", null)), y1: 0, x2: 2, y2: 2 }],
    tokens: someCells().map(({ cx, cy }) => {
      const initiallyHidden = !chance();
      const gate = initiallyHidden ? null : gateAt(cx, cy);
      const art = { path: picture(gate) };
      const token = {
        id: secretUid("token id"),
        name: mark("token", gate),
        entryRef: villain.entry["object_uid"] as string,
      };
      return tokenAt(cx, cy, {
        ...token,
        initiallyHidden,
        art,
        presentation: chance() ? "portrait" : "name",
      });
    }),
    markers: someCells().map((cell) => {
      const dmOnly = !chance();
      return {
        id: secret("marker id"),
        cell,
        dmOnly,
        note: mark("map note", dmOnly ? null : gateAt(cell.cx, cell.cy)),
      };
    }),
  });

  const rung = (gate: Audience | null) => ({
    label: secret("rung label"),
    shownName: mark("shown name", gate),
    lines: prose("line", gate).split("\n"),
    includesEntryProse: true,
    artRef: picture(gate),
  });
  const items = [
    mapPiece,
    ...[1, 2].flatMap(() => [
      piece((gate) => ({ kind: "text", text: prose("text", gate) })),
      piece((gate) => ({ kind: "image", assetRef: picture(gate) })),
      piece((gate) => ({
        kind: "entry",
        entryRef: villain.entry["object_uid"] as string,
        ladder: { rungs: [rung(gate), rung(null)] },
      })),
    ]),
  ];
  const audio = { assetRef: picture(EVERYONE), loop: true, volume: 1, name: secret("sound name") };
  const scene = newScene({ title: secret("title"), dmNotes: secret("notes"), status: "ready", items, audio });
  const nextScene = newScene({
    title: secret("title"),
    items: [newSceneItem({ kind: "text", text: secret("next Scene") })],
  });

  const order = [true, false].map((revealed) => ({
    id: secret("combatant id"),
    realName: secret("real name"),
    shownName: mark("combatant", revealed ? EVERYONE : null),
    hp: { current: Number(known("hit points", "987653", null)), max: 1_000_000, temp: 0 },
    conditions: [{ id: secret("foe's condition") }],
    ...({ side: "foe", healthBar: "shown", hiddenAtStart: false, defeated: false, revealed } as const),
  }));
  const note = {
    materialUid: "m",
    clientOperationId: "m",
    receivedAtIso: "",
    sessionUid: null,
    kind: "note" as const,
  };
  const campaign = campaignOf([scene, nextScene], {
    name: secret("campaign name"),
    players,
    groups: [{ groupUid: "scouts", name: secret("group name") }],
    maps: [map],
    disclosures: { entries: disclosures },
    runningEncounter: {
      encounter_uid: secret("encounter"),
      round: 1,
      turnIndex: 1,
      order,
      delayed: [],
      log: [secret("log")],
    },
    relayedMaterial: [{ ...note, fromPlayerUid: "ann", text: mark("own note", AUDIENCES[3]!) }],
    sessions: [true, false].map((shared, number) => ({
      sessionUid: secret("session"),
      number,
      startedAtIso: "",
      sceneUidsPlayed: [],
      activity: [{ lineUid: "l", atIso: "", text: secret("journal") }],
      recap: { shared, text: prose("recap", shared ? EVERYONE : null) },
    })),
  });
  known("campaign uid", campaign.campaign_uid, null);
  return { campaign, scene, rows, pictures, markers };
}

test("no audience is sent a marker that it may not know", async () => {
  await using standIns = await startStandIns();
  const service = await standIns.use(campaignStandIn);
  await using home = await worldOnDisk({ ...WORLD_FILES, "images/.keep": "" });
  await using core = await startWindowlessCore({ dataFolder: home.dataFolder, env: standIns.env });
  await signIn(core.bridge);
  globalThis.devadidov = core.bridge;
  stubCanvas();
  const kindsThatArrived = new Set<string>();

  for (let seed = 1; seed <= CAMPAIGNS; seed++) {
    const { campaign, scene, rows, pictures, markers } = randomCampaign(seed);
    for (const [path, bytes] of Object.entries(pictures)) await writeFile(join(home.world, path), bytes);
    service.server.received.length = 0;
    await core.bridge.campaignSessionOpen(campaign.campaign_uid);
    const put = putSceneOnStage(emptyLiveStage(service.table().uid), campaign.sceneDeck, scene.scene_uid, "");
    if (!put.ok) throw new Error(put.detail);
    const input = {
      campaign,
      scene,
      live: put.state,
      world: buildCampaignWorld(rows),
      conditionNames: [],
      registry: createProjectionRegistry(),
    };
    const built = buildPublication(input);
    expect(await publishLiveStage(input, built, NO_GENERATIONS)).toMatchObject({ outcome: "published" });
    expect(await declarePieces(put.state.sessionUid, 1, built)).toBeNull();
    await core.bridge.campaignSessionEnd();

    for (const { path, bytes, json } of service.server.received) {
      const { audienceKey: served, body = "" } = (json ?? {}) as { audienceKey?: string; body?: string };
      const sent = `${bytes.toString()} ${Buffer.from(body, "base64").toString()}`.toLowerCase();
      for (const { kind, text, mayKnow } of markers.filter((marker) => sent.includes(marker.text))) {
        expect(
          served !== undefined && mayKnow(served),
          `campaign ${seed}: ${kind} ${text} went to ${served} at ${path}`,
        ).toBe(true);
        kindsThatArrived.add(kind);
      }
    }
  }
  // A search that finds nothing proves nothing unless it does find what may be known.
  expect([...kindsThatArrived]).toEqual(
    expect.arrayContaining([
      "name",
      "body",
      "tagged passage",
      "text",
      "line",
      "picture",
      "pixel",
      "combatant",
      "recap",
      "own note",
    ]),
  );
});

test("the last check stops what a projection let through", () => {
  const { campaign, scene, rows } = randomCampaign(1);
  const input = { campaign, world: buildCampaignWorld(rows), registry: createProjectionRegistry() };
  const slipped = [
    rows[0]!.entry["object_uid"],
    scene.scene_uid,
    campaign.maps[0]!.art.path,
    input.registry.uidFor("entry", "any", { kind: "party" }),
  ];
  for (const text of slipped) {
    const publish = (payload: object) =>
      leaksIn([{ audienceKey: "everyone", bytes: JSON.stringify(payload) }], input);
    expect(publish({ texts: [{ text }] })).toHaveLength(1);
    // Or a player could keep everybody's share from being sent.
    expect(publish({ material: [{ text }], ledger: [{ text }] })).toEqual([]);
  }
});
