/*
 * Follows a prepared campaign through the stage to what each player is sent, and checks that
 * nothing untold slips through on the way. `prepared` builds a fresh campaign on each call and
 * marks what must not leak, so a single search of the outgoing bytes finds a leak of any sort. The
 * tests then change the stage, the Scene or the fog and compare the previews, the board and the
 * report lines. Art upload runs against a transport held in memory, and the last two tests check
 * placement by numbers alone.
 */
import { expect, test } from "vitest";
import { audienceKey, playerAudience, type Audience } from "../../../common/campaign/audiences.ts";
import type { MediaUploadDto } from "../../../common/campaign/hosted/wire-types.ts";
import { createProjectionRegistry } from "../audience/projection-registry.ts";
import { buildShareSource } from "../audience/share-source.ts";
import { newBattleMap } from "../board/map-edits.ts";
import { normaliseMap } from "../store/battle-maps.ts";
import { newCampaign, parseCampaign, serialiseCampaign } from "../store/campaign-record.ts";
import { recordDisclosure } from "../store/disclosures.ts";
import type { CampaignScene } from "../store/scene-deck.ts";
import { newScene, newSceneItem, type PieceDraft } from "../store/scene-pieces.ts";
import {
  addScene,
  changeScene,
  copySceneInDeck,
  firstPlacement,
  moveItemInGroup,
  placeItem,
  removeItem,
  setItemAudience,
  starterTemplates,
  templateFromScene,
} from "./deck-edits.ts";
import { buildRuntimeBoard, placesAcrossFog, withPlaces } from "./live-board.ts";
import {
  advancePresentationRung,
  applyStageSnapshot,
  blackoutStage,
  emptyLiveStage,
  putSceneOnStage,
  revealOnStage,
  spotlightOnStage,
  stageViewOf,
} from "./live-stage.ts";
import { requiredSceneArt, sceneArtPreflight, type MediaTransport } from "./media-delivery.ts";
import { resizedBy } from "./placement.ts";
import { buildScenePreviews, type ScenePreview } from "./scene-projection.ts";

/**
 * The marker is part of the player uids too, so sending one as it stands would be caught like any
 * other leak.
 */
const [RUTH, TOM] = [playerAudience("SECRET-ruth"), playerAudience("SECRET-tom")];
/**
 * A visibility with one grant. Pieces that are given none reach both players, as the map and the
 * entry do below.
 */
const only = (audience: Audience) => ({ grants: [{ audience, capability: "view" as const }] });
/**
 * Tokens lie in row 0, so cx alone says where one stands against the fog. `more` is spread last
 * and can replace a default, as the hero does with its side and its name.
 */
const token = (id: string, cx: number, more = {}) => ({
  id: `SECRET-${id}`,
  name: `SECRET ${id}`,
  side: "npc" as const,
  initialCell: { cx, cy: 0 },
  initiallyHidden: false,
  ...more,
});

