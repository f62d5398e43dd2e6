/** The community service, as people meet it. It begins empty; the owner's console fills it. */
import { ACHIEVEMENT_EVENT_TYPES } from "../../common/community/achievement-actions.ts";
import { showcaseProblem } from "../../common/community/badges.ts";
import { feedbackToSend } from "../../common/community/feedback.ts";
import { isSupportBody, isSupportSubject } from "../../common/community/support.ts";
import { anyText, memberOf, rowsOrNone } from "../../common/readers.ts";
import { isOneOf, textsOf } from "../../common/unknown-values.ts";
import { validateDiagnosticsBundle } from "../../common/community/diagnostics-bundle.ts";
import { badgesOf, challengesOf, progressOf } from "./community-progress.ts";
import {
  addMessage,
  type CommunityState,
  communityState,
  newReference,
  now,
  type Poll,
  type Report,
  setReportStatus,
  type Thread,
  threadRows,
  votesFor,
} from "./community-state.ts";
import type { Account, Accounts } from "./frame/accounts.ts";
import { Refusal, type ServiceRequest, type StandInServer } from "./frame/server.ts";
import type { StandIn } from "./frame/stand-ins.ts";

const DISTINCT_THINGS = [
  "custom_schema_saved",
  "simulation_completed",
  "map_pin_linked",
  "theme_applied",
  "import_applied",
];
const HOUR_MS = 3_600_000;
const THREADS_A_DAY = 3;
const MESSAGES_AN_HOUR = 20;

export interface CommunityService {
  readonly server: StandInServer;
  readonly state: CommunityState;
}

/**
 * The routes are registered before the promise resolves, so whoever receives the service can call
 * it at once.
 */
export const communityStandIn: StandIn<CommunityService> = async (standIns) => {
  const [server, state] = [await standIns.server("community"), await standIns.use(communityState)];
  standIns.env["HALVEK_COMMUNITY_URL"] = server.url;
  const routes = routesOn(server, standIns.accounts);
  for (const add of [addPolls, addFeedback, addStanding, addSupport]) add(routes, state);
  return { server, state };
};

type Answer<Who> = (account: Who, request: ServiceRequest) => object;
type Routes = ReturnType<typeof routesOn>;

/**
 * The wrappers nest: active runs inside signedIn, which runs inside forAnybody. A request without
 * a valid session therefore gets 401 before its account's standing is looked at.
 */
function routesOn(server: StandInServer, accounts: Accounts) {
  const forAnybody = (pattern: string, answer: Answer<Account | undefined>) =>
    server.route(pattern, (request) => {
      const account = accounts.sessionOf(request.bearer)?.account;
      // A bearer that matches no session is refused even on public routes. A request passes as a
      // visitor just when it carries no bearer.
      if (request.bearer && !account) refuse(401, "session-invalid");
      // The answer is spread after ok, so a handler that returned its own ok field would override
      // this one.
      return { json: { ok: true, ...answer(account, request) } };
    });
  const signedIn = (pattern: string, answer: Answer<Account>) =>
    forAnybody(pattern, (account, request) => answer(account ?? refuse(401, "session-invalid"), request));
  // The status parameter lets a route refuse an inactive account with a code other than 403, as
  // the product events route does.
  const active = (pattern: string, answer: Answer<Account>, status = 403) =>
    signedIn(pattern, (account, request) =>
      account.standing === "active" ? answer(account, request) : refuse(status, "account-not-active"),
    );
  return { forAnybody, signedIn, active };
}

/**
 * The never return type is what lets callers write "value ?? refuse(...)" and treat a checked
 * value as present on the lines after the check.
 */
export function refuse(status: number, error: string): never {
  throw new Refusal(status, { error });
}

const isPublished = ({ state }: { state: string }) => state === "published";

/**
 * The opening moment is inclusive and the closing moment exclusive: a poll from 10:00 to 11:00 is
 * open at 10:00 sharp and closed at 11:00 sharp. A closing time that cannot be parsed compares as
 * false, so such a poll is closed once it is past upcoming.
 */
function statusOf({ opensAt, closesAt }: Poll): string {
  if (Date.now() < Date.parse(opensAt)) return "upcoming";
  return Date.now() < Date.parse(closesAt) ? "open" : "closed";
}

