/** The game master's reading of what happened: tonight's journal, the sessions, and how a player came to know things. */
import { type Audience, audiencesReaching, sameAudience } from "../../../common/campaign/audiences.ts";
import { audienceLabel, objectLabel, type ObjectNames } from "../audience/audience-choices.ts";
import { CAPABILITY_LABELS, linesReaching, sessionLabel, whatAudienceKnows } from "../audience/grants.ts";
import { NOT_FOR_ALL } from "../scenes/live-stage.ts";
import type { Campaign } from "../store/campaign-record.ts";
import type { Disclosure } from "../store/disclosures.ts";
import { type CampaignSession, type JournalLine, sessionOf } from "../store/sessions.ts";
import { dateLabel } from "../words.ts";
import { byCodeUnits } from "../../../common/text-order.ts";

/**
 * Ends two sentences below, the one for a live session without lines and the one for a campaign
 * without sessions.
 */
const BECOMES_THE_RECAP = "lands here, in order, and becomes the recap.";

/**
 * Compares the ISO times as text, which follows the clock as long as they are all written in the
 * same form and zone. toSorted returns a new array, so the campaign's own list keeps its order.
 */
export const newestFirst = (lines: readonly JournalLine[]): JournalLine[] =>
  lines.toSorted((one, other) => byCodeUnits(other.atIso, one.atIso));

/**
 * Chooses between three views: the live session, else the session that started last, else a
 * campaign that has not played yet. `empty` holds a sentence exactly when there are no lines, and
 * TonightSoFar draws either that or the journal.
 */
export function tonightSoFar(sessions: readonly CampaignSession[], liveSessionUid: string | null) {
  const view = (heading: string, lines: readonly JournalLine[], empty: string) => ({
    heading,
    lines: newestFirst(lines),
    empty: lines.length === 0 ? empty : null,
  });
  const live = sessionOf({ sessions }, liveSessionUid);
  if (live)
    return view(
      "Tonight so far",
      live.activity,
      `Nothing has happened at the table yet. Every reveal ${BECOMES_THE_RECAP}`,
    );
  // Sorted by start and not by number, latest first, so the first element is the last one played.
  // Without sessions it is undefined, and the final view takes over.
  const [last] = sessions.toSorted((one, other) => byCodeUnits(other.startedAtIso, one.startedAtIso));
  return last
    ? view(`Last time: session ${last.number}`, last.activity, "Nothing was recorded at that session.")
    : view(
        "Tonight so far",
        [],
        `No session has been run yet. Once your table is live, every reveal ${BECOMES_THE_RECAP}`,
      );
}

/**
 * One row for each session, the highest number first. `endedLabel` is null while a session has no
 * end, which SessionRow reads as still running. `disclosures` counts the entries that carry this
 * session's uid.
 */
export function recapRows({ sessions, disclosures }: Campaign) {
  return sessions
    .toSorted((one, other) => other.number - one.number)
    .map((session) => ({
      session,
      numberLabel: `Session ${session.number}`,
      startedLabel: dateLabel(session.startedAtIso),
      endedLabel: session.endedAtIso === undefined ? null : dateLabel(session.endedAtIso),
      scenesPlayed: session.sceneUidsPlayed.length,
      disclosures: disclosures.entries.filter(({ sessionUid }) => sessionUid === session.sessionUid).length,
      recapState: !session.recap ? "none" : session.recap.shared ? "shared" : "draft",
      sharedLabel:
        session.recap?.shared && session.recap.sharedAtIso ? dateLabel(session.recap.sharedAtIso) : null,
    }));
}

/** What the game master calls a Scene, a snapshot or a fight may give away what it is about, and who fell may have been unseen. */
const NAMED_BY_THE_GM: readonly [line: RegExp, unnamed: string][] = [
  [/^Put “.*” on the table\.$/, "Put a Scene on the table."],
  [/^Set the stage to “.*”\.$/, "Set the stage."],
  [/^The fight “.*” (began\.|ended after \d+ rounds?\.).*/s, "The fight $1"],
];

/** A first draft, for the game master to cut and to share by hand. */
export function recapSeed({ activity }: Pick<CampaignSession, "activity">): string {
  // Drops the lines marked as not for all, puts the rest in the order they happened and strikes
  // the game master's titles from them. “The fight “Ambush” ended after 3 rounds.”, with whatever
  // follows it, becomes “The fight ended after 3 rounds.” A line that fits no pattern goes in word
  // for word, so new journal wording that carries a title needs a pattern of its own.
  return activity
    .filter(({ text }) => !text.startsWith(NOT_FOR_ALL))
    .toSorted((one, other) => byCodeUnits(one.atIso, other.atIso))
    .map(({ text }) => NAMED_BY_THE_GM.reduce((told, [line, unnamed]) => told.replace(line, unnamed), text))
    .join("\n");
}

const ORIGIN_LABELS = {
  "gm-access-grant": "granted by you",
  "scene-reveal": "shown in a Scene",
  "whole-share": "shared whole",
};

/**
 * Joins when, in which session and by what means a thing was told; both lists of
 * playerKnowledgeView use it, so they read alike.
 */
const whenAndHow = (campaign: Campaign, line: Disclosure) =>
  [dateLabel(line.disclosedAtIso), sessionLabel(campaign, line.sessionUid), ORIGIN_LABELS[line.origin]].join(
    " · ",
  );

/**
 * Two readings of the same player: `knows` has one row for each thing whatAudienceKnows reports,
 * with one path to explain it, while `journal` has a row for every line that reached them, so a
 * thing told twice can stand there twice.
 */
export function playerKnowledgeView(campaign: Campaign, player: Audience, names: ObjectNames) {
  const nearestFirst = audiencesReaching(player, campaign);
  const knows = whatAudienceKnows(campaign, player, names).map(
    ({ objectUid, label, named, capability, paths }) => {
      // Takes the audiences in the order of audiencesReaching and keeps the first path that
      // belongs to one of them. If the first audience has no path and the second has two, the
      // earlier of those two explains the row. At least one path must belong to an audience in
      // that list.
      const line = nearestFirst.flatMap((audience) =>
        paths.filter((path) => sameAudience(path.audience, audience)),
      )[0]!;
      // Null for what was given to the player directly; otherwise the audience it came through is
      // named.
      const through = line.isDirect ? null : audienceLabel(line.audience, campaign);
      return {
        objectUid,
        label,
        named,
        capabilityLabel: CAPABILITY_LABELS[capability],
        through,
        whenAndHow: whenAndHow(campaign, line),
      };
    },
  );
  const journal = linesReaching(campaign, player).map((line) => ({
    label: objectLabel(names, line.objectUid),
    whenAndHow: whenAndHow(campaign, line),
  }));
  return { knows, journal, hasUnnameableRows: knows.some(({ named }) => !named) };
}