/** Whatever an audience may not have carries the word SECRET. */
function prepared() {
  // The open area runs from x = -2 to 4.5. Cells 0 to 3 are wholly open, and the token in cell 4
  // is half covered, which has to count as covered. The third marker is not dmOnly but lies in the
  // fog at 9,9, so the fog alone must hold it back.
  const map = normaliseMap({
    ...newBattleMap("SECRET map"),
    map_uid: "SECRET-map",
    art: { path: "SECRET/map.png" },
    fog: { revealed: [{ x: -2, y: 0, w: 6.5, h: 2 }] },
    walls: [{ id: "SECRET-wall", x1: 0, y1: 0, x2: 77, y2: 1 }],
    tokens: [
      token("hero", 0, {
        side: "party",
        ownerPlayerId: "SECRET-ruth",
        entryRef: "SECRET-known",
        name: "Tamsin",
      }),
      token("stranger", 1, { entryRef: "SECRET-unknown", art: { path: "SECRET/face.png" } }),
      token("lurker", 2, { initiallyHidden: true, art: { path: "SECRET/lurker.png" } }),
      token("half in fog", 4),
    ],
    markers: [
      { id: "SECRET-1", cell: { cx: 0, cy: 1 }, note: "A door", dmOnly: false },
      { id: "SECRET-2", cell: { cx: 1, cy: 1 }, note: "SECRET trap", dmOnly: true },
      { id: "SECRET-3", cell: { cx: 9, cy: 9 }, note: "SECRET hoard", dmOnly: false },
    ],
  });
  // Each part of the first rung that is not for players is marked, so one open line is left: "A
  // figure." The second rung has not been reached at the start and must not show at all.
  const rungs = [
    {
      label: "SECRET label",
      lines: ["A figure.", "> [audience:dm] SECRET", "> SECRET too"],
      includesEntryProse: true,
      artRef: "SECRET/hood.png",
    },
    { label: "", lines: ["SECRET rung"], includesEntryProse: false, shownName: "SECRET name" },
  ];
  // The position in this list becomes the uid, so the map is SECRET-item-0 and the group
  // SECRET-item-5. The group names items 3 and 4, and the tests name others by number, so a draft
  // put in the middle would shift them all.
  const drafts: PieceDraft[] = [
    { kind: "map", mapRef: "SECRET-map" },
    { kind: "entry", entryRef: "SECRET-unknown", ladder: { rungs } },
    { kind: "text", text: "> [audience:dm] SECRET aside" },
    { kind: "text", text: "For Ruth", visibility: only(RUTH) },
    { kind: "image", assetRef: "SECRET/later.png", initiallyShown: false },
    { kind: "group", memberUids: ["SECRET-item-3", "SECRET-item-4"] },
  ];
  // Pieces are shown unless their draft says otherwise: the spread comes after the default, which
  // is how the picture in place 4 stays held back.
  const items = drafts.map((draft, index) =>
    newSceneItem({ initiallyShown: true, ...draft }, () => `SECRET-item-${index}`),
  );
  // The status has to be "ready", as putSceneOnStage refuses a draft.
  const scene = {
    ...newScene({ title: "SECRET title", dmNotes: "SECRET notes", status: "ready" }),
    scene_uid: "SECRET-scene",
    items,
  };
  const player = (playerUid: string) => ({
    playerUid,
    displayName: "",
    groupUids: [],
    inParty: true,
    primaryEntryVisibleFields: [],
  });
  const base = {
    ...newCampaign("eleven-days", "Eleven Days"),
    maps: [map],
    players: [player("SECRET-ruth"), player("SECRET-tom")],
  };
  // Ruth alone is told of the hero's entry. This is what lets the name Tamsin reach her and keeps
  // it from Tom, who sees the same board.
  const granted = recordDisclosure(base, {
    audience: RUTH,
    objectUid: "SECRET-known",
    capability: "view",
    atIso: "",
    sessionUid: null,
    origin: "gm-access-grant",
  });
  const campaign = { ...granted, sceneDeck: addScene(granted.sceneDeck, scene) };
  const inputs = ["known", "unknown"].map((id) => ({
    label: id,
    objectUid: `SECRET-${id}`,
    entryType: "character",
    path: `${id}.md`,
    fields: { id },
  }));
  // One registry serves all previews of a call, so an audience can get the same uids again when
  // its preview is built a second time.
  const registry = createProjectionRegistry();
  const put = putSceneOnStage(emptyLiveStage("session"), campaign.sceneDeck, scene.scene_uid, "");
  // A refusal here is a broken fixture, and throwing also narrows the type so that put.state can
  // be used below.
  if (!put.ok) throw new Error(put.detail);
  const { source } = buildShareSource(inputs, campaign);
  // Both arguments are optional, so a test can change the stage or the Scene alone. The campaign
  // still holds the Scene as prepared, and `shown` is the one that is projected.
  const previews = (live = put.state, shown: CampaignScene = scene) =>
    buildScenePreviews({ campaign, scene: shown, source, registry, stage: stageViewOf(live, shown) });
  const previewFor = (audience: Audience, ...stage: Parameters<typeof previews>) =>
    previews(...stage).find((preview) => preview.audienceKey === audienceKey(audience))!;
  return { map, scene, campaign, live: put.state, registry, previews, previewFor };
}

