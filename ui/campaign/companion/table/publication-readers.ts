/**
 * What a player is sent, read whole or not at all. Keys that this build does not know pass unread, or a newer game
 * master would cut every player off; a key of the game master's own records means that something leaked, and refuses.
 */
import type { Cell, CellRect } from "../../../../common/campaign/board/cells.ts";
import type {
  MapProjection,
  ProjectedGrid,
  ProjectedMarker,
  ProjectedToken,
} from "../../../../common/campaign/board/projected-map.ts";
import type { ProjectedItem, ProjectedScene } from "../../../../common/campaign/scenes/projected-scene.ts";
import type * as Shared from "../../../../common/campaign/shared-payload.ts";
import {
  ACCESS_WORDS,
  type Condition,
  KIN_RELATIONS,
  type Placement,
  readCondition,
  SIDES,
  TRANSITIONS,
} from "../../../../common/campaign/table-words.ts";
import {
  byKind,
  filled,
  flag,
  list,
  Malformed,
  mapping,
  type Members,
  number,
  object,
  optional,
  ifAbsent,
  type Reader,
  text,
  where,
  whole,
  word,
} from "../../../../common/strict-readers.ts";

const GAME_MASTERS_KEYS = [
  "dmNotes",
  "visibility",
  "entryRef",
  "assetRef",
  "mapRef",
  "ladder",
  "fog",
  "walls",
];

/**
 * Nested shapes are built with this as well, so the forbidden keys go along to them and not just
 * to the outermost object. Use it rather than object for a new shape.
 */
const shared = <Shape>(members: Members<Shape>) => object<Shape>(members, GAME_MASTERS_KEYS);
/**
 * Spreads what list gives into a new array, since the shared types ask for a mutable one.
 */
const many =
  <Item>(read: Reader<Item>): Reader<Item[]> =>
  (value) => [...list(read)(value)];
const maybeMany = <Item>(read: Reader<Item>) => optional(many(read));
/**
 * Absent or true; a false is refused, so a sender says no by leaving the key out. The cast narrows
 * the type to what the test has already made sure of.
 */
const onlyTrue = optional(where(flag, (is) => is, "is false") as Reader<true>);
/**
 * Both ends are allowed. A combatant's health and the volume of a scene's audio are read with it.
 */
const share = where(number, (part) => part >= 0 && part <= 1, "is not between 0 and 1");
const count = where(whole, (amount) => amount >= 0, "is below 0");

/**
 * readCondition answers with something falsy for what it does not know; throwing turns that into a
 * refusal like those of the other readers.
 */
const condition: Reader<Condition> = (value) => {
  const found = readCondition(value);
  if (!found) throw new Malformed("is no condition");
  return found;
};

/**
 * Exact hit points may come only with the player's own combatant; others can carry health, a share
 * from 0 to 1. One's own combatant may still come without hit points.
 */
const combatant = where(
  shared<Shared.SharedCombatant>({
    handle: filled,
    shownName: text,
    side: word(SIDES),
    health: optional(share),
    defeated: flag,
    isYou: flag,
    shownConditions: maybeMany(condition),
    yourHp: optional(shared<Shared.HitPoints>({ current: number, max: number, temp: number })),
  }),
  ({ yourHp, isYou }) => isYou || !yourHp,
  "tells somebody else's hit points",
);

/**
 * current is an index into order, and -1 stands for no turn. With three combatants it may be -1 to
 * 2; with an empty order only -1 passes.
 */
const encounter = where(
  shared<Shared.SharedEncounter>({ round: whole, current: whole, order: many(combatant) }),
  ({ current, order }) => current >= -1 && current < order.length,
  "gives the turn to nobody who is there",
);

/**
 * level and count must be whole and not below 0, while sent is either true or absent.
 */