function addPolls({ forAnybody, active }: Routes, state: CommunityState): void {
  // Reversing puts the latest added first, and the stable sort then lifts pinned ones without
  // disturbing that order. Added as a, b (pinned), c, they come out as b, c, a. Saving under an
  // existing map key keeps the old position.
  forAnybody("GET /community/announcements", () => ({
    announcements: [...state.announcements.values()]
      .filter(isPublished)
      .toReversed()
      .toSorted((one, other) => Number(other.pinned) - Number(one.pinned)),
  }));

  // Visitors may read polls too. For them, and for polls without a ballot, the myVotes value is
  // undefined, which JSON leaves out.
  forAnybody("GET /community/polls", (account) => {
    const polls = [...state.polls.values()].filter(isPublished);
    return {
      myVotes: Object.fromEntries(
        polls.map(({ pollUid, ballots }) => [pollUid, account && ballots.get(account)]),
      ),
      polls: polls.map((poll) => {
        const status = statusOf(poll);
        const hasVoted = account !== undefined && poll.ballots.has(account);
        // Closing a poll reveals its results whatever its visibility setting. Before that,
        // "after_vote" shows them to those who have voted, and so never to a visitor.
        const resultsVisible =
          status === "closed" ||
          poll.resultVisibility === "live" ||
          (poll.resultVisibility === "after_vote" && hasVoted);
        const results = poll.options.map(({ optionUid }) => ({
          optionUid,
          votes: votesFor(poll, optionUid),
        }));
        // Setting ballots to undefined keeps the voters' accounts out of the reply. Spreading
        // false adds nothing, so hidden results are absent rather than empty.
        return { ...poll, ballots: undefined, status, resultsVisible, ...(resultsVisible && { results }) };
      }),
    };
  });

  // An unknown poll, an unpublished one and an option from another poll get the same 404, so the
  // caller cannot tell them apart.
  active("POST /community/vote", (account, { json }) => {
    const { pollUid, optionUid } = textsOf(json, "pollUid", "optionUid");
    const poll = state.polls.get(pollUid);
    if (!poll || !isPublished(poll) || !poll.options.some((option) => option.optionUid === optionUid))
      refuse(404, "poll-not-found");
    if (statusOf(poll) !== "open") refuse(409, "poll-not-open");
    const earlier = poll.ballots.get(account);
    // Tested before the change rule, so sending the same choice again succeeds even where votes
    // may not be changed.
    if (earlier === optionUid) return { outcome: "unchanged" };
    if (earlier && !poll.allowVoteChange) refuse(409, "change-forbidden");
    poll.ballots.set(account, optionUid);
    // Just the first ballot counts as an action; switching options earns nothing more.
    if (!earlier) state.count(account, "poll_vote_cast");
    return { outcome: earlier ? "replaced" : "cast" };
  });
}