test("no audience is sent a hidden token, a wall, a fogged thing, a real id, a path or a name that it was not told", () => {
  const { previews, previewFor, registry } = prepared();
  // An audience may see its own key, as Ruth does in ownerAudienceKey on her token, so it is taken
  // out before the search. A string pattern replaces the first match only, so a second occurrence
  // would still be searched.
  for (const { bytes, mapBytes, audienceKey: own } of previews()) {
    expect(`${bytes}${mapBytes}`.replace(`"${own}"`, "")).not.toMatch(/SECRET|walls/);
  }
  const [ruth, tom] = [previewFor(RUTH), previewFor(TOM)];
  // toMatchObject wants arrays of equal length, so two tokens also prove that the lurker and the
  // half covered one are gone. The open area is cut to whole cells on the board: -2 to 4.5 becomes
  // 0 to 4.
  expect(ruth.map).toMatchObject({
    tokens: [{ name: "Tamsin", ownerAudienceKey: audienceKey(RUTH) }, { cell: { cx: 1 } }],
    markers: [{ note: "A door" }],
    revealed: [{ x: 0, y: 0, w: 4, h: 2 }],
  });
  expect(tom.mapBytes).not.toContain("Tamsin");
  // Six pieces come down to four for Ruth. The text that held nothing but an aside goes, and so
  // does the picture that is held back. The group names its one remaining member by the uid that
  // Ruth was given for it, not by the uid in the deck.
  expect(ruth.payload.items).toMatchObject([
    { kind: "map" },
    { lines: ["A figure."] },
    { text: "For Ruth" },
    { memberProjectionUids: [ruth.payload.items[2]!.projectionUid] },
  ]);
  // Tom also loses the text for Ruth, and the group must then come with no members, giving no hint
  // that there is one.
  expect(tom.payload.items).toMatchObject([{ kind: "map" }, { kind: "entry" }, { memberProjectionUids: [] }]);
  expect(tom.bytes).not.toContain("entryProjectionUid");

  const uidsOf = ({ bytes, mapBytes }: ScenePreview) => `${bytes}${mapBytes}`.match(/[0-9a-f-]{36}/g)!;
  // No uid is shared between the two, so players who compare what they got cannot match the pieces
  // by it. Within one audience the uids must hold steady, which the equal bytes on the next line
  // show.
  expect(uidsOf(ruth).filter((uid) => uidsOf(tom).includes(uid))).toEqual([]);
  expect(previewFor(RUTH).bytes).toBe(ruth.bytes);
  // The list is exact: the picture of the first rung and the stranger's face, without the lurker's
  // or the one held back.
  expect(requiredSceneArt([tom], registry).required.map(({ gmLocalPath }) => gmLocalPath)).toEqual([
    "SECRET/hood.png",
    "SECRET/face.png",
  ]);
});

test("the board goes only with its own piece, and a dark stage sends nothing", () => {
  const { scene, live, previewFor } = prepared();
  // A second map piece with another mapRef, which AddPiece does not allow, is put in by hand to
  // part the board from the mere presence of a map piece.
  const second = {
    ...scene,
    items: [...scene.items, newSceneItem({ kind: "map", mapRef: "another" }, () => "second")],
  };
  // The second map piece is put on the stage and the first taken off. A map piece is still
  // showing, but it is not the one for the prepared map, so that board must stay behind.
  const swapped = revealOnStage(
    revealOnStage(live, second, "second", true).state,
    second,
    "SECRET-item-0",
    false,
  ).state;
  expect(previewFor(RUTH, swapped, second).map).toBeNull();
  const dark = previewFor(RUTH, blackoutStage(live, true).state);
  // toEqual allows no further fields, so a title or anything else left over in the dark would
  // fail. The uid is compared with itself because its value is not known beforehand.
  expect([dark.payload, dark.map]).toEqual([{ projectionUid: dark.payload.projectionUid, items: [] }, null]);
});

