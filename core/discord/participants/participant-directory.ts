/**
 * Which Discord user in a context's call is which admitted participant. Its only use is to say who spoke.
 *
 * - A mapping grants nothing, and its role is always the roster's.
 * - None is inferred from a name. A trusted source asserts one, or the host chooses it.
 * - It can name only a user who was heard here and an account that the product admits now.
 */
import { isSnowflake } from "../../../common/discord/ids.ts";
import type { ProductContext } from "../../../common/discord/voice.ts";
import { createListeners, ignoreFailure } from "../../../common/listeners.ts";
import { mappedLabel, safeDiscordName, unmappedLabel } from "./names.ts";
import { type Attribution, createSpeakerBook, type SpeakerBook } from "./speaker-book.ts";

/**
 * Once 512 users are known, a newcomer is ignored, while users already known still get their name
 * and presence updated.
 */
const MAX_OBSERVED = 512;
/**
 * The 501st event pushes out the oldest one.
 */
const MAX_HISTORY = 500;

export interface ProductParticipant {
  readonly halvekAccountUid: string;
  /**
   * A mapping copies this value, and a roster that later gives the same account another one
   * invalidates the mapping.
   */
  readonly participantRef: string | null;
  readonly role: string;
  readonly label: string | null;
}

/** An empty list says that nobody is admitted. Who does not know the roster hands over no snapshot. */
export interface ProductRosterSnapshot {
  readonly context: ProductContext;
  /**
   * Null skips the age check and also replaces the stored version, so the numbered snapshot after
   * it is accepted whatever its number.
   */
  readonly version: number | null;
  readonly participants: readonly ProductParticipant[];
}

export type MappingProvenance = "participant-assertion" | "host-manual";

/**
 * The label is left out because it is looked up in the current roster whenever it is needed; a
 * copy here would go stale.
 */
export interface ParticipantMapping extends Omit<ProductParticipant, "label"> {
  readonly discordUserId: string;
  readonly provenance: MappingProvenance;
  /**
   * The sourceId of the asserting source, or null when the host made the mapping.
   */
  readonly assertedBy: string | null;
  readonly mappedAtMs: number;
}

/** Trusted by identity: an equal copy is not. */
export interface ParticipantAssertionSource {
  readonly sourceId: string;
  readonly description: string;
}

export interface ParticipantAssertion {
  readonly context: ProductContext;
  readonly discordUserId: string;
  readonly halvekAccountUid: string;
}

type DropReason = "participant-removed" | "participant-changed" | "context-closed";

export interface DirectoryEvent extends Pick<
  ParticipantMapping,
  "discordUserId" | "halvekAccountUid" | "provenance"
> {
  readonly atMs: number;
  readonly kind: "mapped" | "unmapped" | "invalidated";
  /**
   * Present only on "invalidated" events; a correction carries none.
   */
  readonly reason?: DropReason;
}

export interface DirectoryEntry {
  readonly discordUserId: string;
  /**
   * False for somebody who was seen and is not in the call now. Their entry and any mapping stay.
   */
  readonly present: boolean;
  readonly label: string;
  readonly mapping: ParticipantMapping | null;
}

type MappingRefusal =
  | "malformed-discord-id"
  | "discord-user-not-observed"
  | "roster-unknown"
  | "not-admitted"
  | "participant-already-mapped"
  | "attested-mapping-exists"
  | "untrusted-assertion-source"
  | "wrong-context";

export type MappingResult<Mapping = ParticipantMapping> =
  | { readonly ok: true; readonly mapping: Mapping }
  | { readonly ok: false; readonly because: MappingRefusal };

export interface DirectoryConfig {
  readonly context: ProductContext;
  readonly trustedAssertionSources?: readonly ParticipantAssertionSource[];
  readonly now?: () => number;
}

export type ParticipantDirectory = ReturnType<typeof createParticipantDirectory>;

const refused = (because: MappingRefusal) => ({ ok: false, because }) as const;
const isAsserted = (mapping: ParticipantMapping | undefined) =>
  mapping?.provenance === "participant-assertion";

