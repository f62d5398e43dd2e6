/*
 * These tests build small campaigns in memory and check, mostly against the finished payload, what
 * a given audience is sent. Rows of entries become inputs and facts; with the campaign's grants,
 * thresholds, groups and ownership these go through a share source into one projection, and the
 * assertions look for text that must or must not be there. Later tests carry the answers back,
 * from a player's submission through the pulled contributions into the class table and the ledger.
 * Campaigns are values: an edit returns a new one, so its result has to be passed on. The schemas
 * and the removed secrets sit in shared stores instead, so the tests that set them also register a
 * reset.
 */
import { expect, onTestFinished, test } from "vitest";

import { audienceTagProblems, textForAudience } from "../../../common/campaign/audience-tags.ts";
import {
  type Audience,
  audienceKey,
  DM,
  EVERYONE,
  groupAudience,
  PARTY,
  playerAudience,
} from "../../../common/campaign/audiences.ts";
import type { Schema } from "../../../common/schemas.ts";
import { SPOILER_THRESHOLDS } from "../../../common/settings.ts";
import { SPOILER_LEVELS } from "../../../common/spoiler-levels.ts";
import type { LoadedEntry } from "../../store/loaded-entry.ts";
import { setRemovedSecrets } from "../../store/rules/visible-entries.ts";
import { useSchemasStore } from "../../store/schemas-store.ts";
import { buildCampaignWorld } from "../campaign-world.ts";
import { optionToken } from "../characters/access-levels.ts";
import { answerAccessRequest, shareWithPlayer } from "../characters/access-requests.ts";
import {
  answerReceivedChoice,
  applyPulledContributions,
  saveChoiceOntoCharacter,
} from "../characters/class-choices.ts";
import { choiceKey, choicesToDecide, classChoiceSubmission } from "../companion/pages/character-view.ts";
import { parsePublicationPayload } from "../companion/table/publication-readers.ts";
import { type PlannedPress, planPress, recordPublished } from "../hosted/publishing/stage-presses.ts";
import { recapSeed } from "../journal/journal-views.ts";
import { addScene } from "../scenes/deck-edits.ts";
import { emptyLiveStage, type LiveStage, revealOnStage } from "../scenes/live-stage.ts";
import { type Campaign, newCampaign, parseCampaign, serialiseCampaign } from "../store/campaign-record.ts";
import { changeClassTable, classTableOf } from "../store/class-table.ts";
import { setThreshold } from "../store/disclosures.ts";
import {
  addEncounter,
  changeEncounter,
  closeLoot,
  endFight,
  newCombatant,
  startFight,
} from "../store/encounters.ts";
import { reconcileEntryBindings } from "../store/entry-bindings.ts";
import { newScene, newSceneItem } from "../store/scene-pieces.ts";
import { setRecap, startSession } from "../store/sessions.ts";
import type { AudienceChoice } from "./audience-choices.ts";
import { fightIsUpcoming, payloadForAudience } from "./audience-payload.ts";
import { audiencePreview, concealedReferencesIn, concealedReferencesWarning } from "./audience-preview.ts";
import { grantAccess, revokeAccess } from "./grants.ts";
import { proseForAudience } from "./entry-projection.ts";
import { createProjectionRegistry } from "./projection-registry.ts";
import {
  addGroup,
  addPlayer,
  addToGroup,
  changePlayer,
  deleteGroup,
  markOwned,
  removePlayer,
} from "./roster.ts";
import { buildShareSource, shareSourceOf } from "./share-source.ts";

/**
 * Planted as a `uid` inside a nested field by the random test, whose last pattern looks for its
 * first eight digits. An identifier deep inside a value must not travel even when the value around
 * it does.
 */
const EDGE = "4f261557-04c4-412c-8103-314d3406bb94";
/**
 * Doubles as the time stamp of grants, shares and fights. Tests that run inside a session spread
 * it and set `sessionUid` to that session, so that a fight is noted in its activity.
 */
const NOW = { atIso: "2026-01-01T20:00:00.000Z", sessionUid: null };
const RUTH = playerAudience("ruth");

/**
 * The name is the id in capitals, so a test can tell a leaked id ("corvin") from a leaked name
 * ("CORVIN"). `fields` is spread last and can therefore replace the name, the type or the uid.
 * `entry` and `rawFrontmatter` are one and the same object.
 */
function row(id: string, fields: Record<string, unknown> = {}, body = "", type = "character"): LoadedEntry {
  const entry = { id, name: id.toUpperCase(), entry_type: type, object_uid: `uid-${id}`, ...fields };
  return {
    type,
    relativePath: `${type}/${id}.md`,
    entry,
    body,
    rawFrontmatter: entry,
    parseErrors: [],
    byteHash: "",
  };
}

/** One slip in the front matter, and only the file's name is left of it. */
const unreadable = (id: string, type: string): LoadedEntry => ({
  ...row(id, { name: id, object_uid: undefined }, "", type),
  parseErrors: ["bad indentation"],
});

/**
 * World, share source and registry are all made anew on each call, so nothing carries over from
 * one call to the next. A test about what is kept between publications has to call
 * `payloadForAudience` itself, with one registry for all its calls.
 */
function sent(campaign: Campaign, rows: readonly LoadedEntry[], audience: Audience) {
  const { inputs, facts } = buildCampaignWorld(rows);
  const from = { campaign, share: buildShareSource(inputs, campaign), facts, conditionNames: [] };
  return payloadForAudience(from, audience, createProjectionRegistry());
}

/**
 * Gives the plain "view" capability, which still leaves spoiler levels and audience tags in force.
 * Tests that want an entry handed over whole use `shareWithPlayer` with "full".
 */
