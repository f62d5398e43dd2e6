/** The two tables of personal sync. The owner of a row is whoever sent it, and nobody else sees it. */
import { isMapping } from "../../common/unknown-values.ts";
import type { AccountService } from "./account-state.ts";
import { Refusal, type ServiceRequest } from "./frame/server.ts";

type Row = Record<string, unknown>;

/**
 * What one account has stored of one world.
 */
interface Copy {
  world: Row;
  files: Map<string, Row>;
  /** The files by path; made when it is asked for. */
  ordered?: Row[] | undefined;
}

const MOST_ROWS = 1000;

export function addSyncRoutes(service: AccountService): void {
  const copies = new Map<string, Copy>();
  // The account id is part of the key, so two accounts with the same world have separate copies. A
  // filter such as `eq.abc` gives `abc`. Making the key also refuses a caller who is not signed
  // in.
  const keyOf = (
    request: ServiceRequest,
    worldUid: unknown = request.query.get("world_uid")?.slice("eq.".length),
  ) => `${service.sessionOf(request).account.id} ${String(worldUid)}`;

  service.server.route("POST /rest/v1/personal_sync_worlds", (request) => {
    for (const world of upserted(request, "owner_id,world_uid")) {
      const key = keyOf(request, world.world_uid);
      // The order of the spreads matters: a known copy replaces the empty map, so sending a world
      // again keeps its files, and the new row replaces the old one.
      copies.set(key, { files: new Map(), ...copies.get(key), world });
    }
    return { status: 201 };
  });

  service.server.route("DELETE /rest/v1/personal_sync_worlds", (request) => {
    const copy = copies.get(keyOf(request));
    copies.delete(keyOf(request));
    return { json: selected(request, copy ? [copy.world] : []) };
  });

  service.server.route("POST /rest/v1/personal_sync_files", (request) => {
    // All rows are checked before the loop below stores the first, so one bad row leaves the whole
    // request without effect.
    const placed = upserted(request, "owner_id,world_uid,path").map((row) => {
      const copy = copies.get(keyOf(request, row.world_uid));
      if (!copy) throw new Refusal(409, { code: "23503", message: "violates foreign key constraint" });
      if (String(row.content).includes("\0")) {
        throw new Refusal(400, { code: "22P05", message: "unsupported Unicode escape sequence" });
      }
      return { copy, row };
    });
    for (const { copy, row } of placed) {
      copy.files.set(String(row.path), row);
      // The sorted list may lack this path or hold its old row; the next read builds it again.
      copy.ordered = undefined;
    }
    return { status: 201 };
  });

  service.server.route("GET /rest/v1/personal_sync_files", (request) => {
    const { query } = request;
    const copy = copies.get(keyOf(request));
    if (!copy) return { json: [] };
    copy.ordered ??= [...copy.files.keys()].sort().flatMap<Row>((path) => copy.files.get(path) ?? []);
    const paths = query.get("path");
    // Without a filter the files come sorted by path; with one they follow the order of the
    // filter, and paths without a file are skipped.
    const found =
      paths === null ? copy.ordered : listed(paths).flatMap<Row>((path) => copy.files.get(path) ?? []);
    // A missing offset is null, which `Number` turns into 0.
    const first = Number(query.get("offset"));
    // Asking for 5000 rows still gives at most 1000, so a longer list must be read in pages.
    const count = Math.min(Number(query.get("limit") ?? MOST_ROWS), MOST_ROWS);
    return { json: selected(request, found.slice(first, first + count)) };
  });
}

function upserted({ query, json }: ServiceRequest, uniqueColumns: string): Row[] {
  if (query.get("on_conflict") !== uniqueColumns) {
    throw new Refusal(400, {
      code: "42P10",
      message: "no unique constraint matches the ON CONFLICT columns",
    });
  }
  // Accepts one row or a list of them, and drops whatever is not an object.
  return [json].flat().filter(isMapping);
}

/**
 * Answers only the columns named in `select`; without it each row comes back empty.
 */
function selected({ query }: ServiceRequest, rows: Row[]): Row[] {
  const columns = query.get("select")?.split(",") ?? [];
  return rows.map((row) => Object.fromEntries(columns.map((column) => [column, row[column]])));
}

/** The values of `in.(plain,"with, a comma")`. */
function listed(filter: string): string[] {
  // The quoted form is tried first, so a comma inside quotes does not split: `in.(a,"b, c")` gives
  // `a` and `b, c`.
  const values = filter.slice("in.(".length, -1).matchAll(/"((?:[^"\\]|\\.)*)"|[^,]+/g);
  return Array.from(values, ([plain, quoted]) => quoted?.replaceAll(/\\(.)/g, "$1") ?? plain);
}
