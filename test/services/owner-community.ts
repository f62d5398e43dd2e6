/** What the owner's control plane does to the community: announcements, polls, issues, reports, weeks and support. */
import { randomBytes } from "node:crypto";

import { ACHIEVEMENT_EVENT_TYPES } from "../../common/community/achievement-actions.ts";
import { FEEDBACK_REF_PATTERN, FEEDBACK_STATUSES } from "../../common/community/feedback.ts";
import { POLL_TYPES } from "../../common/community/polls.ts";
import { codePoints } from "../../common/community/support.ts";
import type { OwnerOperationName } from "../../common/owner/operations.ts";
import {
  OWNER_CHALLENGE_EVENT_TYPES,
  OWNER_PROGRAMME_CATEGORIES,
  slug,
} from "../../common/owner/vocabulary.ts";
import { isOneOf } from "../../common/unknown-values.ts";
import { badgesOf, challengesOf, scoreEventsOf } from "./community-progress.ts";
import {
  addMessage,
  type CommunityState,
  type Fields,
  now,
  type Programme,
  type Run,
  setReportStatus,
  type Standing,
  threadRows,
  votesFor,
} from "./community-state.ts";
import { refuse } from "./community.ts";

/**
 * Carries out the owner's community operations as tables of functions, keyed by operation name,
 * which the control plane merges and calls with the fields of a request. Three factories build
 * them over one shared CommunityState: authoring, programmes with their runs, and support. An
 * operation makes its checks before it writes, so a refusal leaves the state as it was. The saving
 * ones then answer with an outcome word that tells what changed.
 */
export type Operations = { [Name in OwnerOperationName]?: (fields: Fields<Name>) => object };

const STATES = ["draft", "published", "archived"];
/**
 * A challenge is shown as counting when at least one of its event types is in this list. The last
 * two are added to the achievement events.
 */
const COUNTED_ACTIONS = [...ACHIEVEMENT_EVENT_TYPES, "poll_vote_cast", "feedback_confirmed"];

/** Refuses with the name of the first rule that does not hold. */
function demand(rules: Record<string, boolean>, status = 400): void {
  // Entries come in the order they were written, so the order of the rules decides which error is
  // reported. The caller works out every rule before this runs, so no rule may rely on an earlier
  // one having held.
  for (const [error, holds] of Object.entries(rules)) if (!holds) refuse(status, error);
}

/**
 * Blank text fails, but the length is that of the untrimmed text: 80 letters and a trailing space
 * make 81 and do not fit in 80.
 */
const fits = (words: string, most: number) => words.trim() !== "" && words.length <= most;
/**
 * Both ends are allowed, and NaN fails.
 */
const between = (number: number, least: number, most: number) => number >= least && number <= most;
/**
 * Compares JSON text, so the order of keys and of list items matters. A Map or a Set turns into {}
 * whatever it holds, so ballots and affected accounts never make two rows differ.
 */
const differs = (one: unknown, other: unknown) => JSON.stringify(one) !== JSON.stringify(other);

function demandHead(uid: string, { title, state }: { title: string; state: string }): void {
  demand({
    invalid_uid: slug(uid) !== undefined,
    invalid_title: fits(title, 200),
    invalid_state: STATES.includes(state),
  });
}

/**
 * Going public outranks the other outcomes: a first save that is already published answers
 * "published", not "created", and so does an archived row that is published again. Setting an
 * existing key keeps its place in the Map, so an edit does not move a row in the overview.
 */
function store<Row extends { state: string }>(rows: Map<string, Row>, uid: string, row: Row) {
  const earlier = rows.get(uid);
  rows.set(uid, row);
  if (row.state === "published" && earlier?.state !== "published") return { outcome: "published" };
  if (!earlier) return { outcome: "created" };
  return { outcome: differs(earlier, row) ? "updated" : "unchanged" };
}

/**
 * In the overview, Maps and Sets are replaced by their sizes, since JSON would lose their content,
 * and a member set to undefined drops out of the reply. Announcements, polls and reports are
 * listed in reverse, the last added first.
 */