const pendingChoice = shared<Shared.PendingChoice>({
  assignment: text,
  feature: text,
  className: text,
  level: count,
  label: text,
  count,
  candidates: maybeMany(
    shared<Shared.ChoiceCandidate>({
      option: text,
      name: text,
      kind: optional(text),
      access: word(ACCESS_WORDS),
    }),
  ),
  values: maybeMany(text),
  sent: onlyTrue,
  answered: optional(count),
});

const feature = shared<Shared.FeatureLine>({ label: text, detail: optional(text) });

/**
 * Only the uid, name and classes are required, so a bare sheet still reads. Words are stricter
 * than keys: a request status outside the list refuses the whole payload, so a new one must be
 * added here before anybody sends it.
 */
const character = shared<Shared.SharedCharacter>({
  character: filled,
  name: text,
  classes: many(
    shared<Shared.SharedCharacter["classes"][number]>({ className: text, level: optional(number) }),
  ),
  totalLevel: optional(number),
  stats: maybeMany(shared<{ label: string; value: string }>({ label: text, value: text })),
  heldValues: maybeMany(shared<{ label: string; values: string[] }>({ label: text, values: many(text) })),
  heldEntries: maybeMany(shared<{ name: string }>({ name: text })),
  progression: maybeMany(
    shared<Shared.SharedProgression>({
      className: text,
      levels: many(
        shared<Shared.SharedProgression["levels"][number]>({ level: number, features: many(feature) }),
      ),
    }),
  ),
  choices: maybeMany(pendingChoice),
  raised: optional(
    shared<NonNullable<Shared.SharedCharacter["raised"]>>({
      className: text,
      level: number,
      atIso: optional(text),
    }),
  ),
  requests: maybeMany(
    shared<Shared.SharedRequest>({
      name: optional(text),
      status: word(["waiting", "refused", "name-only", "shared"]),
      atIso: text,
    }),
  ),
});

/**
 * fields is only read as a mapping, with no reader for single values, so code that uses one must
 * look at its type itself.
 */
const entry = shared<Shared.SharedEntry>({
  projectionUid: filled,
  fields: mapping,
  body: optional(text),
  capability: optional(word(["edit"])),
  kin: maybeMany(shared<Shared.KinLink>({ to: filled, relation: word(KIN_RELATIONS) })),
  complete: onlyTrue,
  artProjectionUid: optional(filled),
  pictures: maybeMany(filled),
});

/**
 * entries, texts and media must be there even when empty; the rest may be absent, and
 * companionView fills most of those with null or an empty list.
 */
const payload = shared<Shared.PublicationPayload>({
  entries: many(entry),
  texts: many(shared<Shared.SharedText>({ projectionUid: filled, text })),
  media: many(
    shared<Shared.SharedMedia>({
      projectionUid: filled,
      mediaKind: word(["image", "video", "audio"]),
      durationMs: optional(number),
      caption: optional(text),
    }),
  ),
  recaps: maybeMany(shared<Shared.SharedRecap>({ session: whole, text, sharedAtIso: optional(text) })),
  material: maybeMany(
    shared<Shared.SharedMaterial>({
      kind: word(["note", "ledger"]),
      text,
      receivedAtIso: text,
      session: optional(whole),
    }),
  ),
  ledger: maybeMany(shared<Shared.LedgerRow>({ by: text, session: optional(whole), text })),
  character: optional(character),
  progress: optional(shared<Shared.SharedProgress>({ xp: number, milestones: number })),
  encounter: optional(encounter),
  encounterUpcoming: onlyTrue,
});

type ItemOf<Kind> = Extract<ProjectedItem, { kind: Kind }>;

/**
 * Spread into each kind of scene item. The percentages have no bounds here, because a piece may
 * lie outside the frame; stageBoxes marks that with offFrame.
 */
const placed = {
  projectionUid: filled,
  placement: shared<Placement>({
    xPct: number,
    yPct: number,
    widthPct: number,
    heightPct: number,
    rotationDeg: optional(number),
  }),
};