function addFeedback({ forAnybody, signedIn, active }: Routes, state: CommunityState): void {
  // Compares account objects by identity. The feedback routes look reports up through this, so an
  // account reaches its own reports alone.
  const reportsOf = (account: Account) => state.reports.filter((report) => report.account === account);

  forAnybody("GET /community/known-issues", (account) => {
    const issues = [...state.issues.values()]
      .filter(isPublished)
      .toSorted((one, other) => one.displayOrder - other.displayOrder);
    // The set of accounts is replaced by its size, so a reply tells how many are affected but not
    // who. The caller's own marks come separately in myAffected.
    return {
      issues: issues.map(({ affectedAccounts, ...issue }) => ({ ...issue, affected: affectedAccounts.size })),
      myAffected: issues
        .filter(({ affectedAccounts }) => account && affectedAccounts.has(account))
        .map(({ issueUid }) => issueUid),
    };
  });

  active("POST /community/known-issues/affected", (account, { json }) => {
    const issue = state.issues.get(textsOf(json, "issueUid").issueUid);
    if (!issue || !isPublished(issue)) refuse(404, "issue-not-found");
    // Anything other than a literal true, a missing field included, is read as clearing the mark.
    const affected = memberOf(json, "affected") === true;
    // Wanted and stored marks are compared first, so a repeated request reports "unchanged"
    // instead of a second marking.
    if (affected === issue.affectedAccounts.has(account)) return { outcome: "unchanged", affected };
    issue.affectedAccounts[affected ? "add" : "delete"](account);
    return { outcome: affected ? "marked" : "cleared", affected };
  });

  signedIn("GET /community/feedback", (account) => ({
    submissions: reportsOf(account)
      .map(({ submission }) => submission)
      .toReversed(),
  }));

  active("POST /community/feedback", (account, { json }) => {
    const sent =
      feedbackToSend(textsOf(json, "category", "summary", "detail", "area")) ??
      refuse(400, "invalid-submission");
    // Summary and detail alone decide what is a duplicate: the same text under another category or
    // area returns the earlier reference and stores nothing.
    const same = reportsOf(account).find(
      ({ submission }) => submission.summary === sent.summary && submission.detail === sent.detail,
    );
    if (same) return { outcome: "duplicate", submissionUid: same.submission.submissionUid };
    const submissionUid = newReference("FB");
    const report: Report = {
      account,
      submission: {
        submissionUid,
        ...sent,
        status: "received",
        createdAt: now(),
        updatedAt: now(),
        updates: [],
      },
      diagnostics: null,
    };
    // Writes the first history row. Without it a new report would have a status but an empty list
    // of updates.
    setReportStatus(report, "received", null);
    state.reports.push(report);
    return { outcome: "created", submissionUid };
  });

  // Asks for a session but not for active standing, so an account that has lost its standing can
  // still attach diagnostics to a report it sent earlier.
  signedIn("POST /community/feedback/diagnostics", (account, { json }) => {
    const report = reportsOf(account).find(
      ({ submission }) => submission.submissionUid === memberOf(json, "submissionUid"),
    );
    if (!report) refuse(404, "submission-not-found");
    const checked = validateDiagnosticsBundle(memberOf(json, "diagnostics"));
    if (!checked.ok) refuse(400, checked.reason);
    // The first bundle is kept and later ones are ignored. Validation has already run by now, so a
    // malformed bundle is refused even when one is attached.
    if (report.diagnostics) return { outcome: "already-attached" };
    report.diagnostics = checked.bundle;
    return { outcome: "stored" };
  });
}

function addStanding({ signedIn, active }: Routes, state: CommunityState): void {
  const badges = (account: Account) => badgesOf(state, state.standingOf(account));
  signedIn("GET /community/progress", (account) => progressOf(state, state.standingOf(account)));
  signedIn("GET /community/score", (account) => ({
    totalPoints: progressOf(state, state.standingOf(account)).totalPoints,
  }));
  signedIn("GET /community/badges", (account) => ({ badges: badges(account) }));
  signedIn("GET /community/challenges", (account) => {
    const live = state.liveRun();
    return { challenges: live ? challengesOf(state.standingOf(account), live) : [] };
  });

  active("POST /community/badges/showcase", (account, { json }) => {
    const chosen = rowsOrNone(anyText)(memberOf(json, "badgeUids"));
    const problem = showcaseProblem(chosen);
    if (problem) refuse(400, problem);
    // Earned badges are worked out afresh from the standing, so one unearned uid refuses the whole
    // selection and the old showcase stays.
    if (!chosen.every((uid) => badges(account).some(({ badgeUid }) => badgeUid === uid)))
      refuse(409, "badge-not-earned");
    state.standingOf(account).showcase = chosen;
    return { badges: badges(account) };
  });

  // Settles one reported event. Its checks run from the shape of the request, through the receipt,
  // to the thing it concerns, and the action is counted just when all of them pass.
  const settle: Answer<Account> = (account, { json }) => {
    const { eventUid, eventType, thingToken } = textsOf(json, "eventUid", "eventType", "thingToken");
    if (!isOneOf(ACHIEVEMENT_EVENT_TYPES, eventType)) refuse(400, "event-type-not-reportable");
    // For the listed types it matters how many different things were used, so they need a token of
    // 64 lowercase hex digits. Other types must come without one.
    const countsThings = DISTINCT_THINGS.includes(eventType);
    if (countsThings && !/^[0-9a-f]{64}$/.test(thingToken)) refuse(400, "thing-token-invalid");
    if (!countsThings && thingToken) refuse(400, "thing-token-unexpected");
    const { receipts, things } = state.standingOf(account);
    // The event uid makes retries harmless: the same uid and type again answers "already-recorded"
    // and counts nothing, while the same uid under another type is a conflict.
    if (receipts.has(eventUid))
      return receipts.get(eventUid) === eventType
        ? { outcome: "already-recorded" }
        : refuse(409, "event-type-mismatch");
    // The receipt is written before the check for a repeated thing, so an event that earns nothing
    // is settled as well and a retry of it finds its receipt.
    receipts.set(eventUid, eventType);
    // Tokens are shared across types: a token counted under one listed type earns nothing under
    // another. Types without tokens pass, because their empty token is never added.
    if (things.has(thingToken)) return { outcome: "no-matching-challenge" };
    if (countsThings) things.add(thingToken);
    state.count(account, eventType);
    return { outcome: "recorded" };
  };
  active("POST /community/product-events", settle, 409);
}

