/** The store's public list of packs. It is asked without a token, and nothing of the answer is kept. */
import type {
  CatalogueAnswer,
  CatalogueCollection,
  CataloguePack,
  CatalogueState,
  CatalogueVersion,
} from "../../../common/packs/catalogue.ts";
import type { GameSystemSupport } from "../../../common/packs/game-systems.ts";
import { isTemplateId, isWholeNumberFrom } from "../../../common/packs/vocabulary.ts";
import {
  isMapping,
  isOneOf,
  isText,
  listOrNone,
  ownValue,
  textOrEmpty,
} from "../../../common/unknown-values.ts";
import { hostedJson } from "../../base/hosted-call.ts";
import { catalogueArtRef } from "./cover-art.ts";
import { resolveCommerceEndpoint, STORE_TIMEOUT_MS } from "./store-endpoint.ts";

const COMMERCE_CATALOGUE_PATH = "/catalogue";
const MAX_GENRES = 8;
const MAX_SUPPORT_COUNT = 999_999;
/**
 * Stands in for a collection's display order when the store sends none or one that is not a finite
 * number.
 */
const USUAL_DISPLAY_ORDER = 100;

type Row = Record<string, unknown>;

/** Never throws. */
export async function fetchCatalogue(env: NodeJS.ProcessEnv = process.env): Promise<CatalogueAnswer> {
  // `parseCatalogue` is handed over as the reader of the body, and its result comes back as
  // `answer.value`.
  const answer = await hostedJson(
    {
      endpoint: resolveCommerceEndpoint(env),
      path: COMMERCE_CATALOGUE_PATH,
      headers: { accept: "application/json" },
      deadlineMs: STORE_TIMEOUT_MS,
      followRedirects: true,
    },
    parseCatalogue,
  );
  if (answer.kind === "not-configured") return { kind: "not-configured" };
  // The status is judged before the body: a 201 with a sound catalogue is still unreachable, while
  // a 200 that is not JSON falls through to a bad response.
  if (answer.kind === "signed-out" || answer.status !== 200) return { kind: "unreachable" };
  return answer.kind === "answered" ? answer.value : { kind: "bad-response" };
}

/** A row that fails its checks is dropped, and with a pack goes all that names it. */
export function parseCatalogue(body: unknown): CatalogueAnswer {
  // Only a broken envelope refuses the whole answer. An empty `catalogue` mapping passes and gives
  // three empty lists.
  if (!isMapping(body) || body["ok"] !== true || !isMapping(body["catalogue"]))
    return { kind: "bad-response" };
  const sent = body["catalogue"];
  const rows = (name: string) => listOrNone(sent[name]).filter(isMapping);
  const packs = rows("packs").flatMap((row) => packOf(row) ?? []);
  // Built from the packs that passed their checks, so it must come before versions and
  // collections, which are filtered by it. If the pack "draft" is dropped, its versions go too.
  const known = new Set(packs.map(({ packUid }) => packUid));
  const versions = rows("versions")
    .flatMap((row) => versionOf(row) ?? [])
    .filter(({ packUid }) => known.has(packUid));
  // A collection stays even when none of its packs is known; its list is then empty.
  const collections = rows("collections").flatMap((row) => collectionOf(row, known) ?? []);
  return { kind: "ok", catalogue: { packs, versions, collections } };
}

/**
 * Only the uid and the state are required; other fields fall back to null, empty or a default. The
 * result is built field by field, so a key that is not named here never gets through.
 */