const grant = (campaign: Campaign, audience: Audience, objectUid: string) =>
  grantAccess(campaign, { audience, objectUid, capability: "view", ...NOW }).campaign;

/**
 * A new player belongs to the party from the start, which is why a grant to PARTY reaches Ruth in
 * the tests below without any further step.
 */
const withRuth = () => addPlayer(newCampaign("c", ""), "ruth", "Ruth");

// The test works out by its own simple rules which markers a player may know, then compares them
// with those found in the payload. Wrapped in tildes is what may be sent to somebody; written in
// capitals is what must reach no player at all.
test("over random campaigns, each player is sent exactly the marked things that they may know", () => {
  for (let seed = 1; seed <= 150; seed += 1) {
    // A multiplicative generator makes each seed repeatable, so a failure that names its seed can
    // be run again. For seed 1 the first draw is 7919 × 48271 = 382258049, and modulo 3 that is 2,
    // so the first player is in the party. The products stay well under 2^53 and remain exact.
    // Adding or moving a draw changes all the cases after it.
    let state = seed * 7919;
    const below = (count: number) => (state = (state * 48_271) % 2_147_483_647) % count;
    const pick = <Item>(items: readonly Item[]) => items[below(items.length)]!;

    // `rank` is an index from 0 to 3 into both the thresholds and the spoiler levels, so the test
    // can compare the two as numbers. `character` is the number of one of the six entries, and two
    // players may draw the same one.
    const players = [0, 1, 2].map((number) => ({
      uid: `PLAYER${number}`,
      inParty: below(3) > 0,
      inGroup: below(2) === 0,
      rank: below(4),
      character: below(6),
    }));
    // DM is left out because entries are granted to these audiences. It is added for the paragraph
    // tags further down, where a passage for the game master alone is a case worth drawing.
    const audiences = [
      EVERYONE,
      PARTY,
      groupAudience("GROUP"),
      ...players.map(({ uid }) => playerAudience(uid)),
    ];
    // Slicing two picks at 0, 1 or 2 leaves two, one or no grants, and the two may name the same
    // audience. The nulls set the odds: three in seven entries have an owner, three in twelve are
    // shared whole. `linked` may point at the entry itself.
    const entries = [0, 1, 2, 3, 4, 5].map((number) => ({
      number,
      rank: pick([0, 0, 1, 2, 3]),
      grantedTo: [pick(audiences), pick(audiences)].slice(below(3)),
      owner: pick([...players, null, null, null, null]),
      wholeTo: pick([...players, ...Array<null>(9).fill(null)]),
      tag: pick([...audiences, DM]),
      innerRank: below(4),
      linked: below(6),
    }));

    const rows = entries.map(({ number: n, rank, tag, innerRank, linked }) => {
      const level = SPOILER_LEVELS[innerRank]!;
      // The pictures, links and comment come in awkward spellings: escaped brackets, angle
      // brackets, an unclosed parenthesis in a path, a comment over two lines. The tagged quote
      // has its marker on both lines, so losing the second line's protection would show as well.
      // `IDgone` belongs to no entry.
      const body = [
        `~text${n}~ of [[ID${linked}]] ![Odo \\[1\\].png](images/PATH.png) ![]( <images/PATH (1.png>) ![[IDpicture]] <!-- COMMENT\nCOMMENT -->`,
        `> [audience:${audienceKey(tag)}] ~tagged${n}~\n> ~tagged${n}~`,
        `> [spoiler:${level}] ~spoiler${n}~`,
        `> [audience:gm] BROKEN\n> BROKEN`,
        `A [page](../PATH.md), [another]( <../PATH (1.md>) and [[IDgone]]`,
      ];
      // The name of the linked entry appears as a link, as plain text in a list, as a nested value
      // and even as a nested key. Its marker may turn up only if the player knows that entry by
      // some other route, so a projection that forgets one of these places fails here.
      const fields = {
        name: `~name${n}~`,
        object_uid: `UID${n}`,
        spoiler_level: SPOILER_LEVELS[rank],
        ticked: `~ticked${n}~`,
        unticked: `~unticked${n}~`,
        masked: `~masked${n}~`,
        field_spoilers: { masked: level },
        friends: [`[[ID${linked}]]`, `~name${linked}~`, "[[IDgone]]"],
        mentor: `[[ID${linked}]]`,
        nested: {
          deep: [`~nested${n}~ by [[ID${linked}]]`],
          [`~name${linked}~`]: "rival",
          friend: `~name${linked}~`,
          uid: EDGE,
        },
        designer_notes: "NOTES",
        hero_image: "images/PATH.png",
      };
      // Some bodies are joined with Windows line endings, because paragraphs must be told apart in
      // both forms.
      return row(`ID${n}`, fields, body.join(pick(["\n\n", "\r\n\r\n"])));
    });

    let campaign = addGroup(newCampaign("CAMPAIGN", "CAMPAIGN"), "GROUP", "GROUP");
    // Each player gets a character whether or not that entry is granted to them. "nested" is
    // ticked on purpose: the expectation below counts it only for whole shares, so a tick alone
    // must not send structured values.
    for (const { uid, inParty, inGroup, rank, character } of players) {
      campaign = changePlayer(addPlayer(campaign, uid, uid), uid, (player) => ({
        ...player,
        inParty,
        groupUids: inGroup ? ["GROUP"] : [],
        primaryEntryUid: `UID${character}`,
        primaryEntryVisibleFields: ["ticked", "masked", "friends", "nested"],
      }));
      campaign = setThreshold(campaign, playerAudience(uid), SPOILER_THRESHOLDS[rank]!);
    }
    // The three ways to an entry are laid on top of each other and may fall to different players,
    // so one campaign mixes grants, ownership and whole shares.
    for (const { number, grantedTo, owner, wholeTo } of entries) {
      for (const audience of grantedTo) campaign = grant(campaign, audience, `UID${number}`);
      if (owner) campaign = markOwned(campaign, `UID${number}`, owner.uid, new Map()).campaign;
      if (wholeTo) campaign = shareWithPlayer(campaign, wholeTo.uid, `UID${number}`, "full", NOW);
    }
    campaign = setRecap(startSession(campaign, "SESSION", NOW.atIso), "SESSION", {
      text: "DRAFT",
      shared: false,
    });
    // The figures can be searched for: 7777 of 9999 is about 0.778, so the pattern below finds the
    // raw hit points as ":7777" and a ratio made from them as "0.77". The second combatant starts
    // hidden, and even its existence under that name must stay back.
    const combatants = [
      newCombatant({
        id: "ID",
        realName: "REAL",
        shownName: "a figure",
        hp: { current: 7777, max: 9999, temp: 0 },
      }),
      newCombatant({ id: "ID2", realName: "LURKER", hiddenAtStart: true }),
    ];
    campaign = changeEncounter(addEncounter(campaign, "UID", "REAL"), "UID", (one) => ({
      ...one,
      combatants,
      notes: "NOTES",
    }));
    // The campaign goes through its saved form and back before anything is projected, so a rule
    // that holds only for the objects in memory would fail. The fight is started first and is
    // therefore still running in what is sent.
    campaign = parseCampaign(JSON.parse(JSON.stringify(serialiseCampaign(startFight(campaign, "UID", NOW)))));

    for (const player of players) {
      // A player outside the party or the group leaves `false` in this list. That does no harm, as
      // it is compared with strings.
      const own = [
        "everyone",
        player.inParty && "party",
        player.inGroup && "group:GROUP",
        `player:${player.uid}`,
      ];
      const belongs = (audience: Audience) => own.includes(audienceKey(audience));
      // The name of a player's own character is expected even if nobody granted the entry.
      const expected = new Set([`name${player.character}`]);
      for (const { number, rank, grantedTo, owner, wholeTo, tag, innerRank } of entries) {
        const [isWhole, isOwn] = [wholeTo === player, owner === player];
        // A grant counts only up to the player's threshold, while a whole share and ownership pass
        // over it. An entry of rank 2 granted to the party is thus skipped for a party member of
        // rank 1, unless it is theirs or shared whole.
        if (!isWhole && !isOwn && !(grantedTo.some(belongs) && rank <= player.rank)) continue;
        const readsInner = isWhole || isOwn || innerRank <= player.rank;
        const seesTicked = isWhole || player.character === number;
        // Ownership opens spoilers in the text but not paragraphs tagged for somebody else; a
        // whole share opens both. Ticked fields count for the player's own character, and a masked
        // one needs the spoiler rank besides.
        const known = {
          name: true,
          text: true,
          tagged: isWhole || belongs(tag),
          spoiler: readsInner,
          ticked: seesTicked,
          masked: seesTicked && readsInner,
          unticked: isWhole,
          nested: isWhole,
        };
        for (const [marker, isKnown] of Object.entries(known)) if (isKnown) expected.add(marker + number);
      }
      // The whole payload is searched as text, so a marker is found in whatever field it ends up.
      // Comparing sets for equality catches both what leaked and what was wrongly held back.
      const bytes = JSON.stringify(sent(campaign, rows, playerAudience(player.uid)));
      const markers = new Set([...bytes.matchAll(/~(\w+)~/g)].map(([, marker]) => marker));
      expect(markers, `seed ${seed}, ${player.uid}`).toEqual(expected);
      expect(bytes, `seed ${seed}`).not.toMatch(
        /ID|PATH|COMMENT|BROKEN|4f261557|CAMPAIGN|GROUP|PLAYER|SESSION|DRAFT|REAL|LURKER|NOTES|:7777|0\.77|audience:|spoiler:/,
      );
    }
  }
});

