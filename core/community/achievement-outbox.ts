/**
 * `halvek-achievement-outbox.json` in the data folder: actions that the community service has not settled yet, for
 * every account of this computer. A row says that something of a kind happened, never what it was.
 *
 * A file that cannot be used reads as empty, because no save may depend on it. It is kept aside before it is replaced.
 */
import { mkdir, readFile } from "node:fs/promises";
import { join } from "node:path";

import {
  ACHIEVEMENT_EVENT_TYPES,
  type AchievementEventType,
} from "../../common/community/achievement-actions.ts";
import { matching, memberOf, oneOf, record } from "../../common/readers.ts";
import { isNotFound } from "../base/file-presence.ts";
import { withStateFile } from "../base/state-files.ts";
import { sha256OfBytes } from "../disk/file-content-hash.ts";

export const ACHIEVEMENT_OUTBOX_FILENAME = "halvek-achievement-outbox.json";
const ACHIEVEMENT_OUTBOX_VERSION = 1;
const ACHIEVEMENT_OUTBOX_MAX_PER_ACCOUNT = 500;
/** It can never change: every distinct thing would count again. */
const THING_TOKEN_LABEL = "tavro-community-thing-v1";

export interface AchievementOutboxEvent {
  accountUid: string;
  /** Random. The service settles each once, so a row can be sent again after a lost answer. */
  eventUid: string;
  eventType: AchievementEventType;
  thingToken?: string;
}

/** Lets the service count distinct things without learning what they are, or matching them across accounts. */
export function communityThingToken(
  accountUid: string,
  eventType: AchievementEventType,
  localThingId: string,
): string {
  return sha256OfBytes(Buffer.from([THING_TOKEN_LABEL, accountUid, eventType, localThingId].join("\n")));
}

export interface AchievementOutbox {
  /** Never fails. */
  load(): Promise<AchievementOutboxEvent[]>;
  /** Rows of one account, in one write. False when some found no room: the oldest stay, for they may have been sent once. */
  add(...added: AchievementOutboxEvent[]): Promise<boolean>;
  /** Answers the rows that are left. */
  remove(eventUids: ReadonlySet<string>): Promise<AchievementOutboxEvent[]>;
}

export function createAchievementOutbox(dataFolder: string): AchievementOutbox {
  const path = join(dataFolder, ACHIEVEMENT_OUTBOX_FILENAME);

  async function read(): Promise<Reading> {
    const reading = await readFile(path, "utf8").then(parseOutbox, (error: unknown) =>
      isNotFound(error) ? { events: [] } : unusable(" unreadable"),
    );
    if ("problem" in reading) console.warn(`[devadidov] achievement outbox${reading.problem}`);
    return reading;
  }

  const change = (edit: (events: AchievementOutboxEvent[]) => AchievementOutboxEvent[]) =>
    withStateFile(path, async (file) => {
      const { events: before, problem } = await read();
      const events = edit(before);
      const growth = events.length - before.length;
      if (growth === 0) return { events, growth };
      await mkdir(dataFolder, { recursive: true });
      if (problem) await file.keepUnreadableAside();
      await file.write(JSON.stringify({ version: ACHIEVEMENT_OUTBOX_VERSION, events }, null, 2));
      return { events, growth };
    });

  return {
    load: async () => (await read()).events,
    async add(...added) {
      const { growth } = await change((events) => {
        const room = added[0] ? roomFor(events, added[0]) : 0;
        return [...events, ...added.slice(0, room)];
      });
      return growth === added.length;
    },
    remove: async (eventUids) =>
      (await change((events) => events.filter(({ eventUid }) => !eventUids.has(eventUid)))).events,
  };
}

export function eventsForAccount(
  events: readonly AchievementOutboxEvent[],
  accountUid: string,
): AchievementOutboxEvent[] {
  return events.filter((event) => event.accountUid === accountUid);
}

function roomFor(events: readonly AchievementOutboxEvent[], { accountUid }: AchievementOutboxEvent): number {
  return ACHIEVEMENT_OUTBOX_MAX_PER_ACCOUNT - eventsForAccount(events, accountUid).length;
}

interface Reading {
  events: AchievementOutboxEvent[];
  /** The end of the warning. */
  problem?: string;
}

function unusable(problem: string): Reading {
  return { events: [], problem };
}

function parseOutbox(text: string): Reading {
  let stored: unknown;
  try {
    stored = JSON.parse(text);
  } catch {
    return unusable(" is not valid JSON");
  }
  if (typeof stored !== "object" || stored === null) return unusable(" has an unusable shape");
  if (memberOf(stored, "version") !== ACHIEVEMENT_OUTBOX_VERSION) return unusable(" version not understood");
  const rows = memberOf(stored, "events");
  if (!Array.isArray(rows)) return unusable(" holds no event list");

  const events: AchievementOutboxEvent[] = [];
  const seen = new Set<string>();
  for (const row of rows) {
    const event = parseAchievementEvent(row);
    if (!event || seen.has(event.eventUid) || roomFor(events, event) === 0) continue;
    seen.add(event.eventUid);
    events.push(event);
  }
  const refused = rows.length - events.length;
  return refused === 0 ? { events } : { events, problem: `: ${refused} unusable row(s) ignored` };
}

const uuid = matching(/^[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}$/i);
const ROW = { accountUid: uuid, eventUid: uuid, eventType: oneOf(...ACHIEVEMENT_EVENT_TYPES) };
const plainRow = record(ROW);
const rowOfThing = record({ ...ROW, thingToken: matching(/^[0-9a-f]{64}$/) });

/** A row with any other key is refused whole. */
function parseAchievementEvent(raw: unknown): AchievementOutboxEvent | undefined {
  const event = rowOfThing(raw) ?? plainRow(raw);
  return event && Object.keys(event).length === Object.keys(raw as object).length ? event : undefined;
}