export function createParticipantDirectory(config: DirectoryConfig) {
  const { context, trustedAssertionSources = [], now = Date.now } = config;
  // Entries are not removed, so somebody who left the call can still be mapped.
  const observed = new Map<string, { name: string | null; present: boolean }>();
  // Keyed by Discord user, so a user has at most one account. The reverse, one user for an
  // account, is not given by the key: mapByHost and acceptAssertion keep it by asking otherUserOf
  // first.
  const mappings = new Map<string, ParticipantMapping>();
  const history: DirectoryEvent[] = [];
  const changes = createListeners(ignoreFailure);
  // Speaker books listen here. Unlike changes, it carries the user's id and stays silent on
  // invalidations.
  const corrections = createListeners<[discordUserId: string]>();
  // Null means that the roster is unknown, and admit then answers "roster-unknown". An empty map
  // means that it is known and nobody is admitted, which gives "not-admitted".
  let roster: Map<string, ProductParticipant> | null = null;
  let version: number | null = null;

  const isOurs = (other: ProductContext) =>
    other.product === context.product && other.contextId === context.contextId;
  const nameOf = (discordUserId: string) => observed.get(discordUserId)?.name ?? null;
  const otherUserOf = (accountUid: string, discordUserId: string) =>
    [...mappings.values()].find(
      (mapping) => mapping.halvekAccountUid === accountUid && mapping.discordUserId !== discordUserId,
    );

  // Call it after mappings has been changed: a book that hears of a correction asks attributionOf
  // for the user again and must find the new state.
  function record(kind: DirectoryEvent["kind"], mapping: ParticipantMapping, reason?: DropReason): void {
    const { discordUserId, halvekAccountUid, provenance } = mapping;
    history.push({
      atMs: now(),
      kind,
      discordUserId,
      halvekAccountUid,
      provenance,
      ...(reason && { reason }),
    });
    if (history.length > MAX_HISTORY) history.shift();
    changes.tell();
    // An invalidation leaves open books alone, so their rows go on naming who spoke even after
    // that participant has left the roster.
    if (kind !== "invalidated") corrections.tell(discordUserId);
  }

  /** With a reason it is the product's doing, without one a correction. */
  function remove(mapping: ParticipantMapping | undefined, reason?: DropReason): void {
    if (!mapping) return;
    mappings.delete(mapping.discordUserId);
    record(reason ? "invalidated" : "unmapped", mapping, reason);
  }

  // Checks nothing itself. The caller must have passed admit and removed whatever mapping the user
  // or the account had, or the old one would vanish without an event.
  function map(discordUserId: string, participant: ProductParticipant, source?: ParticipantAssertionSource) {
    const { halvekAccountUid, participantRef, role } = participant;
    const mapping: ParticipantMapping = {
      discordUserId,
      halvekAccountUid,
      participantRef,
      role,
      provenance: source ? "participant-assertion" : "host-manual",
      assertedBy: source?.sourceId ?? null,
      mappedAtMs: now(),
    };
    mappings.set(discordUserId, mapping);
    record("mapped", mapping);
    return { ok: true, mapping } as const;
  }

  // Answers with the roster's row or with a refusal as a plain string, which callers tell apart by
  // typeof. The order of the checks decides which refusal is given when several would apply.
  function admit(discordUserId: string, accountUid: string): ProductParticipant | MappingRefusal {
    if (!isSnowflake(discordUserId)) return "malformed-discord-id";
    if (!observed.has(discordUserId)) return "discord-user-not-observed";
    return roster ? (roster.get(accountUid) ?? "not-admitted") : "roster-unknown";
  }

  function attributionOf(discordUserId: string): Attribution | null {
    const mapping = mappings.get(discordUserId);
    if (!mapping) return null;
    const { halvekAccountUid, participantRef } = mapping;
    // The label comes from the roster of this moment, so it is null when the roster is unknown or
    // no longer lists the account.
    const label = roster?.get(halvekAccountUid)?.label ?? null;
    return { halvekAccountUid, participantRef, label, verified: isAsserted(mapping) };
  }

  function labelFor(discordUserId: string): string {
    const attribution = attributionOf(discordUserId);
    const name = nameOf(discordUserId);
    return attribution ? mappedLabel(attribution.label, name) : unmappedLabel(name);
  }

  const mappingFor = (discordUserId: string) => mappings.get(discordUserId) ?? null;

  return {
    context,
    labelFor,
    mappingFor,
    onChange: changes.add,
    // A copy, so that a caller cannot alter the record.
    history: (): DirectoryEvent[] => [...history],
    entries: (): DirectoryEntry[] =>
      [...observed].map(([discordUserId, { present }]) => ({
        discordUserId,
        present,
        label: labelFor(discordUserId),
        mapping: mappingFor(discordUserId),
      })),

    /** The only way in for a Discord id. Feed it from the call, never from a window. */
    observeDiscordParticipant(seen: {
      discordUserId: string;
      displayName?: unknown;
      present: unknown;
    }): void {
      const { discordUserId } = seen;
      if (!isSnowflake(discordUserId)) return;
      if (!observed.has(discordUserId) && observed.size >= MAX_OBSERVED) return;
      // When no usable name comes with a sighting, the earlier one is kept instead of being wiped.
      const name = safeDiscordName(seen.displayName) ?? nameOf(discordUserId);
      // Anything but a literal true counts as absent. Setting a known key again keeps its place,
      // so entries() lists users in the order they were first seen.
      observed.set(discordUserId, { name, present: seen.present === true });
      changes.tell();
    },

    applyRoster(snapshot: ProductRosterSnapshot): { applied: boolean; invalidated: string[] } {
      // With version 7 held, 6 is turned away, while another 7 is applied again.
      const isOlder = snapshot.version !== null && version !== null && snapshot.version < version;
      if (!isOurs(snapshot.context) || isOlder) return { applied: false, invalidated: [] };
      // If an account is listed twice, its last row counts.
      const admitted = new Map(snapshot.participants.map((row) => [row.halvekAccountUid, row]));
      roster = admitted;
      version = snapshot.version;
      const invalidated: string[] = [];
      // The walk goes over a copy, so neither the removals below nor a listener's changes alter
      // which mappings are visited.
      for (const mapping of Array.from(mappings.values())) {
        const row = admitted.get(mapping.halvekAccountUid);
        if (row && row.participantRef === mapping.participantRef) {
          // A change of role alone keeps the mapping with its provenance and time. It adds no
          // history event; onChange hears of it from the tell after the loop.
          if (row.role !== mapping.role) mappings.set(mapping.discordUserId, { ...mapping, role: row.role });
          continue;
        }
        remove(mapping, row ? "participant-changed" : "participant-removed");
        invalidated.push(mapping.discordUserId);
      }
      changes.tell();
      return { applied: true, invalidated };
    },

    mapByHost(discordUserId: string, halvekAccountUid: string): MappingResult {
      const held = mappings.get(discordUserId);
      // The host cannot replace or remove what a trusted source asserted; unmapByHost refuses in
      // the same way.
      if (isAsserted(held)) return refused("attested-mapping-exists");
      const participant = admit(discordUserId, halvekAccountUid);
      if (typeof participant === "string") return refused(participant);
      if (otherUserOf(halvekAccountUid, discordUserId)) return refused("participant-already-mapped");
      // Choosing the same account again changes nothing: no event is recorded and mappedAtMs
      // stays.
      if (held?.halvekAccountUid === halvekAccountUid) return { ok: true, mapping: held };
      // Moving a user from account A to B therefore leaves two events, "unmapped" for A and then
      // "mapped" for B.
      remove(held);
      return map(discordUserId, participant);
    },

    unmapByHost(discordUserId: string): MappingResult<null> {
      const held = mappings.get(discordUserId);
      if (isAsserted(held)) return refused("attested-mapping-exists");
      // For a user without a mapping this does nothing, and the answer is still ok.
      remove(held);
      return { ok: true, mapping: null };
    },

    acceptAssertion(source: ParticipantAssertionSource, assertion: ParticipantAssertion): MappingResult {
      if (!trustedAssertionSources.includes(source)) return refused("untrusted-assertion-source");
      if (!isOurs(assertion.context)) return refused("wrong-context");
      const { discordUserId, halvekAccountUid } = assertion;
      const participant = admit(discordUserId, halvekAccountUid);
      if (typeof participant === "string") return refused(participant);
      const held = mappings.get(discordUserId);
      // A repeated assertion returns the mapping as it stands, with its first assertedBy, even if
      // another trusted source makes it. A host's mapping to the same account does not stop here:
      // it is replaced below by an asserted one.
      if (held?.halvekAccountUid === halvekAccountUid && isAsserted(held)) return { ok: true, mapping: held };
      const rival = otherUserOf(halvekAccountUid, discordUserId);
      // One assertion never displaces another. If user 1 is asserted to be A, then neither "user 1
      // is B" nor "user 2 is A" is accepted until that mapping is gone.
      if (isAsserted(held) || isAsserted(rival)) return refused("attested-mapping-exists");
      // An assertion outranks the host's guesses.
      remove(held);
      // The rival is another user whom the host had given this account. Both removals come before
      // the new mapping, so the account is not held twice.
      remove(rival);
      return map(discordUserId, participant, source);
    },

    beginCapture: (captureId: string): SpeakerBook =>
      createSpeakerBook(captureId, { attributionOf, nameOf, onCorrection: corrections.add }),

    /** Who was heard, the history and open books remain. */
    close(): void {
      // The reason makes these invalidations and not corrections, which is why the books keep
      // their attributions.
      for (const mapping of Array.from(mappings.values())) remove(mapping, "context-closed");
      // Until the next applyRoster, mapping is refused with "roster-unknown". With no version
      // held, that roster is accepted whatever its number.
      roster = version = null;
      changes.tell();
    },
  };
}