test.each([
  ["> [audience:gm] x", "unknown-audience-kind"],
  ["> [audience:player] x", "missing-audience-uid"],
  ["> [audience:party:ruth] x", "unexpected-audience-uid"],
  ["> [audience:party secret] x", "unknown-spoiler-level"],
  ["> [audience:party x", "unparsable-tag"],
  ["Said in passing: [Audience:dm] x", "unparsable-tag"],
  ["> [audience:party] [audience:dm] x", "unparsable-tag"],
])("%s is withheld even from the game master's own view, with the quote below it", (line, reason) => {
  const text = `Before\n${line}\n> more\nand more\n\nAfter`;
  expect(textForAudience(text, DM, withRuth(), "all")).toEqual({ text: "Before\n\nAfter", hidBytes: true });
  expect(audienceTagProblems(text)).toEqual([{ line: 2, text: line, reason }]);
});

test("a copied file, or another entry under the same uid, inherits no grant", () => {
  const gate = row("gate", {}, "Shared.");
  const copy = row("lair", { object_uid: "uid-gate" }, "Secret.");
  const unbound = grant(withRuth(), PARTY, "uid-gate");
  const bound = reconcileEntryBindings(unbound, buildCampaignWorld([gate]).inputs, 0).campaign;
  const bodies = (campaign: Campaign, rows: LoadedEntry[]) =>
    sent(campaign, rows, RUTH).entries.map(({ body }) => body);
  // With the binding, the gate is found by its recorded path even though the copy comes first.
  // Without one, two files claim the uid and neither is sent. With the copy alone, the recorded
  // path does not match and the grant reaches nothing.
  expect([bodies(bound, [copy, gate]), bodies(unbound, [copy, gate]), bodies(bound, [copy])]).toEqual([
    ["Shared."],
    [],
    [],
  ]);
  // An empty world returns the very same campaign, so a moment without loaded entries does not
  // wipe the bindings.
  expect(reconcileEntryBindings(bound, [], 0).campaign).toBe(bound);
});