function addSupport({ signedIn, active }: Routes, state: CommunityState): void {
  const threadsOf = (account: Account) => state.threads.filter((thread) => thread.account === account);
  // A thread of another account gives the same 404 as one that does not exist, so a reference
  // reveals nothing about its owner.
  const named = (account: Account, ref: unknown) =>
    threadsOf(account).find((thread) => thread.ref === ref) ?? refuse(404, "not-found");
  // Builds a filter for a window that slides with the clock: for one hour, an entry 59 minutes old
  // still counts and one exactly 60 minutes old does not.
  const within =
    (ms: number) =>
    ({ createdAt }: { createdAt: string }) =>
      Date.now() - Date.parse(createdAt) < ms;

  // Shared by new threads and replies. It checks the standing itself because the reply route asks
  // just for a session, which leaves closing and reading open to inactive accounts.
  function write(thread: Thread, body: string): void {
    if (thread.account.standing !== "active") refuse(403, "account-not-active");
    if (!isSupportBody(body)) refuse(400, "body-invalid");
    // Gathers the customer's messages from all threads of the account, so spreading them over
    // several threads does not raise the limit. The owner's replies do not count. With 20 in the
    // past hour, the next is refused.
    const written = threadsOf(thread.account).flatMap(({ messages }) =>
      messages.filter(({ author }) => author === "customer"),
    );
    if (written.filter(within(HOUR_MS)).length >= MESSAGES_AN_HOUR) refuse(429, "rate-limited");
    addMessage(thread, "customer", body);
  }

  signedIn("GET /community/support", (account) => ({ threads: threadRows(threadsOf(account)) }));
  signedIn("GET /community/support/thread", (account, { query }) => {
    const { ref, messages } = named(account, query.get("ref"));
    return { ref, messages };
  });

  active("POST /community/support", (account, { json }) => {
    const { subject, body } = textsOf(json, "subject", "body");
    if (!isSupportSubject(subject)) refuse(400, "subject-invalid");
    // Closed threads count as well: after three in the past 24 hours, a fourth is refused whatever
    // their status.
    if (threadsOf(account).filter(within(24 * HOUR_MS)).length >= THREADS_A_DAY)
      refuse(429, "too-many-threads");
    const ref = newReference("SP");
    const thread: Thread = {
      account,
      ref,
      subject,
      status: "open",
      createdAt: now(),
      updatedAt: now(),
      unread: false,
      messages: [],
    };
    // Comes before the push because write may throw: a refused first message then leaves no empty
    // thread behind.
    write(thread, body);
    state.threads.push(thread);
    return { ref };
  });

  signedIn("POST /community/support/thread", (account, { json }) => {
    const { ref, action, body } = textsOf(json, "ref", "action", "body");
    const thread = named(account, ref);
    // A reply to a closed thread opens it again through addMessage. An action that is neither
    // "reply" nor "close" marks the thread as read.
    if (action === "reply") write(thread, body);
    else if (action === "close") Object.assign(thread, { status: "closed", updatedAt: now() });
    else thread.unread = false;
    return { ref };
  });
}