export function authoringOperations(state: CommunityState) {
  return {
    "community-overview": () => ({
      community: {
        announcements: [...state.announcements.values()].toReversed(),
        polls: [...state.polls.values()].toReversed().map((poll) => ({
          ...poll,
          ballots: undefined,
          votes: poll.ballots.size,
          options: poll.options.map((option) => ({ ...option, votes: votesFor(poll, option.optionUid) })),
        })),
        knownIssues: [...state.issues.values()].map(({ affectedAccounts, ...issue }) => ({
          ...issue,
          affected: affectedAccounts.size,
        })),
        feedback: state.reports
          .toReversed()
          .map(({ submission, diagnostics }) => ({ ...submission, diagnostics })),
      },
    }),

    "community-save-announcement"(fields) {
      const uid = fields.announcementUid;
      demandHead(uid, fields);
      demand({ invalid_body_text: fits(fields.body, 10_000), invalid_category: fits(fields.category, 40) });
      // The first publication date stays through later edits and archiving. A row that has never
      // been published has null.
      const publishedAt =
        state.announcements.get(uid)?.publishedAt ?? (fields.state === "published" ? now() : null);
      return store(state.announcements, uid, { ...fields, publishedAt });
    },

    "community-save-poll"(fields) {
      const { pollUid, options } = fields;
      demandHead(pollUid, fields);
      // Only valid options enter the set, and equal uids fall together, so one comparison of sizes
      // finds both faults: the uids a, b, b give 2 against 3 options, and the poll is refused.
      const uids = new Set(
        options
          .filter(({ optionUid, label }) => slug(optionUid) && fits(label, 200))
          .map(({ optionUid }) => optionUid),
      );
      // An unreadable date parses to NaN, which compares as false, so it fails the window rule
      // just as a poll that closes when it opens does.
      demand({
        invalid_poll_type: isOneOf(POLL_TYPES, fields.pollType),
        invalid_description: (fields.description ?? "").length <= 2000,
        invalid_window: Date.parse(fields.closesAt) > Date.parse(fields.opensAt),
        invalid_result_visibility: ["live", "after_vote", "after_close"].includes(fields.resultVisibility),
        invalid_options: options.length >= 2 && uids.size === options.length,
      });
      const earlier = state.polls.get(pollUid);
      // From the first ballot on, the options with their order and labels, the type, the opening
      // time and the vote-change rule are fixed. Title, description, closing time, visibility and
      // state can still be edited.
      if (earlier && earlier.ballots.size > 0) {
        const rules = ["pollType", "opensAt", "allowVoteChange"] as const;
        demand(
          {
            poll_options_locked: !differs(earlier.options, options),
            poll_rules_locked: rules.every((rule) => earlier[rule] === fields[rule]),
          },
          409,
        );
      }
      // The same ballots Map is carried over to the new row, or an edit would lose the votes.
      return store(state.polls, pollUid, { ...fields, ballots: earlier?.ballots ?? new Map() });
    },

    "community-save-known-issue"(fields) {
      demandHead(fields.issueUid, fields);
      demand({
        invalid_summary: (fields.summary ?? "").length <= 500,
        invalid_status: isOneOf(FEEDBACK_STATUSES, fields.status),
        invalid_display_order: between(fields.displayOrder, 0, 10_000),
      });
      // Kept from the earlier row for the same reason: the sent fields do not hold the accounts.
      const affectedAccounts = state.issues.get(fields.issueUid)?.affectedAccounts ?? new Set();
      return store(state.issues, fields.issueUid, { ...fields, affectedAccounts });
    },

    "community-set-feedback-status"({ submissionUid, status, note }) {
      demand({
        invalid_submission_uid: FEEDBACK_REF_PATTERN.test(submissionUid),
        invalid_note: (note ?? "").length <= 1000,
      });
      if (!isOneOf(FEEDBACK_STATUSES, status)) refuse(400, "invalid_status");
      const report =
        state.reports.find(({ submission }) => submission.submissionUid === submissionUid) ??
        refuse(404, "feedback_not_found");
      // The same status with a note still goes through, so that the owner can add words without
      // moving the report.
      if (report.submission.status === status && note === null) return { outcome: "unchanged" };
      // Looked up before the new status is set. An earlier update with "reproduced" stops the
      // account from being credited again when a report returns to that status.
      const isFirstConfirmed =
        status === "reproduced" && report.submission.updates.every((update) => update.status !== status);
      if (isFirstConfirmed) state.count(report.account, "feedback_confirmed");
      setReportStatus(report, status, note);
      return { outcome: "updated" };
    },
  } satisfies Operations;
}

