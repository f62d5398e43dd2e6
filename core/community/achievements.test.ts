/*
 * Checks how actions are earned, queued on disk and delivered, with a real temporary folder and
 * scripted answers from the account and community services. Tests that need a queue write its file
 * directly, run delivery passes, and then compare what was posted with what the outbox still
 * holds. Each test starts with a fresh folder and outbox. Time is faked, so retry waits pass at
 * once, and warnings are silenced but can still be inspected.
 */
import { randomUUID } from "node:crypto";
import { mkdtemp, readdir, readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";

import { afterEach, beforeEach, expect, test, vi } from "vitest";

import { createAchievementDelivery, type DeliveryServices } from "./achievement-delivery.ts";
import {
  ACHIEVEMENT_OUTBOX_FILENAME,
  type AchievementOutbox,
  communityThingToken,
  createAchievementOutbox,
} from "./achievement-outbox.ts";
import { createAchievementTriggers } from "./achievement-triggers.ts";

/**
 * The outbox refuses rows whose account is not shaped like a UUID, so short names would not do
 * here.
 */
const [ADA, BRAM] = ["00000000-0000-4000-8000-00000000000a", "00000000-0000-4000-8000-00000000000b"];
/**
 * Each call draws a new `eventUid`, because reading the outbox drops a row whose id was already
 * seen.
 */
const row = (accountUid = ADA) => ({
  accountUid,
  eventUid: randomUUID(),
  eventType: "entry_created" as const,
});

let folder: string;
let outbox: AchievementOutbox;
const store = (text: string) => writeFile(join(folder, ACHIEVEMENT_OUTBOX_FILENAME), text);
/**
 * Writes past `add`, so a test can store broken rows or more than an account may hold.
 */
const queue = (...events: object[]) => store(JSON.stringify({ version: 1, events }));

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), "tavro-outbox-"));
  outbox = createAchievementOutbox(folder);
  // Only these are faked. The outbox does real file work, which has to go on finishing while the
  // clock stands still.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout", "Date"] });
  vi.spyOn(console, "warn").mockImplementation(() => undefined);
});
afterEach(async () => {
  vi.useRealTimers();
  vi.restoreAllMocks();
  await rm(folder, { recursive: true });
});

function deliveryBy(answer: DeliveryServices["post"]) {
  const post = vi.fn<typeof answer>(answer);
  // Read again at each snapshot, so a test can change who is signed in, even in the middle of a
  // pass.
  const signedIn = { accountUid: ADA, isKnown: true };
  const changed = vi.fn<() => void>();
  const readSnapshot = async () => {
    // Throwing means that the sign-in cannot be told, which leads to a timed retry; null would
    // mean that nobody is signed in, which parks the queue.
    if (!signedIn.isKnown) throw new Error("no answer");
    return { ...signedIn, accessToken: `token of ${signedIn.accountUid}` };
  };
  return {
    ...createAchievementDelivery({ outbox, readSnapshot, post, onAchievementStateChanged: changed }),
    post,
    signedIn,
    changed,
  };
}

test("a thing's token never changes, or everything would count again", () => {
  // The fixed digest pins the label, the order of the parts and the separator between them.
  expect(communityThingToken(ADA, "theme_applied", "vellum")).toBe(
    "f75787047a319856092dc24037186828816ee0896492520d8e23adab282bf7d5",
  );
});

test("rows with anything else in them are refused, and a full account takes no room from another", async () => {
  const sound = Array.from({ length: 500 }, () => row());
  // 504 rows are stored and 500 survive. The four refused are the one with an extra key, the one
  // with a null token, the second copy of the first sound row, and the last, which finds the
  // account full.
  await queue(
    { ...row(), world: "Saltmarsh" },
    { ...row(), thingToken: null },
    ...sound.slice(0, 1),
    ...sound,
    row(),
  );
  expect(await outbox.load()).toEqual(sound);
  expect(console.warn).toHaveBeenCalledWith("[devadidov] achievement outbox: 4 unusable row(s) ignored");
  expect([await outbox.add(row()), await outbox.add(row(BRAM))]).toEqual([false, true]);
});