test("the service is told only of pieces that some player was sent", () => {
  const { map, previews } = prepared();
  const board = buildRuntimeBoard({ map, previews: previews(), sessionUid: "session" })!;
  // Four tokens are prepared and two remain, each with one projection for Ruth and one for Tom. A
  // token without an owner falls to "dm".
  expect(
    board.tokens.map(({ ownerAudienceKey, projections }) => [ownerAudienceKey, projections.length]),
  ).toEqual([
    [audienceKey(RUTH), 2],
    ["dm", 2],
  ]);
  expect(board.tokens.map(({ logicalUid }) => logicalUid).join()).not.toContain("SECRET");
});

test("a piece that left a covered room goes on being sent, and a foe that was taken into the dark does not", () => {
  const { map, campaign } = prepared();
  // `published` is the cell in the campaign and `live` the one to which the piece was moved at the
  // table.
  const moved = (from: number, to: number) => ({ published: { cx: from, cy: 0 }, live: { cx: to, cy: 0 } });
  // The result lists cx in the order of the tokens: hero, stranger, lurker and the half covered
  // one, at 0, 1, 2 and 4 before anything moves.
  const follow = (places: Record<string, ReturnType<typeof moved>>, revealed = map.fog.revealed) => {
    const crossing = placesAcrossFog({ ...map, fog: { revealed } }, new Map(Object.entries(places)));
    return withPlaces(campaign, map.map_uid, crossing).maps[0]!.tokens.map(
      ({ initialCell }) => initialCell.cx,
    );
  };
  // Both moves stay within the open cells 0 to 3, so nothing crosses the fog and no prepared place
  // changes.
  expect(follow({ "SECRET-hero": moved(0, 3), "SECRET-stranger": moved(1, 2) })).toEqual([0, 1, 2, 4]);
  // Both go to the covered cell 9. The stranger's place follows, which stops it from being sent,
  // while the party's hero keeps the open cell 0 and goes on being sent.
  expect(follow({ "SECRET-hero": moved(0, 9), "SECRET-stranger": moved(1, 9) })).toEqual([0, 9, 2, 4]);
  // With just x = 3 to 5 open, the hero's old cell 0 is covered and its new cell 3 is open, so its
  // place has to follow for it to be sent.
  const secondRoom = [{ x: 3, y: 0, w: 2, h: 2 }];
  expect(follow({ "SECRET-hero": moved(0, 3) }, secondRoom)).toEqual([3, 1, 2, 4]);
  // With nothing open at all, the hero again stays at 0 and the stranger again follows to 9.
  expect(follow({ "SECRET-hero": moved(0, 9), "SECRET-stranger": moved(1, 9) }, [])).toEqual([0, 9, 2, 4]);
});