test("a link keeps the writer's own words for a stranger, but never its name; plain words are only warned of", () => {
  const rows = [
    row(
      "gate",
      {},
      "[[corvin|a hooded figure]], [[corvin|old Corvin]], [Corvin](#/entries/corvin), and corvin. [[corvin]] hid\n[[corvin]].\n\n- **[[corvin]]**\n\n[Guard]: Halt! ![a](images/corvin.png\n\n1) Go.\n\n[map]: images/corvin.png",
    ),
    row("corvin"),
  ];
  const campaign = grant(withRuth(), PARTY, "uid-gate");
  const payload = sent(campaign, rows, RUTH);
  // "a hooded figure" stays, but "old Corvin" contains the name and becomes "someone". The word
  // gets a capital where a sentence or a list item begins, and not after a mere line break. An
  // unfinished picture and the link definition for the map disappear with their paths, while
  // "[Guard]: Halt!" is speech and stays.
  expect(payload.entries[0]!.body).toBe(
    "a hooded figure, someone, someone, and corvin. Someone hid\nsomeone.\n\n- **Someone**\n\n[Guard]: Halt! \n\n1) Go.",
  );
  // The plain word "corvin" is still in the sent body, since taking out ordinary words would
  // damage the prose. It is the one reference this check is expected to report.
  const { concealed } = buildShareSource(buildCampaignWorld(rows).inputs, campaign);
  expect(concealedReferencesIn(payload, concealed, "player:ruth")).toEqual([{ label: "CORVIN" }]);
});

test("a language that players may know is no warning of the people who share its name", () => {
  // Both rows have the same id and name and differ in type and uid, so the grant below covers one
  // of them alone.
  const rows = [
    row("elvish", { object_uid: "uid-tongue" }, "Elvish has nine vowels.", "language"),
    row("elvish", { object_uid: "uid-people" }, "", "culture"),
  ];
  const campaign = grant(withRuth(), PARTY, "uid-tongue");
  const { concealed } = buildShareSource(buildCampaignWorld(rows).inputs, campaign);
  expect(concealedReferencesIn(sent(campaign, rows, RUTH), concealed, "player:ruth")).toEqual([]);
  // Two entries bear the name, yet one warning is expected. The search also takes a plain string
  // in place of a payload.
  expect(concealedReferencesIn("ELVISH", concealed, "player:tom")).toHaveLength(1);
});

test("a heading over nothing but secrets is a secret too", () => {
  // "The gate" keeps its heading because of the geese under a lower one, while "By day" loses its
  // only content and goes. The lines "# a" and "# b" are inside a code fence; read as headings
  // with nothing below them, they would be removed.
  const body =
    "## The gate\n\n### By day\n\n> [audience:dm] Bribed.\n\n### By night\n\nGeese.\n\n```\n# a\n# b\n```\n\n## Not said\n\n> [spoiler:hidden] All of it.";
  const campaign = grant(withRuth(), PARTY, "uid-gate");
  expect(sent(campaign, [row("gate", {}, body)], RUTH).entries[0]!.body).toMatch(
    /^## The gate\s+### By night\s+Geese\.\s+```\n# a\n# b\n```$/,
  );
});

test("family is told only between entries that are both known, and not when either hides it", () => {
  const child = row("ann", {
    relationships: ["bo", "cy", "di"].map((id) => ({ person: `[[${id}]]`, type: "father" })),
  });
  // Of the three fathers, cy is not granted and di hides its relationships, so bo alone may be
  // told.
  const rows = [child, row("bo"), row("cy"), row("di", { field_spoilers: { relationships: "hidden" } })];
  const campaign = ["ann", "bo", "di"].reduce((known, id) => grant(known, PARTY, `uid-${id}`), withRuth());
  // Entries arrive in the order of the rows, which this destructuring relies on. The relation is
  // given as "parent" although the front matter says "father", and it points to the projected uid.
  const [ann, bo] = sent(campaign, rows, RUTH).entries;
  expect(ann!.kin).toEqual([{ to: bo!.projectionUid, relation: "parent" }]);
});

test("whoever holds entries whole does not learn from them what those whom they name hide", () => {
  // ann hides factions and relationships on her own entry, but bo and both factions name her in
  // theirs. Holding those whole must not tell Ruth what ann's entry keeps back.
  const rows = [
    row("ann", { field_spoilers: { factions: "hidden", relationships: "hidden" } }),
    row("bo", { relationships: ["ann", "cy"].map((id) => ({ person: `[[${id}]]`, type: "father" })) }),
    row("cy"),
    row("bell", { tenures: ["[[ann]]", "[[cy]]"].map((character) => ({ character })) }, "", "faction"),
    // As another program may write it.
    row("tide", { tenures: ["ann", "cy"].map((character) => ({ character })) }, "", "faction"),
  ];
  const whole = rows.reduce(
    (known, { entry }) => shareWithPlayer(known, "ruth", `uid-${entry.id}`, "full", NOW),
    withRuth(),
  );
  // The gap skips cy, so this line depends on the order of the rows above. For tide only the
  // number is checked: ann is dropped there although she is written as a bare id and not as a
  // link.
  const [, bo, , bell, tide] = sent(whole, rows, RUTH).entries;
  expect(bo!.fields["relationships"]).toEqual([{ person: "CY", type: "father" }]);
  expect(bell!.fields["tenures"]).toEqual([{ character: "CY" }]);
  expect(tide!.fields["tenures"]).toHaveLength(1);
});