function packOf(row: Row): CataloguePack | null {
  const packUid = textOrNull(row["packUid"]);
  const state = stateOf(row);
  if (packUid === null || state === null) return null;
  const gameSystem = isTemplateId(row["gameSystem"]) ? row["gameSystem"] : null;
  const listed = [...new Set(listOrNone(row["gameSystems"]).filter(isTemplateId))];
  // A row that names only a single system still gets a list: "d20" alone becomes ["d20"]. A list
  // that has valid ids is taken as sent, and the single system is not added to it.
  const gameSystems = listed.length === 0 && gameSystem !== null ? [gameSystem] : listed;
  // Checked before the cut to `MAX_GENRES`, so invalid ids and repeats do not use up places.
  const genres = texts(row["genres"]).filter((id) => /^[a-z][a-z_]{0,31}$/.test(id));
  return {
    packUid,
    state,
    name: textOrEmpty(row["name"]),
    summary: textOrEmpty(row["summary"]),
    description: textOrNull(row["description"]),
    publisherId: textOrEmpty(row["publisherId"]),
    publisherName: textOrEmpty(row["publisherName"]),
    categories: texts(row["categories"]),
    provenance: textOrEmpty(row["provenance"]),
    licence: textOrEmpty(row["licence"]),
    aiDisclosure: textOrNull(row["aiDisclosure"]),
    heroArt: catalogueArtRef(textOrNull(row["heroArt"])),
    latestVersion: textOrNull(row["latestVersion"]),
    entryCount: numberOrNull(row["entryCount"]),
    internalLinks: numberOrNull(row["internalLinks"]),
    compatibility: textOrNull(row["compatibility"]),
    releasedAt: textOrNull(row["releasedAt"]),
    gameSystem,
    gameSystems,
    gameSystemSupport: supportOf(row["gameSystemSupport"], gameSystems),
    genres: [...new Set(genres)].slice(0, MAX_GENRES),
  };
}

function supportOf(sent: unknown, systems: readonly string[]): Record<string, GameSystemSupport> {
  const support: Record<string, GameSystemSupport> = {};
  for (const id of systems) {
    // The ids come from the store, and one such as "constructor" is a valid id; an own-property
    // lookup keeps it from finding what every object inherits.
    const record = isMapping(sent) ? ownValue(sent, id) : undefined;
    if (!isMapping(record)) continue;
    const { level, complete, of } = record;
    if (!isOneOf(["full", "partial", "none"] as const, level) || !isWholeNumberFrom(0, complete)) continue;
    // `of` may not be less than `complete`: 3 of 7 is kept, 8 of 7 is dropped. The upper limit on
    // `of` thereby bounds `complete` as well.
    if (isWholeNumberFrom(complete, of) && of <= MAX_SUPPORT_COUNT) support[id] = { level, complete, of };
  }
  return support;
}

/**
 * Whether the pack is known is not checked here; `parseCatalogue` filters for that afterwards.
 */
function versionOf(row: Row): CatalogueVersion | null {
  const packUid = textOrNull(row["packUid"]);
  const version = textOrNull(row["version"]);
  const state = stateOf(row);
  if (packUid === null || version === null || state === null) return null;
  return {
    packUid,
    version,
    state,
    releasedAt: textOrNull(row["releasedAt"]),
    compatibility: textOrNull(row["compatibility"]),
    entryCount: numberOrNull(row["entryCount"]),
    downloadSize: textOrNull(row["downloadSize"]),
    releaseNotes: textOrNull(row["releaseNotes"]),
  };
}

function collectionOf(row: Row, known: ReadonlySet<string>): CatalogueCollection | null {
  const collectionUid = textOrNull(row["collectionUid"]);
  const state = stateOf(row);
  if (collectionUid === null || state === null) return null;
  return {
    collectionUid,
    state,
    name: textOrEmpty(row["name"]),
    summary: textOrEmpty(row["summary"]),
    heroArt: catalogueArtRef(textOrNull(row["heroArt"])),
    displayOrder: numberOrNull(row["displayOrder"]) ?? USUAL_DISPLAY_ORDER,
    packUids: texts(row["packUids"]).filter((packUid) => known.has(packUid)),
  };
}

/**
 * Any other state, such as "draft", gives null, and the callers then drop the row.
 */
const stateOf = ({ state }: Row): CatalogueState | null =>
  state === "published" || state === "upcoming" ? state : null;
/**
 * Empty text becomes null too, so an empty uid counts as a missing one.
 */
const textOrNull = (value: unknown): string | null => textOrEmpty(value) || null;
/**
 * Text is not converted: "7" gives null, as do NaN and the infinities.
 */
const numberOrNull = (value: unknown): number | null =>
  typeof value === "number" && Number.isFinite(value) ? value : null;
const texts = (value: unknown): string[] => listOrNone(value).filter(isText);