/**
 * Each reader names its own kind again as a list of one word, which gives the result the literal
 * type that tells the union's members apart. A video without loop plays once.
 */
const sceneItem = byKind<ProjectedItem>({
  text: shared<ItemOf<"text">>({ ...placed, kind: word(["text"]), text }),
  image: shared<ItemOf<"image">>({ ...placed, kind: word(["image"]), assetProjectionUid: filled }),
  video: shared<ItemOf<"video">>({
    ...placed,
    kind: word(["video"]),
    assetProjectionUid: filled,
    loop: ifAbsent(flag, () => false),
  }),
  map: shared<ItemOf<"map">>({ ...placed, kind: word(["map"]), mapProjectionUid: filled }),
  group: shared<ItemOf<"group">>({ ...placed, kind: word(["group"]), memberProjectionUids: many(text) }),
  entry: (value) => {
    const found = shared<ItemOf<"entry">>({
      ...placed,
      kind: word(["entry"]),
      lines: many(text),
      shownName: optional(text),
      entryProjectionUid: optional(text),
      artProjectionUid: optional(text),
    })(value);
    // The cast changes the type alone. The optional names and uids can still be undefined, and
    // toldOf allows for that.
    return found as Required<typeof found>;
  },
});

/**
 * Nothing checks that the spotlight names a piece of this scene; stageBoxes then finds none and
 * dims nothing.
 */
const scene = shared<ProjectedScene>({
  projectionUid: filled,
  items: many(sceneItem),
  transition: optional(word(TRANSITIONS)),
  spotlightProjectionUid: optional(filled),
  audio: optional(
    shared<NonNullable<ProjectedScene["audio"]>>({ assetProjectionUid: filled, loop: flag, volume: share }),
  ),
});

const cell = shared<Cell>({ cx: number, cy: number });

/**
 * A name and the entry it comes from arrive together or not at all. The owner's key needs at least
 * one character after its prefix: "player:dara" passes, "player:" alone does not.
 */
const token = where(
  shared<ProjectedToken>({
    id: filled,
    side: word(["party", "npc"]),
    presentation: word(["portrait", "name", "number", "none"]),
    cell,
    name: optional(text),
    projectionRef: optional(text),
    ownerAudienceKey: optional(where(text, (key) => /^player:./s.test(key), "names no chair")),
    artProjectionUid: optional(filled),
  }),
  ({ name, projectionRef }) => (name === undefined) === (projectionRef === undefined),
  "has a name without an entry, or an entry without a name",
);

/**
 * revealed and permissions have no default: a map without them is refused whole, not drawn from a
 * guess. Where a snapshot exists, liveMap later replaces the token cells and the permission with
 * newer ones.
 */
const map = shared<MapProjection>({
  map_uid: filled,
  grid: shared<ProjectedGrid>({
    cols: number,
    rows: number,
    cellSizePx: number,
    originXPx: number,
    originYPx: number,
    feetPerCell: number,
    rotationDeg: optional(number),
  }),
  tokens: many(token),
  markers: many(shared<ProjectedMarker>({ id: filled, cell, note: text })),
  revealed: many(shared<CellRect>({ x: number, y: number, w: number, h: number })),
  permissions: shared<MapProjection["permissions"]>({ playersMayMoveOwnTokens: flag }),
});

/**
 * Broken JSON and a refused shape both give null, so a caller learns that nothing could be read
 * but not why.
 */
const parsing =
  <Value>(read: Reader<Value>) =>
  (json: string): Value | null => {
    try {
      return read(JSON.parse(json));
    } catch {
      return null;
    }
  };

export const parseSharedScene = parsing(scene);
export const parseSharedMap = parsing(map);
export const parsePublicationPayload = parsing((value) => {
  const found = payload(value);
  // An encounter that has come is no longer upcoming. With both sent, only the encounter is left,
  // so companionView never reports the two together.
  if (found.encounter) delete found.encounterUpcoming;
  return found;
});