test("what is kept between two publications never outlives a change of who may know it", () => {
  const body = "> [spoiler:teased] A hint\n\n> [audience:dm] The truth";
  const { inputs, facts } = buildCampaignWorld([row("ann", { age: 31 }, body), row("bo")]);
  const registry = createProjectionRegistry();
  // One registry serves all the calls of this test, and `inputs` stays the same object throughout.
  // That is what gives older results a chance to be used again.
  const sentFrom = (campaign: Campaign, share: ReturnType<typeof buildShareSource>) =>
    payloadForAudience({ campaign, share, facts, conditionNames: [] }, RUTH, registry);
  const ruth = (change: object) => (now: Campaign) =>
    changePlayer(now, "ruth", (player) => ({ ...player, ...change }));
  const wholeShares = (to: string[]) => (now: Campaign) =>
    changeClassTable(now, (table) => ({
      ...table,
      wholeShares: to.map((playerUid) => ({ playerUid, objectUid: "uid-ann", grantedAtIso: NOW.atIso })),
    }));
  // The steps build on one another, and each touches a different thing that access depends on. The
  // binding step, for example, moves uid-bo to "elsewhere.md" while the file is still
  // "character/bo.md", so the owned entry must drop out. The threshold goes up and down again
  // because a hint once sent must also be withdrawn.
  const steps: ((now: Campaign) => Campaign)[] = [
    (now) => grant(now, PARTY, "uid-ann"),
    (now) => setThreshold(now, PARTY, "teased"),
    (now) => setThreshold(now, PARTY, "public"),
    wholeShares(["ruth"]),
    wholeShares([]),
    ruth({ primaryEntryUid: "uid-ann", primaryEntryVisibleFields: ["age"] }),
    ruth({ primaryEntryVisibleFields: [] }),
    (now) => ({
      ...now,
      ownedObjects: [{ objectUid: "uid-bo", ownerPlayerUid: "ruth", visibility: { grants: [] } }],
    }),
    (now) => ({ ...now, entryBindings: [{ objectUid: "uid-bo", entryType: "place", path: "elsewhere.md" }] }),
    ruth({ inParty: false }),
  ];
  let campaign = withRuth();
  for (const [index, step] of steps.entries()) {
    // The projection before the step has to be made first, or there would be nothing kept that
    // could go stale.
    const before = sentFrom(campaign, shareSourceOf(inputs, campaign));
    campaign = step(campaign);
    const after = sentFrom(campaign, shareSourceOf(inputs, campaign));
    // Without this check a step that changes nothing would pass the next one and prove nothing.
    // The next line then compares with a share source built from scratch.
    expect(after, `step ${index}`).not.toEqual(before);
    expect(after, `step ${index}`).toEqual(sentFrom(campaign, buildShareSource(inputs, campaign)));
  }
});

test("revoking, deleting a group and removing a player take away what was named and no more", () => {
  let campaign = addToGroup(addGroup(withRuth(), "g", "Scouts"), "ruth", "g").campaign;
  campaign = shareWithPlayer(
    grant(campaign, groupAudience("g"), "uid-gate"),
    "ruth",
    "uid-gate",
    "full",
    NOW,
  );
  campaign = markOwned(campaign, "uid-boat", "ruth", new Map()).campaign;
  // The result is read for its sentence and the campaign is not taken over, so Ruth is still there
  // for the rest of the test. The one grant is the share made to her by name; the group's grant is
  // not counted.
  expect(removePlayer(campaign, "ruth")!.sentence).toContain(
    "1 grant addressed to them by name is still recorded",
  );

  // The whole share is gone, but Ruth still reaches the gate through her group. She therefore
  // keeps "view", and the game master's line drops out of the body.
  const revoked = revokeAccess(campaign, RUTH, "uid-gate");
  const rows = [row("gate", {}, "Open.\n> [audience:dm] Mine.")];
  expect([revoked.remaining, sent(revoked.campaign, rows, RUTH).entries[0]!.body]).toEqual(["view", "Open."]);

  // Deleting the group leaves its grant in the disclosures, but a grant to a group that no longer
  // exists reaches nobody.
  const deleted = deleteGroup(revoked.campaign, "g")!.campaign;
  expect([deleted.disclosures, sent(deleted, rows, RUTH).entries]).toEqual([
    revoked.campaign.disclosures,
    [],
  ]);
});

test.each([
  ["character", "hero_image"],
  ["ship", "figurehead"],
])("the picture of a %s goes to whoever holds its entry whole, and to nobody else", (type, field) => {
  // For the ship, the schema's field type is what marks "figurehead" as a picture. The cast lets
  // the test give just the parts of a schema it needs.
  const ship = { id: "ship", fields: [{ id: "figurehead", type: "image_asset" }] } as unknown as Schema;
  useSchemasStore.setState({ schemas: [ship] });
  // The store is shared by all tests in this file, and the reset also runs when an assertion
  // fails.
  onTestFinished(() => useSchemasStore.setState({ schemas: [] }));
  const rows = [
    row("gate", { [field]: "[[dusk]]" }, "", type),
    row("dusk", { file_path: "images/dusk.png" }, "", "asset"),
  ];
  const known = grant(addPlayer(withRuth(), "tom", "Tom"), PARTY, "uid-gate");
  const shared = shareWithPlayer(known, "ruth", "uid-gate", "full", NOW);
  const pictures = ["ruth", "tom"].map(
    (uid) => sent(shared, rows, playerAudience(uid)).entries[0]!.artProjectionUid,
  );
  expect(pictures).toEqual([expect.any(String), undefined]);
});