test.each(['{"version":2,"events":[]}', "{ cut off"])(
  "an outbox that is not understood is kept aside, not wiped: %s",
  async (text) => {
    await store(text);
    await outbox.add(row());
    // If no copy was kept, the empty default makes the path the folder itself, and reading that as
    // a file fails the test.
    const [aside = ""] = (await readdir(folder)).filter((name) => name.includes(".unreadable-"));
    expect(await readFile(join(folder, aside), "utf8")).toBe(text);
    expect(await outbox.load()).toHaveLength(1);
  },
);

test("a service that is away is asked ever more rarely", async () => {
  await queue(row(), row());
  const { flushAchievements, post } = deliveryBy(async () => "unreachable");
  await flushAchievements();
  const waits = [];
  for (let retry = 0; retry < 7; retry++) {
    const before = Date.now();
    vi.advanceTimersToNextTimer();
    waits.push((Date.now() - before) / 1000);
    // The timer has already started a pass, so this joins it and waits until it has set the next
    // timer.
    await flushAchievements();
  }
  // The wait doubles from 30 seconds; after 480 it would be 960, but the limit of 15 minutes holds
  // it at 900.
  expect(waits).toEqual([30, 60, 120, 240, 480, 900, 900]);
  // A pass stops at the first row that is not settled, so the second row is never posted.
  expect(new Set(post.mock.calls.map(([{ eventUid }]) => eventUid)).size).toBe(1);
});

test("an outage of the account service delays the queue, and does not park it until the next sign-in", async () => {
  await queue(row());
  const { flushAchievements, signedIn } = deliveryBy(async () => "recorded");
  signedIn.isKnown = false;
  await flushAchievements();
  signedIn.isKnown = true;
  vi.advanceTimersToNextTimer();
  await flushAchievements();
  expect(await outbox.load()).toEqual([]);
});

test("an action recorded during a pass is neither erased nor left waiting", async () => {
  await queue(row());
  const delivery = deliveryBy(async ({ eventType }) => {
    // Recording during a pass only asks for another one. The row survives the first pass because
    // `remove` reads the file again and takes out just the settled ids.
    if (eventType === "entry_created") await delivery.recordAchievementCandidate("theme_applied", "vellum");
    return eventType === "entry_created" ? "recorded" : "refused";
  });
  await delivery.flushAchievements();
  expect(delivery.post.mock.calls.map(([{ eventType }]) => eventType)).toEqual([
    "entry_created",
    "theme_applied",
  ]);
  expect(await outbox.load()).toEqual([]);
  // "refused" settles a row, so it leaves the outbox, but it does not count, and only the first
  // action is announced.
  expect(delivery.changed).toHaveBeenCalledOnce();
});

test("a refused token parks the queue, but a sign-in during that very pass is not forgotten", async () => {
  await queue(row());
  const delivery = deliveryBy(async () => "session-invalid");
  await delivery.flushAchievements();
  expect(vi.getTimerCount()).toBe(0);

  // The first post signs in anew and still answers with a refusal; later posts succeed. The
  // transition mark makes `runPasses` go round again although the pass did not end clean.
  delivery.post.mockResolvedValue("recorded").mockImplementationOnce(async () => {
    delivery.onAuthTransition();
    return "session-invalid";
  });
  await delivery.flushAchievements();
  expect(await outbox.load()).toEqual([]);
});

test("when somebody else signs in half way, their token carries none of the rows", async () => {
  const [first, second] = [row(), row()];
  await queue(first, second);
  // The account changes after the first post, so the check before the second row ends the pass
  // with that row still queued.
  const delivery = deliveryBy(async () => {
    delivery.signedIn.accountUid = BRAM;
    return "recorded";
  });
  await delivery.flushAchievements();
  expect(delivery.post.mock.calls).toEqual([[first, `token of ${ADA}`]]);
  expect(await outbox.load()).toEqual([second]);
});