/**
 * A programme is the editable plan, and a run is one showing of it. The helpers read the state at
 * each call, so their answers follow earlier operations.
 */
export function programmeOperations(state: CommunityState) {
  const newUid = (prefix: string) => `${prefix}-${randomBytes(4).toString("hex")}`;
  const hasRun = ({ programmeUid }: Programme) =>
    state.runs.some(({ programme }) => programme.programmeUid === programmeUid);
  // The owner's choice comes first, then the earliest saved active programme that has had no run.
  // Once each active one has run, this gives null until another is chosen.
  const next = () =>
    state.nextChosen ??
    [...state.programmes.values()].find((programme) => programme.state === "active" && !hasRun(programme))
      ?.programmeUid ??
    null;
  const sum = (count: (standing: Standing) => number) =>
    [...state.standings.values()].reduce((total, standing) => total + count(standing), 0);
  // Challenges of one standing over all runs, not just the live one.
  const everyChallenge = (standing: Standing) => state.runs.flatMap((run) => challengesOf(standing, run));

  function startable(programmeUid: string): Programme {
    const programme = state.programmes.get(programmeUid) ?? refuse(404, "programme_not_found");
    return programme.state === "active" ? programme : refuse(409, "programme_retired");
  }

  // Completions are added only when a run is given, and are matched by position, so challengesOf
  // must keep the order of the programme's challenges. Wrap this when mapping over programmes, or
  // the index that map passes would land in run.
  const view = (programme: Programme, run?: Run) => ({
    ...programme,
    challenges: programme.challenges.map((challenge, place) => ({
      ...challenge,
      counting: challenge.eventTypes.some((action) => COUNTED_ACTIONS.includes(action)),
      ...(run && {
        completions: sum((standing) => (challengesOf(standing, run)[place]?.completedAt ? 1 : 0)),
      }),
    })),
  });
  // The programme's members are spread out beside the run's own, and the nested copy is then set
  // to undefined so that JSON leaves it out.
  const runView = (run: Run) => ({ ...view(run.programme, run), ...run, programme: undefined });

  // Preview and reset both use this, so they count alike. Achievement progress counts distinct
  // event types per standing, and accounts counts standings with at least one action: 7 actions
  // add 1, none add 0.
  const resetCounts = () => ({
    runs: state.runs.length,
    challengeCopies: state.runs.flatMap(({ programme }) => programme.challenges).length,
    completions: sum((standing) => everyChallenge(standing).filter(({ completedAt }) => completedAt).length),
    challengeProgress: sum(
      (standing) => everyChallenge(standing).filter(({ progress }) => progress > 0).length,
    ),
    achievementProgress: sum(({ actions }) => new Set(actions.map(({ eventType }) => eventType)).size),
    receipts: sum(({ receipts }) => receipts.size),
    scoreEvents: sum((standing) => scoreEventsOf(state, standing).length),
    badgeGrants: sum((standing) => badgesOf(state, standing).length),
    showcase: sum(({ showcase }) => showcase.length),
    accounts: sum(({ actions }) => Math.min(actions.length, 1)),
  });

  return {
    "community-programmes"() {
      const live = state.liveRun();
      return {
        programmes: {
          actions: [{ eventType: "entry_created", label: "Any new entry" }],
          programmes: [...state.programmes.values()].map((programme) => view(programme)),
          runs: state.runs.toReversed().map(runView),
          live: live ? runView(live) : null,
          next: next(),
          nextChosen: state.nextChosen,
        },
      };
    },

    "community-save-programme"(fields) {
      const { bonus } = fields;
      // A programme without a bonus passes that rule. The glyph is measured with codePoints
      // instead of length, because one emoji can take two units of a string.
      demand({
        invalid_title: fits(fields.title, 80),
        invalid_programme_category: isOneOf(OWNER_PROGRAMME_CATEGORIES, fields.category),
        invalid_art_brief: (fields.artBrief ?? "").length <= 1000,
        invalid_bonus: !bonus || (fits(bonus.title, 80) && fits(bonus.text, 240)),
        invalid_programme_state: ["active", "retired"].includes(fields.state),
        invalid_challenges: fields.challenges.every(
          ({ title, description, eventTypes, target, scorePoints, glyph }) =>
            fits(title, 80) &&
            fits(description, 240) &&
            between(target, 1, 100) &&
            between(scorePoints, 1, 1000) &&
            between(codePoints(glyph), 1, 2) &&
            eventTypes.every((action) => isOneOf(OWNER_CHALLENGE_EVENT_TYPES, action)),
        ),
      });
      // Null asks for a new programme. An unknown uid is refused here, or the save below would
      // create a programme under it.
      if (fields.programmeUid !== null && !state.programmes.has(fields.programmeUid))
        refuse(404, "programme_not_found");
      const programmeUid = fields.programmeUid ?? newUid("programme");
      // The Map gets a new object, while runs keep the one they started with, so an edit does not
      // change the wording of a past or live run.
      state.programmes.set(programmeUid, { ...fields, programmeUid });
      // A retired programme cannot start, so it must not stay queued, where next would keep
      // offering it.
      if (fields.state === "retired" && state.nextChosen === programmeUid) state.nextChosen = null;
      return { outcome: fields.programmeUid ? "updated" : "created", programmeUid };
    },

    "community-set-next-programme"({ programmeUid }) {
      // Null passes straight through and clears the choice. Otherwise startable refuses before
      // anything is assigned.
      state.nextChosen = programmeUid && startable(programmeUid).programmeUid;
      return { outcome: programmeUid ? "set" : "cleared" };
    },

    "community-start-programme"({ programmeUid }) {
      if (state.liveRun()) refuse(409, "programme_already_live");
      // The named programme wins over the queue. Both go through startable, so an unknown or
      // retired one is refused.
      const programme = startable(programmeUid ?? next() ?? refuse(409, "no_programme_queued"));
      // Starting uses up the choice. If another programme was named, the choice stays for the next
      // start.
      if (state.nextChosen === programme.programmeUid) state.nextChosen = null;
      const runUid = newUid("week");
      state.runs.push({ runUid, programme, startedAt: now(), endedAt: null });
      return { outcome: "started", runUid };
    },

    "community-end-programme"() {
      const live = state.liveRun() ?? refuse(409, "no_programme_live");
      live.endedAt = now();
      return { outcome: "ended", runUid: live.runUid };
    },

    "community-reset-preview": () => ({ preview: { ...resetCounts(), liveRun: state.liveRun()?.runUid } }),

    "community-reset"() {
      // Counted before the two lines below empty what is counted.
      const removed = { ...resetCounts(), endedLiveRun: state.liveRun()?.runUid };
      // Emptied in place, so that holders of this array see it too. The programmes and the choice
      // stay, and with no runs left next starts again from the first active programme.
      state.runs.length = 0;
      state.standings.clear();
      return { outcome: "reset", removed };
    },
  } satisfies Operations;
}

/**
 * The threads array is taken once, so later threads are seen only if they are added to this same
 * array.
 */
export function supportOperations({ threads }: CommunityState) {
  const named = (ref: string) =>
    threads.find((thread) => thread.ref === ref) ?? refuse(404, "support_not_found");
  return {
    "support-inbox": () => ({ inbox: threadRows(threads) }),
    "support-thread": ({ ref }) => ({ ref, messages: named(ref).messages }),
    "support-reply"({ ref, body }) {
      addMessage(named(ref), "owner", body);
      return { outcome: "replied" };
    },
    "support-set-status"({ ref, status }) {
      // Changes the thread in place and renews updatedAt even when the status was the same.
      Object.assign(named(ref), { status, updatedAt: now() });
      return { outcome: "set", status };
    },
  } satisfies Operations;
}