test("a picture in a text is drawn for whoever may see it, and others are not told of it", () => {
  const rows = [
    row("gate", {}, "It stands.\n\n## At dusk\n\n[[dusk|The gate]]"),
    row("dusk", { file_path: "images/dusk.png" }, "", "asset"),
  ];
  const known = grant(addPlayer(withRuth(), "tom", "Tom"), PARTY, "uid-gate");
  const shared = grant(known, RUTH, "uid-dusk");
  // Ruth is also sent the picture's own entry, so the gate is looked up by name and not by
  // position.
  const [ruth, tom] = ["ruth", "tom"].map((uid) =>
    sent(shared, rows, playerAudience(uid)).entries.find(({ fields }) => fields["name"] === "GATE"),
  );
  expect(ruth?.pictures).toEqual([expect.any(String)]);
  expect(ruth?.body).toBe(`It stands.\n\n## At dusk\n\n![The gate](${ruth?.pictures?.[0]})`);
  // Tom loses the heading "At dusk" as well: with the picture gone nothing stands below it, and
  // the heading alone would give the picture away.
  expect([tom?.body, tom?.pictures]).toEqual(["It stands.", undefined]);
});

test("a shared recap reaches the players line by line, without what is for others", () => {
  const text = "We met Ada.\nShe lied.\n\n> [audience:dm] To us all.\n\n> [audience:player:ruth] Not to you.";
  const played = startSession(addPlayer(withRuth(), "tom", "Tom"), "s", NOW.atIso);
  // A payload may come without any recaps, hence the empty list as a fallback.
  const recapsFor = (audience: Audience, shared: boolean) =>
    sent(setRecap(played, "s", { text, shared }), [], audience).recaps?.map((recap) => recap.text) ?? [];
  expect(recapsFor(RUTH, false)).toEqual([]);
  // The single line break between the two sentences becomes a paragraph break. For Ruth the tag is
  // removed from her own passage, but it remains a quote.
  expect(recapsFor(playerAudience("tom"), true)).toEqual(["We met Ada.\n\nShe lied."]);
  expect(recapsFor(RUTH, true)).toEqual(["We met Ada.\n\nShe lied.\n\n> Not to you."]);
});

test("the preview says whether a ticked field or a recap names somebody", () => {
  const { inputs, facts } = buildCampaignWorld([
    row("gate", {}, "Held by Corvin."),
    row("corvin"),
    row("odo"),
  ]);
  const played = startSession(withRuth(), "s", NOW.atIso);
  const campaign = setRecap(grant(played, PARTY, "uid-gate"), "s", { text: "We met Odo.", shared: true });
  const from = { campaign, share: buildShareSource(inputs, campaign), facts, conditionNames: [] };
  const { concealedReferences } = audiencePreview(
    from,
    { audience: RUTH, key: "player:ruth" } as AudienceChoice,
    createProjectionRegistry(),
  );
  // Corvin is named in an entry's body and Odo in the recap, and the warning lists them in
  // separate groups so that each can be found where it was written.
  expect(concealedReferencesWarning(concealedReferences)?.detail).toMatch(
    /ticked fields: “CORVIN”\..*with a recap, a text or a caption: “ODO”\./,
  );
});

test("a recap that is begun from the journal tells no names of the game master’s, and of no whisper", () => {
  // The name holds quotation marks and the word "began." so that cutting it out of a finished
  // sentence by its punctuation would go wrong. Scene and encounter both bear it.
  const name = "SECRET “Osk betrays them” began.";
  const whisper = newSceneItem({
    kind: "text",
    text: "SECRET",
    visibility: { grants: [{ audience: RUTH, capability: "view" }] },
  });
  const scene = newScene({ title: name, status: "ready", items: [whisper] });
  let campaign = startSession(addEncounter(newCampaign("c", ""), "ambush", name), "s", NOW.atIso);
  campaign = { ...campaign, sceneDeck: addScene(campaign.sceneDeck, scene) };
  const shown = { live: emptyLiveStage("s"), scene: null };
  // A press is planned first and recorded afterwards; the second press starts from `put.after`,
  // the state the first one led to.
  const put = planPress(
    { kind: "put", sceneUid: scene.scene_uid },
    shown,
    campaign,
    NOW.atIso,
  ) as PlannedPress;
  campaign = recordPublished(campaign, shown, put);
  const make = (live: LiveStage) => revealOnStage(live, scene, scene.items[0]!.uid, true);
  const told = planPress({ kind: "change", sceneUid: scene.scene_uid, make }, put.after, campaign, "later");
  campaign = recordPublished(campaign, put.after, told as PlannedPress);
  // This makes sure that the whisper was recorded at all. Otherwise its absence from the recap
  // below would prove nothing.
  expect(campaign.sessions[0]!.activity).toHaveLength(2);
  const when = { ...NOW, sessionUid: "s" };
  campaign = startFight(campaign, "ambush", when);
  const log = ["Round 1: SECRET down."];
  // The log line is put into the running encounter just before the fight ends, so that ending it
  // has a name to give away.
  campaign = endFight({ ...campaign, runningEncounter: { ...campaign.runningEncounter!, log } }, when);
  expect(recapSeed(campaign.sessions[0]!)).toBe(
    "Put a Scene on the table.\nThe fight began.\nThe fight ended after 1 round.",
  );
});