test("the actions of one save are queued together, as far as there is room", async () => {
  await queue(...Array.from({ length: 497 }, () => row()));
  // The sign-in service answers once and is then away, so nothing is delivered either.
  const readSnapshot = vi.fn<DeliveryServices["readSnapshot"]>(async () => null);
  readSnapshot.mockResolvedValueOnce({ accountUid: ADA, accessToken: "token" });
  const delivery = createAchievementDelivery({
    outbox,
    readSnapshot,
    post: async () => "recorded",
    onAchievementStateChanged: () => undefined,
  });
  // Two new entries earn four actions, but 497 rows leave room for three, so the last,
  // `spell_created`, is dropped.
  await createAchievementTriggers(delivery.recordAchievementCandidate).recordNewEntryAchievements(
    ["place", "spell"].map((type) => ({ type, frontmatter: {}, created: true })),
  );
  await delivery.flushAchievements();
  expect((await outbox.load()).slice(497).map(({ eventType }) => eventType)).toEqual([
    "entry_created",
    "place_recorded",
    "entry_created",
  ]);
  expect(console.warn).toHaveBeenCalledWith("[devadidov] achievement outbox full; newest action not queued");
});

test("a save waits two seconds at most for its action", async () => {
  const answered = vi.fn<() => void>();
  // This recording never settles, so only the timer can answer the save.
  void createAchievementTriggers(() => new Promise(() => {}))
    .recordAchievementCandidate("language_word_coined")
    .then(answered);
  // The asynchronous form also lets promise callbacks run, without which `answered` would not have
  // been called yet.
  await vi.advanceTimersByTimeAsync(2000);
  expect(answered).toHaveBeenCalled();
});

test("saves earn the actions of their kind", async () => {
  const earned: string[] = [];
  // A list of actions turns into text joined by commas, and a local id follows after a space. An
  // empty list becomes empty text.
  const triggers = createAchievementTriggers(async (...action) => void earned.push(action.join(" ")));
  const entry = (type: string, frontmatter = {}, id = "x") => ({ type, id, frontmatter, created: true });
  // `splice(0)` empties the record, so each expectation sees only the actions of its own report.
  const earnedBy = (report: Promise<void>) => report.then(() => earned.splice(0).join());

  // In order: an entry that is not new earns nothing, an unknown type and a blank date earn only
  // `entry_created`, and the year 1042 adds `event_dated`.
  const entries = [
    { ...entry("place"), created: false },
    entry("constructor"),
    entry("event", { date_start: " " }),
    entry("event", { date_start: 1042 }),
  ];
  expect(await earnedBy(triggers.recordNewEntryAchievements(entries))).toBe(
    "entry_created,entry_created,entry_created,event_dated",
  );

  const maps = [
    entry("map", { pins: [null, { linked_entry: "[[ ]]" }] }),
    entry("map", { pins: [{ linked_entries: ["[[inn]]"] }] }, "coast"),
  ];
  expect(await earnedBy(triggers.recordMapPinAchievements(maps))).toBe("map_pin_linked map:coast");

  // "twin" lies in both folders, so its type stays unknown and its relationship earns only the
  // basic action.
  const exists = async (path: string) => ["c/ada.md", "p/inn.md", "c/twin.md", "p/twin.md"].includes(path);
  const related = (fromEntryId: string, toEntryId: string) =>
    earnedBy(
      triggers.recordNewRelationshipAchievements(
        [{ fromEntryId, toEntryId }],
        { character: "c", place: "p" },
        exists,
      ),
    );
  expect(await related("ada", "inn")).toBe(
    "relationship_created,relationship_cross_type,relationship_living",
  );
  expect([await related("inn", "inn"), await related("twin", "ada")]).toEqual([
    "relationship_created",
    "relationship_created",
  ]);

  expect(await earnedBy(triggers.recordAssetAddedAchievement({ ok: true, deduplicated: true }))).toBe("");
});