test("a group moves with its members, the spotlight leaves with its piece, and no change is the same stage", () => {
  const { scene, live, campaign } = prepared();
  const lit = spotlightOnStage(live, scene, "SECRET-item-3").state;
  // Piece 3 has the spotlight and belongs to group 5. Taking the group off the stage must take the
  // member with it, and the light must not stay on a piece that is gone.
  const { state, line } = revealOnStage(lit, scene, "SECRET-item-5", false);
  expect(state).toMatchObject({
    revealed: ["SECRET-item-0", "SECRET-item-1", "SECRET-item-2"],
    spotlightItemUid: null,
  });
  expect(line).not.toContain("SECRET");
  const last = advancePresentationRung(state, scene, "SECRET-item-1");
  expect(last.line).toBe("Stepped a piece on to step 2 of 2.");
  // The same change is told in two ways. A piece for the whole table is named by the shownName of
  // its second rung, while one narrowed to Ruth is not named, so the line gives nothing away to
  // the others.
  const whispered = setItemAudience(scene, "SECRET-item-1", RUTH, true);
  expect(
    [scene, whispered].map((one) => revealOnStage(last.state, one, "SECRET-item-1", false).line),
  ).toEqual(["Took SECRET name off the stage.", "Not for the whole table: took a piece off the stage."]);
  // It asks for what is already so: piece 0 is on the stage and piece 4 is off it.
  const snapshots = [{ uid: "same", label: "", shown: { "SECRET-item-0": true, "SECRET-item-4": false } }];
  // Four requests that change nothing: a step past the last rung, showing what is shown, lighting
  // a piece that is off the stage, and a snapshot that already holds.
  for (const change of [
    advancePresentationRung(last.state, scene, "SECRET-item-1"),
    revealOnStage(last.state, scene, "SECRET-item-0", true),
    spotlightOnStage(last.state, scene, "SECRET-item-4"),
    applyStageSnapshot(last.state, { ...scene, snapshots }, "same"),
  ]) {
    // The very same state object and an empty line are the sign that nothing happened. An equal
    // copy would fail here.
    expect([change.state === last.state, change.line]).toEqual([true, ""]);
  }
  const draft = changeScene(campaign.sceneDeck, scene.scene_uid, (one) => ({ ...one, status: "draft" }));
  expect(putSceneOnStage(emptyLiveStage(""), draft, scene.scene_uid, "")).toMatchObject({
    because: "not-ready",
  });
});

test("naming an audience narrows a group and its members, and the edited deck can be saved", () => {
  const { scene, campaign, live, previewFor } = prepared();
  // The map joins the group first and the group is narrowed afterwards, so the map is narrowed
  // with it. Tom is left with the entry alone and gets no board.
  const narrowed = setItemAudience(
    moveItemInGroup(scene, "SECRET-item-5", "SECRET-item-0", true),
    "SECRET-item-5",
    RUTH,
    true,
  );
  expect(previewFor(TOM, live, narrowed)).toMatchObject({ itemsDelivered: 1, map: null });
  // Taking away the last named audience does not open the pieces to everyone again: Ruth too is
  // now left with one item.
  expect(previewFor(RUTH, live, setItemAudience(narrowed, "SECRET-item-5", RUTH, false)).itemsDelivered).toBe(
    1,
  );

  // The turn of 400 degrees and the negative width are out of range on purpose, and the removed
  // piece is one that the group names. The edits have to put this right themselves, as parsing the
  // saved text must give back the same deck.
  const edited = removeItem(
    placeItem(narrowed, "SECRET-item-1", { rotationDeg: 400, widthPct: -5 }),
    "SECRET-item-3",
  );
  const { deck } = copySceneInDeck(
    changeScene(campaign.sceneDeck, scene.scene_uid, () => edited),
    scene.scene_uid,
  );
  const saved = {
    ...campaign,
    sceneDeck: deck,
    sceneTemplates: [templateFromScene(edited, "Mine"), ...starterTemplates()],
  };
  expect(parseCampaign(serialiseCampaign(saved))).toMatchObject({
    sceneDeck: deck,
    sceneTemplates: saved.sceneTemplates,
  });
});

