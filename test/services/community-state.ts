/** What the community service and the owner's control plane both keep: what the console writes is what people see. */
import { randomInt, randomUUID } from "node:crypto";

import type { FeedbackStatus, FeedbackSubmission } from "../../common/community/feedback.ts";
import type { SupportMessage, SupportStatus } from "../../common/community/support.ts";
import type { OwnerOperationName, OwnerOperationRequest } from "../../common/owner/operations.ts";
import type { Account } from "./frame/accounts.ts";
import type { StandIn } from "./frame/stand-ins.ts";

/**
 * Keeps one in-memory record of what the console saves and what people send, and gives out the
 * helpers that change it consistently. Saved records take their shape from the owner operations'
 * request fields, with data such as ballots or affected accounts added. Data per account is
 * reached through standingOf, which makes an entry on first use, and count stamps an action with
 * the week that is live at that moment. Replies and status changes go through addMessage and
 * setReportStatus, which keep status, timestamps and history in step.
 */
export type Fields<Name extends OwnerOperationName> = Omit<OwnerOperationRequest<Name>, "op">;

export type Announcement = Fields<"community-save-announcement"> & { publishedAt: string | null };
export type Poll = Fields<"community-save-poll"> & { ballots: Map<Account, string> };
export type Issue = Fields<"community-save-known-issue"> & { affectedAccounts: Set<Account> };
export type Programme = Fields<"community-save-programme"> & { programmeUid: string };

export interface Report {
  account: Account;
  submission: FeedbackSubmission;
  diagnostics: unknown;
}

export interface Thread {
  account: Account;
  ref: string;
  subject: string;
  status: SupportStatus;
  createdAt: string;
  updatedAt: string;
  unread: boolean;
  messages: SupportMessage[];
}

export interface Run {
  runUid: string;
  /** As it was when the week began. */
  programme: Programme;
  startedAt: string;
  endedAt: string | null;
}

export interface Standing {
  /** Every action that was counted, oldest first. */
  actions: { eventType: string; at: string; runUid: string | null }[];
  /** The type under which each event uid was settled. */
  receipts: Map<string, string>;
  /**
   * Tokens already counted for this account, in one set across event types.
   */
  things: Set<string>;
  showcase: string[];
}

/**
 * The readonly marks protect the references, not the contents: callers fill and edit these maps
 * and arrays in place.
 */
export interface CommunityState {
  readonly announcements: Map<string, Announcement>;
  readonly polls: Map<string, Poll>;
  readonly issues: Map<string, Issue>;
  readonly reports: Report[];
  readonly threads: Thread[];
  readonly programmes: Map<string, Programme>;
  /** Oldest first; only the last can be live. */
  readonly runs: Run[];
  nextChosen: string | null;
  readonly standings: Map<Account, Standing>;
  standingOf(account: Account): Standing;
  liveRun(): Run | undefined;
  /** Also for other stand-ins, which see what no desktop reports: `count(account, "campaign_recap_shared")`. */
  count(account: Account, eventType: string): void;
}

export const communityState: StandIn<CommunityState> = async () => {
  const state: CommunityState = {
    announcements: new Map(),
    polls: new Map(),
    issues: new Map(),
    reports: [],
    threads: [],
    programmes: new Map(),
    runs: [],
    nextChosen: null,
    standings: new Map(),
    // The new standing is stored before it is returned, so what a caller pushes into it is kept. A
    // mere read therefore creates an entry too.
    standingOf(account) {
      const standing = state.standings.get(account) ?? {
        actions: [],
        receipts: new Map(),
        things: new Set(),
        showcase: [],
      };
      state.standings.set(account, standing);
      return standing;
    },
    // Relies on at most one run having a null endedAt; with several, find would return the oldest.
    liveRun: () => state.runs.find(({ endedAt }) => endedAt === null),
    // Drops no duplicates: two calls add two actions. Callers that must count something once check
    // that first.
    count(account, eventType) {
      state
        .standingOf(account)
        .actions.push({ eventType, at: now(), runUid: state.liveRun()?.runUid ?? null });
    },
  };
  return state;
};

export function now(): string {
  return new Date().toISOString();
}

/**
 * The alphabet leaves out 0, 1, I, L and O, which are easily misread. Six picks from its 31
 * characters give about 888 million references per prefix.
 */
export function newReference(prefix: "FB" | "SP"): string {
  const alphabet = "23456789ABCDEFGHJKMNPQRSTUVWXYZ";
  return `${prefix}-${Array.from({ length: 6 }, () => alphabet[randomInt(alphabet.length)]).join("")}`;
}

/**
 * One clock reading serves both the thread and the message. A customer's message sets the status
 * to open, even on a closed thread, and clears unread, so unread means the owner wrote last and
 * the customer has not looked.
 */
export function addMessage(thread: Thread, author: SupportMessage["author"], body: string): void {
  thread.updatedAt = now();
  thread.messages.push({ messageUid: randomUUID(), author, body, createdAt: thread.updatedAt });
  thread.status = author === "owner" ? "answered" : "open";
  thread.unread = author === "owner";
}

/** The latest change first. No row names the customer. */
export function threadRows(threads: readonly Thread[]) {
  // ISO timestamps in UTC have a fixed width, so comparing them as text orders them by time.
  // toSorted works on a copy, which leaves the stored order alone.
  return threads
    .toSorted((one, other) => other.updatedAt.localeCompare(one.updatedAt))
    .map(({ messages, ...thread }) => ({
      ...thread,
      account: undefined,
      lastAuthor: messages.at(-1)?.author,
      messageCount: messages.length,
    }));
}

/**
 * Adds a history row even when the status stays the same. The assignment comes first because the
 * row reuses the updatedAt it sets.
 */
export function setReportStatus({ submission }: Report, status: FeedbackStatus, note: string | null): void {
  Object.assign(submission, { status, updatedAt: now() });
  submission.updates.push({ status, note, at: submission.updatedAt });
}

/**
 * The map holds one ballot per account, so a changed vote replaces the old one. Ballots a, b, a
 * give 2 for a, and an option nobody chose gives 0.
 */
export function votesFor({ ballots }: Poll, optionUid: string): number {
  return [...ballots.values()].filter((chosen) => chosen === optionUid).length;
}