test("players await a fight until it is fought, and not again once its loot is put away", () => {
  const when = { ...NOW, sessionUid: "s" };
  const scene = { ...newScene({ title: "Toll" }), encounterUid: "ambush" };
  const before = startSession(addEncounter(newCampaign("c", ""), "ambush", ""), "s", NOW.atIso);
  // Read from the inside out: the fight is started, ended, and then its loot is closed. The scene
  // is tied to it by the encounter's uid.
  const after = closeLoot(endFight(startFight(before, "ambush", when), when));
  expect([before, after].map((campaign) => fightIsUpcoming(campaign, scene))).toEqual([true, false]);
});

test("a class choice is offered without spoilers, taken in once, only from its own player, and asks for access", () => {
  // One feature for each class level. Tamsin has level 1, so "pick" is open to her and "late" is
  // not.
  const levels = ["pick", "late"].map((id) => ({
    features: [{ id, type: "choose_type", count: 1, entry_type: "spell" }],
  }));
  const rows = [
    row("tamsin", {
      // As people write them: without ids.
      classes: ["curse", "mage", "torn-curse"].map((id) => ({ class: `[[${id}]]`, level: 1 })),
    }),
    row("mage", { class_levels: levels }, "", "class"),
    row("curse", { class_levels: [{ features: [] }], spoiler_level: "hidden" }, "", "class"),
    row("spark", {}, "", "spell"),
    // A place that everybody may know says nothing about the spell of the same id.
    row("doom", { object_uid: "uid-doom-place" }, "", "place"),
    row("doom", { spoiler_level: "hidden" }, "", "spell"),
    unreadable("torn-curse", "class"),
    unreadable("torn-doom", "spell"),
  ];
  const { facts } = buildCampaignWorld(rows);
  const campaign = changePlayer(addPlayer(withRuth(), "tom", "Tom"), "ruth", (ruth) => ({
    ...ruth,
    primaryEntryUid: "uid-tamsin",
  }));
  const sheet = sent(campaign, rows, RUTH).character!;
  // The pattern is in small letters and so looks for ids; the name "SPARK" may be there. The sheet
  // carries a token for the option, and nothing of the hidden class and spell or of the two
  // unreadable files, whose spoiler level cannot be known.
  expect(JSON.stringify(sheet)).not.toMatch(/curse|doom|spark/);
  const candidates = sheet.choices![0]!.candidates!;
  expect(candidates).toMatchObject([{ name: "SPARK", access: "unshared" }]);

  // Builds a letter as a player's device would send it, correct by default. Sender, option and
  // feature can be replaced one at a time to make it wrong in a single respect.
  const choice = (
    contributionUid: string,
    participantUid: string,
    option = candidates[0]!.option,
    feature = "pick",
  ) => ({
    contributionUid,
    participantUid,
    kind: "class-choice",
    body: JSON.stringify({
      v: 1,
      character: sheet.character,
      assignment: sheet.choices![0]!.assignment,
      feature,
      options: [option],
      values: [],
    }),
  });
  // Only the first letter is a valid choice. The second comes from Tom for Ruth's character, the
  // third names a bare id instead of a token, and the seventh has a proper token for a level she
  // has not reached.
  const postbox = [
    choice("1", "ruth"),
    choice("2", "tom"),
    choice("3", "ruth", "doom"),
    choice("7", "ruth", optionToken(campaign, "uid-tamsin", "late", "spark"), "late"),
    { contributionUid: "4", participantUid: "ruth", kind: "ledger", body: "We owe the toll." },
    // Or one player could keep everybody's share from being sent.
    { contributionUid: "5", participantUid: "ruth", kind: "ledger", body: "x".repeat(400_000) },
    // Or the campaign would grow until it cannot be saved.
    { contributionUid: "6", participantUid: "ruth", kind: "note", body: "x".repeat(400_000) },
  ];
  const pulled = applyPulledContributions(campaign, null, postbox, NOW.atIso, facts);
  // Pulling the same postbox twice returns the same object, so letters already taken in count as
  // no change.
  expect(applyPulledContributions(pulled, null, postbox, NOW.atIso, facts)).toBe(pulled);
  expect(pulled.relayedMaterial.map(({ materialUid }) => materialUid)).toEqual(["4", "5"]);
  // The table is read from the saved form, which shows that received choices and requests survive
  // saving. A request's uid joins the letter and the entry, here "1:spark".
  const { received, requests } = classTableOf(serialiseCampaign(pulled));
  expect([received, requests]).toMatchObject([
    [{ entryIds: ["spark"] }],
    [{ requestUid: "1:spark", status: "open" }],
  ]);
  expect(JSON.stringify(saveChoiceOntoCharacter(facts, received[0]!))).toContain("[[spark]]");
  // Her level was lowered after she had chosen.
  expect(saveChoiceOntoCharacter(facts, { ...received[0]!, featureId: "late" }).ok).toBe(false);
  const shared = answerAccessRequest(pulled, requests[0]!, { level: "general", objectUid: "uid-spark" }, NOW);
  // Once the access is taken back, the answered request is no longer listed at all; it does not go
  // on saying "shared".
  const takenBack = revokeAccess(shared, RUTH, "uid-spark").campaign;
  expect([shared, takenBack].map((now) => sent(now, rows, RUTH).character!.requests)).toMatchObject([
    [{ name: "SPARK", status: "shared" }],
    undefined,
  ]);
  // Whoever answers one choice again and again leaves one answer to decide on.
  const flood = Array.from({ length: 300 }, (_, sending) => choice(`again ${sending}`, "ruth"));
  // All 300 letters answer the same question, so the last one, "again 299", replaces the others
  // and also the first choice.
  const flooded = applyPulledContributions(pulled, null, [...postbox, ...flood], NOW.atIso, facts);
  const waiting = classTableOf(flooded).received.filter(({ status }) => status === "waiting");
  expect(waiting).toMatchObject([{ receivedUid: "again 299" }]);
  expect(applyPulledContributions(flooded, null, [...postbox, ...flood], NOW.atIso, facts)).toBe(flooded);
  // Ruth's phone slept while her choice was set aside, and never saw that it had arrived.
  const toDecide = (now: Campaign) =>
    choicesToDecide(sent(now, rows, RUTH).character!, [choiceKey(sheet.choices![0]!)]);
  expect(toDecide(pulled)).toEqual([]);
  expect(toDecide(answerReceivedChoice(pulled, "1", "set-aside", NOW.atIso))).toHaveLength(1);
  // The oversized ledger line was kept in the campaign but is left out of what is sent, so Tom
  // still gets the short one.
  expect(sent(pulled, rows, playerAudience("tom")).ledger).toEqual([
    { by: "Ruth", text: "We owe the toll." },
  ]);
});