test("art goes up once for each audience and content, and the first failure stops the rest", async () => {
  const { previewFor, registry } = prepared();
  const png = Uint8Array.of(0x89, 0x50, 0x4e, 0x47, 13, 10, 26, 10);
  const files = new Map([
    ["SECRET/hood.png", { bytes: png, contentKey: "a" }],
    ["SECRET/face.png", { bytes: png, contentKey: "b" }],
  ]);
  const uploads: MediaUploadDto[] = [];
  // Counts how often a file is really read, apart from how often it is sent.
  let reads = 0;
  const transport: MediaTransport = {
    read: async (path) => ((reads += 1), files.get(path) ?? null),
    // Answers from the content key without counting as a read, so a run in which nothing changed
    // can finish with no reads.
    isStill: async (path, contentKey) => files.get(path)?.contentKey === contentKey,
    upload: async (media) => (uploads.push(media), { answer: "stored" }),
  };
  // The ledger lives across all the sends below, and it is what lets the later ones skip art that
  // has already gone up.
  const preflight = {
    previews: [previewFor(RUTH), previewFor(TOM)],
    ledger: new Map<string, string>(),
    transport,
  };
  // The array is filled from left to right, so the upload has ended before splice counts. Splice
  // also empties the list, and each count is for its own run.
  const send = async () => [await sceneArtPreflight(preflight, registry), uploads.splice(0).length];

  // Two pictures for two audiences make four uploads, as art is not shared between players.
  expect(await send()).toEqual([null, 4]);
  reads = 0;
  expect([...(await send()), reads]).toEqual([null, 0, 0]);
  files.set("SECRET/face.png", { bytes: png, contentKey: "c" });
  // One file has a new content key, so it goes up again once for each audience and the other is
  // skipped.
  expect(await send()).toEqual([null, 2]);
  files.set("SECRET/hood.png", { bytes: new TextEncoder().encode("%PDF-1"), contentKey: "d" });
  // A failure comes back as a sentence in place of null, and nothing is uploaded in that run.
  expect(await send()).toEqual([
    expect.stringContaining("A PDF is not something a Scene can put on a frame."),
    0,
  ]);
});

test("new pieces lie beside the ones before as long as there is room, and never exactly on one", () => {
  // Reassigned by `add`, so each placement is worked out with all the earlier pieces already
  // there.
  let scene = newScene({ title: "" });
  const add = (kind: "text" | "image") => {
    const placement = firstPlacement(scene, kind);
    const draft = kind === "text" ? ({ kind, text: "" } as const) : ({ kind, assetRef: "a.png" } as const);
    scene = { ...scene, items: [...scene.items, newSceneItem({ ...draft, placement })] };
    return placement;
  };
  const texts = Array.from({ length: 6 }, () => add("text"));
  for (const [index, one] of texts.entries()) {
    // Starting after `index` compares each pair once, which is 15 pairs for six texts, and never a
    // text with itself.
    for (const other of texts.slice(index + 1)) {
      // A gap in one direction is enough: two texts at the same height pass if they are at least
      // 44 apart across.
      const isBeside = Math.abs(one.xPct - other.xPct) >= 44 || Math.abs(one.yPct - other.yPct) >= 27;
      expect(isBeside, JSON.stringify([one, other])).toBe(true);
    }
  }
  // With six texts already on the frame there may be no free room, so the pictures need only
  // differ in their corners. Two equal corners would make the Set smaller than five.
  const images = Array.from({ length: 5 }, () => add("image")).map(({ xPct, yPct }) => `${xPct},${yPct}`);
  expect(new Set(images).size).toBe(5);
});

test("resizing a turned piece leaves its opposite corner where it was", () => {
  // A quarter turn: the piece's own bottom right corner points down and to the left.
  const resized = resizedBy(
    { xPct: 40, yPct: 40, widthPct: 18, heightPct: 16, rotationDeg: 90 },
    { x: 1, y: 1 },
    { x: 0, y: 16 },
  );
  // The numbers hold for a frame of 16 by 9, where 16 percent of the height is as long as 9
  // percent of the width, so the width grows from 18 to 27. The centre moves by half the pull,
  // from 49,48 to 49,56. The unturned corner is then 49 - 13.5 = 35.5 and 56 - 8 = 48.
  expect(resized).toMatchObject({ xPct: 35.5, yPct: 48, widthPct: 27, heightPct: 16 });
});