test("classes that are hidden on their character tell the player nothing, also of what was added by hand", () => {
  const rows = [
    row("tamsin", {
      classes: [{ class: "[[knight]]", level: 1 }],
      class_values: { skills: { added: ["SECRET"] } },
      field_spoilers: { classes: "hidden" },
    }),
    row("knight", { class_levels: [{ features: [] }] }, "", "class"),
  ];
  const campaign = changePlayer(withRuth(), "ruth", (ruth) => ({ ...ruth, primaryEntryUid: "uid-tamsin" }));
  // The character is Ruth's own, yet its field spoiler still applies. The skill added by hand
  // would point to a hidden class, so it has to go along with the list of classes.
  expect(sent(campaign, rows, RUTH).character).toMatchObject({ classes: [], heldValues: [] });
});

test("one player who fills the ledger does not push out what the others wrote in it", () => {
  // The uid defaults to the body, so the flood of identical lines must pass its own numbers or it
  // would count as a single letter.
  const wrote = (participantUid: string, body: string, uid = body) => ({
    contributionUid: uid,
    participantUid,
    kind: "ledger",
    body,
  });
  // Together these are 120000 characters, written after Tom's line, so a limit that simply kept
  // the newest lines would drop his.
  const flood = Array.from({ length: 1200 }, (_, line) => wrote("ruth", "x".repeat(100), `${line}`));
  const campaign = addPlayer(withRuth(), "tom", "Tom");
  const postbox = [wrote("tom", "We owe the toll."), ...flood];
  const { ledger } = sent(
    applyPulledContributions(campaign, null, postbox, NOW.atIso, null),
    [],
    playerAudience("tom"),
  );
  expect(ledger![0]).toEqual({ by: "Tom", text: "We owe the toll." });
  // Ruth's lines are cut back but not thrown out altogether.
  expect(ledger!.length).toBeGreaterThan(3);
});

test("a choice of sentences, as many as one likes, reaches the player, and the answer comes back", () => {
  // The sentence is 320 characters long, and the count below is `Infinity`, which JSON turns into
  // null. Both have to survive the trip to the player's device and back.
  const offered = [{ id: "oath", value: "I swear ".repeat(40) }];
  const feature = { id: "vow", type: "choose_enum_values", list: "vows", count: Infinity, offered };
  const rows = [
    row("tamsin", { classes: [{ class: "[[knight]]", level: 1 }] }),
    row("knight", { class_levels: [{ features: [feature] }] }, "", "class"),
  ];
  const campaign = changePlayer(withRuth(), "ruth", (ruth) => ({ ...ruth, primaryEntryUid: "uid-tamsin" }));
  // Reading the payload back from text takes the same way as on the companion, so a sheet that its
  // reader refuses would fail here already.
  const sheet = parsePublicationPayload(JSON.stringify(sent(campaign, rows, RUTH)))!.character!;
  const [choice] = sheet.choices!;
  const body = JSON.stringify(classChoiceSubmission(sheet, choice!, choice!.values!));
  const letter = { contributionUid: "1", participantUid: "ruth", kind: "class-choice", body };
  const pulled = applyPulledContributions(
    campaign,
    null,
    [letter],
    NOW.atIso,
    buildCampaignWorld(rows).facts,
  );
  expect(classTableOf(pulled).received).toHaveLength(1);
});

test("a link to a secret that was removed does not name it by its words", () => {
  onTestFinished(() => void setRemovedSecrets([]));
  // The secret has no entry any more, so the list of removed ones is all that marks the link.
  // "the-unwritten" is not on that list and keeps its words, although it has no entry either.
  setRemovedSecrets([["the-spy", "hidden"]]);
  const viewer = { audience: EVERYONE, roster: { players: [], groups: [] }, threshold: "public" } as const;
  const text = "[[the-spy|Odo Fain]] met [[the-unwritten|Ann]].";
  expect(proseForAudience(text, { references: new Map() }, viewer)).toBe("Something met Ann.");
});

test("a text of nothing but the beginnings of pictures holds nobody up", { timeout: 60_000 }, () => {
  const viewer = { audience: DM, roster: { players: [], groups: [] }, threshold: "public" } as const;
  const start = performance.now();
  // Each "![" could open a picture that is never closed. Searching to the end of these 400000
  // characters for each of them would take some 40 billion steps, so the reading must not start
  // over every time.
  proseForAudience("![".repeat(200_000), { references: new Map() }, viewer);
  // The limit is far below the test's own timeout, so a slow run fails with the measured time
  // instead of being cut off.
  expect(performance.now() - start).toBeLessThan(5_000);
});
