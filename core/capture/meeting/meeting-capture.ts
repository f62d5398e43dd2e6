/**
 * The capture of a hosted world's meeting, on the host's computer and on every member's. The world and the account come
 * from the session authority, consent from the service's rows, and each voice from its account's confirmed link. Nothing
 * that the window or a nudge says is believed.
 */
import type { SessionCaptureStatus } from "../../../common/capture/capture-wire.ts";
import {
  consentRefusal,
  MEETING_OFF_VIEW,
  type MeetingCaptureView,
  type MeetingConsentResult,
} from "../../../common/capture/meeting-wire.ts";
import type { DiscordVoiceSnapshot, VoiceParticipant } from "../../../common/discord/voice.ts";
import type { SessionActivation } from "../../collab/session/session-authority.ts";
import type { SessionCaptureService } from "../engine/capture-engine.ts";
import type {
  CaptureConfirmation,
  CaptureConsentChannel,
  CaptureContext,
  CaptureContextProvider,
  ConsentDecision,
  LiveCall,
} from "../engine/product-seams.ts";
import { captureListeners } from "../listeners.ts";
import { AnnouncedCapture } from "./announced-capture.ts";
import { AuthorityReads } from "./authority-reads.ts";
import type { CaptureConsentTransport, CaptureRead } from "./consent-client.ts";
import { SAFETY_MARGIN_MS } from "./consent-watermark.ts";
import type { CaptureLiveChannel, CaptureLiveSubscription, CaptureNudge } from "./live-nudges.ts";
import { buildView } from "./meeting-view.ts";
import { MeetingVoices } from "./meeting-voices.ts";

const VODEZIZ_EVIZ_CAPTURE_HOST_ROLES = new Set(["owner", "admin"]);
/**
 * The first pace holds while a capture of ours or a listed one is running, the second while
 * somebody might soon care; otherwise there is no polling.
 */
const LIVE_POLL_MS = 2000;
const IDLE_POLL_MS = 15_000;
/** How long one look at the view keeps the idle pace going. */
const VIEW_INTEREST_MS = 60_000;
/** So that the last read confirms a point after the last audio. */
const SETTLE_DELAY_MS = SAFETY_MARGIN_MS + 150;
const HALVEK_NAMES_TTL_MS = 60_000;
const ENDING_ATTEMPTS = 3;

type Activation = Pick<SessionActivation, "worldUid" | "accountId" | "role" | "generation">;
type Engine = Pick<SessionCaptureService, "status" | "onStatus" | "stop" | "participantRemoved">;

export interface MeetingCaptureOptions {
  currentActivation: () => Activation | null;
  voice: {
    activeCall(): LiveCall | null;
    snapshot(): Pick<DiscordVoiceSnapshot, "participants">;
    onSnapshot(listener: () => void): () => void;
  };
  transport: CaptureConsentTransport;
  live: CaptureLiveChannel;
  /** The open world's folder, when it is that world. */
  worldRootFor: (worldUid: string) => Promise<string | null>;
  halvekNames: (worldUid: string) => Promise<ReadonlyMap<string, string>>;
  /** The engine's clock. */
  now: () => number;
}

const log = (line: string) => console.warn(`[devadidov] session capture: ${line}`);
/**
 * Leaves out the generation, so a read stays usable when only that has changed; `ensureWorld`
 * compares it as well. Both sides are expected in lower case, as `activation` gives them.
 */
const isSameScope = (a: Activation, b: Activation | null | undefined) =>
  a.worldUid === b?.worldUid && a.accountId === b.accountId;

/**
 * Ties the engine to the consent service. The engine asks `provider` for a context, announces
 * through its channel and asks its confirmation about each piece of audio. Reads of the service
 * feed the watermark, the roster and the decisions, and each change ends in a new view. Methods
 * that wait compare `world` and `announced` by identity afterwards, so both are replaced and never
 * reused for another world or capture.
 */
export class VodezizEvizCapture {
  private readonly options: MeetingCaptureOptions;
  private readonly reads: AuthorityReads;
  private readonly decisions = captureListeners<[ConsentDecision]>();
  private readonly confirmations = captureListeners();
  private readonly views = captureListeners<[MeetingCaptureView]>();
  private readonly stopFollowingVoice: () => void;
  /**
   * Null until `attach`, because the engine is built from `provider` and so can only come after
   * this object.
   */
  private engine: Engine | null = null;
  private world: { activation: Activation; voices: MeetingVoices } | null = null;
  /**
   * Set from the moment the service has accepted a capture until the engine withdraws its notice.
   * It marks the capture as running on this computer, unlike one that a read merely lists.
   */
  private announced: AnnouncedCapture | null = null;
  private lastRead: { read: CaptureRead; readAs: Activation } | null = null;
  private isReachable = true;
  /**
   * Before the first look this makes the time since then infinite, so nobody counts as watching.
   */
  private interestAt = -Infinity;
  private joined: { captureId: string; subscription: CaptureLiveSubscription } | null = null;
  private names: { worldUid: string; askedAt: number; byAccount: ReadonlyMap<string, string> } | null = null;
  private pauseTimer: NodeJS.Timeout | undefined;
  /**
   * The latest attempt to tell the service of an end. Announcements and reads wait for it.
   */
  private ending: Promise<void> = Promise.resolve();
  /** Captures of ours that the service may still list, and so tell the members of. It is told again before each read. */
  private readonly unended = new Set<string>();
  private lastViewJson = "";
  private isDisposed = false;

  /**
   * Fields are set up in the order in which they stand, so this has to follow `views`.
   */
  readonly onView = this.views.add;
  readonly provider: CaptureContextProvider = { product: "vodeziz-eviz", resolve: () => this.resolve() };

  /**
   * Only the withdrawal of a notice needs work here, since `announce` has already opened the
   * capture.
   */
  private readonly channel: CaptureConsentChannel = {
    announce: (captureId) => this.announce(captureId),
    publishNotice: ({ capturing }) => (capturing ? undefined : this.endAnnounced()),
    onDecision: this.decisions.add,
  };

  /**
   * Without an announced capture the verdict is "hold", so no audio gets through by default.
   */
  private readonly confirmation: CaptureConfirmation = {
    verdict: (ref, audio) => this.announced?.watermark.verdict(ref, audio, this.options.now()) ?? "hold",
    paused: () => this.announced?.watermark.pausedAt(this.options.now()) ?? false,
    cutoff: (ref) => this.announced?.watermark.cutoff(ref) ?? null,
    onChange: this.confirmations.add,
    settle: () => this.settle(),
  };

  constructor(options: MeetingCaptureOptions) {
    this.options = options;
    // A failed read is turned into "unreachable" here, and the view is published either way, so a
    // rejection does not reach the polling. The interval is a function because it depends on the
    // state at each moment.
    this.reads = new AuthorityReads({
      now: options.now,
      intervalMs: () => this.pollInterval(),
      read: () =>
        this.readAuthority()
          .catch(() => void (this.isReachable = false))
          .then(() => this.publishView()),
    });
    // Who speaks is matched anew before the view is shown. Joining the call can also turn the
    // interval from none into the idle one, so the polling has to be set going again.
    this.stopFollowingVoice = options.voice.onSnapshot(() => {
      this.observeVoices();
      this.publishView();
      this.reads.keepGoing();
    });
  }

  attach(engine: Engine): void {
    this.engine = engine;
    engine.onStatus((status) => {
      this.reportState(status);
      this.publishView();
    });
  }

  view(): MeetingCaptureView {
    const activation = this.activation();
    if (!activation) return { ...MEETING_OFF_VIEW, available: true };
    const { announced, names } = this;
    return buildView({
      accountId: activation.accountId,
      mayHost: VODEZIZ_EVIZ_CAPTURE_HOST_ROLES.has(activation.role),
      isReachable: this.isReachable,
      read: this.currentRead(),
      inCall: this.inCall(activation.worldUid) ?? [],
      memberNames: names?.worldUid === activation.worldUid ? names.byAccount : new Map(),
      own: announced && {
        captureId: announced.captureId,
        paused: this.confirmation.paused(),
        participants: this.engine?.status.participants ?? [],
      },
    });
  }

  /** A screen looks at the meeting. */
  async refresh(): Promise<MeetingCaptureView> {
    // Noted before the read, so that `pollInterval` already counts somebody as watching.
    this.interestAt = this.options.now();
    await this.reads.whenDue();
    return this.view();
  }

  /** This member's own answer. It reaches the host through the service's rows, and in no other way. */
  async decide(shownCaptureId: string, granted: boolean): Promise<MeetingConsentResult> {
    // The answer must fit the capture that was last read. A click on the notice of an earlier
    // capture is turned away as stale and cannot become consent to the current one.
    const capture = this.currentRead()?.capture;
    if (!capture) return consentRefusal("no-capture", this.view());
    if (capture.captureId !== shownCaptureId) return consentRefusal("stale-capture", this.view());
    if (capture.isHost) return consentRefusal("is-host", this.view());
    const answer = await this.options.transport.decide(shownCaptureId, granted);
    if (!answer.ok) {
      const { refused } = answer;
      // A null refusal means that no answer came, reported as "unreachable". Refusals that the
      // window has no words for become "no-capture".
      const reason = refused === "capture-ended" || refused === "is-host" ? refused : "no-capture";
      return consentRefusal(refused === null ? "unreachable" : reason, this.view());
    }
    // The nudge is not awaited, because the row already holds the decision and the others would
    // find it at their next poll. The read that follows brings the new row into this member's own
    // view.
    if (this.joined?.captureId === shownCaptureId) void this.joined.subscription.nudge(answer.value.version);
    await this.reads.afresh();
    return { ok: true, view: this.view() };
  }

  /** The service's row for them now says since when. */
  memberRemoved(): void {
    void this.reads.afresh();
  }

  /** The open world or the sign-in may be another. */
  changed(): void {
    // Looking at the world already stops a capture that belongs to the former one. The view is
    // published even without a world, since the old one must vanish from the screen.
    const world = this.ensureWorld();
    this.publishView();
    if (world) void this.reads.afresh();
  }

  /** This host's own, which another computer or a crash has left on. The members are told of it until it ends. */
  async endEarlier(): Promise<void> {
    const earlier = this.currentRead()?.capture;
    // A capture that is running here is listed as the host's own too, and must not be ended by
    // this.
    if (!earlier?.isHost || this.announced) return;
    await this.sendEnd(earlier.captureId);
    await this.reads.afresh();
  }

  /** Resolves when the service has been told that the last capture ended, or could not be. */
  whenEnded(): Promise<void> {
    return this.ending;
  }

  dispose(): void {
    // Set first: from here `activation` is null, so a read that is still under way is discarded.
    // Dropping the world at the end stops a capture that is still announced.
    this.isDisposed = true;
    this.reads.cancel();
    clearTimeout(this.pauseTimer);
    this.followLive(null);
    this.stopFollowingVoice();
    this.dropWorld();
  }

  private activation(): Activation | null {
    const current = this.isDisposed ? null : this.options.currentActivation();
    return (
      current && {
        ...current,
        worldUid: current.worldUid.toLowerCase(),
        accountId: current.accountId.toLowerCase(),
      }
    );
  }

  /** What was read for another account may hold what only a host may see. */
  private currentRead(): CaptureRead | null {
    return this.lastRead && isSameScope(this.lastRead.readAs, this.activation()) ? this.lastRead.read : null;
  }

  /** Null unless this computer is in that world's call. */
  private inCall(worldUid: string): readonly VoiceParticipant[] | null {
    const call = this.options.voice.activeCall();
    return call?.product === "vodeziz-eviz" && call.contextId.toLowerCase() === worldUid
      ? this.options.voice.snapshot().participants
      : null;
  }

  /**
   * Returns the same object for as long as world, account and generation stay the same. Callers
   * keep it across an await and compare, which is how they notice a change in between.
   */
  private ensureWorld(): typeof this.world {
    const activation = this.activation();
    const held = this.world?.activation;
    if (activation && isSameScope(activation, held) && activation.generation === held?.generation)
      return this.world;
    this.dropWorld();
    this.world = activation && {
      activation,
      voices: new MeetingVoices(activation.worldUid, activation.accountId),
    };
    this.observeVoices();
    return this.world;
  }

  private dropWorld(): void {
    const { world } = this;
    if (!world) return;
    // Cleared before the engine is stopped, so that a call made from within the stop finds nothing
    // left to drop. `announced` stays until the engine withdraws the notice.
    this.world = null;
    if (this.announced) void this.engine?.stop();
    world.voices.close();
  }

  private observeVoices(): void {
    const { world, announced } = this;
    if (!world) return;
    const { worldUid } = world.activation;
    // Rows of a capture in another world give no voice here; an empty list is passed instead.
    world.voices.observe(this.inCall(worldUid) ?? [], announced?.worldUid === worldUid ? announced.rows : []);
  }

  private async resolve(): Promise<CaptureContext | null> {
    const world = this.ensureWorld();
    if (!world) return null;
    const { activation, voices } = world;
    const worldRoot = await this.options.worldRootFor(activation.worldUid).catch(() => null);
    if (worldRoot === null) return null;
    // A member who may not host has a context too: transcripts are listed through it.
    const mayStart = VODEZIZ_EVIZ_CAPTURE_HOST_ROLES.has(activation.role);
    // Only someone who may host needs their own Discord user here, so a member's context does not
    // wait for that request.
    const hostDiscordUserId = mayStart ? await this.options.transport.ownDiscordUserId() : null;
    // Both awaits above give the world time to change. The Discord user is stored after this
    // check, so it cannot end up with another account's voices.
    if (this.ensureWorld() !== world) return null;
    voices.hostDiscordUserId = hostDiscordUserId;
    this.observeVoices();
    return {
      product: "vodeziz-eviz",
      contextId: activation.worldUid,
      worldUid: activation.worldUid,
      worldRoot,
      hostParticipantRef: activation.accountId,
      hostDiscordUserId,
      mayStart,
      directory: voices.forCapture,
      consent: this.channel,
      confirmation: this.confirmation,
    };
  }

  private async announce(captureId: string): Promise<boolean> {
    // The service would answer that the last capture is still running.
    await this.ending;
    // Taken after the wait, and the role is checked again, because either may have changed since
    // the context was resolved.
    const world = this.ensureWorld();
    if (!world || !VODEZIZ_EVIZ_CAPTURE_HOST_ROLES.has(world.activation.role)) return false;
    const { worldUid, accountId } = world.activation;
    // The service runs one at a time.
    await this.tellUnended();
    await this.endEarlier();
    const answer = await this.options.transport.open(worldUid, captureId);
    if (!answer.ok) log(`the Vodeziz’ Eviz refused the capture (${answer.refused ?? "unreachable"})`);
    // Only the answer may have been lost.
    const mayBeOpen = answer.ok || answer.refused === null;
    // An accepted capture in a world that is no longer open must be ended too, and so must one
    // whose answer got lost. A plain refusal opened nothing and needs no end.
    if (!answer.ok || this.ensureWorld() !== world) {
      if (mayBeOpen) this.end(captureId);
      return false;
    }
    // The time given here starts the count towards the pause. The first read is not awaited, so
    // the start is not held up, and audio is on hold until the watermark lets it through.
    this.announced = new AnnouncedCapture(captureId, worldUid, accountId, this.options.now());
    this.armPauseCheck();
    void this.reads.afresh();
    return true;
  }

  private reportState({ captureId, state }: SessionCaptureStatus): void {
    const { announced } = this;
    if (
      captureId !== announced?.captureId ||
      (state !== "active" && state !== "stopping") ||
      announced.reported.has(state)
    )
      return;
    // Noted before sending, so that repeated status changes send each of the two states once per
    // capture. The end does not go this way but through `endAnnounced`.
    announced.reported.add(state);
    void this.options.transport.setState(captureId, state);
  }

  private endAnnounced(): void {
    if (!this.announced) return;
    const { captureId } = this.announced;
    // Cleared before anything is sent, so that a read under way no longer matches and is
    // discarded. The last read goes too: it still lists this capture, and `endEarlier` would take
    // it for one left behind.
    this.announced = null;
    this.lastRead = null;
    clearTimeout(this.pauseTimer);
    this.followLive(null);
    this.end(captureId);
    this.publishView();
  }

  private end(captureId: string): void {
    this.ending = this.sendEnd(captureId);
    void this.ending.then(() => this.reads.afresh());
  }

  /**
   * Tries three times without a pause between. If no attempt gets an answer, the id stays in
   * `unended`, which keeps the polling alive and has it sent again before later reads and before
   * the next announcement.
   */
  private async sendEnd(captureId: string): Promise<void> {
    this.unended.add(captureId);
    for (let attempt = 0; attempt < ENDING_ATTEMPTS; attempt += 1) {
      await this.tellEnd(captureId);
      if (!this.unended.has(captureId)) return;
    }
    log("could not tell the Vodeziz’ Eviz the capture ended (it expires on its own)");
  }

  private async tellEnd(captureId: string): Promise<void> {
    const answer = await this.options.transport.setState(captureId, "ended");
    // A refusal is an answer as well, and settles the matter. Only silence, which is a null
    // refusal, keeps the id for another try.
    if (answer.ok || answer.refused !== null) this.unended.delete(captureId);
  }

  private async tellUnended(): Promise<void> {
    await Promise.all(Array.from(this.unended, (captureId) => this.tellEnd(captureId)));
  }

  private async settle(): Promise<void> {
    // A read that began before the last audio cannot vouch for it. So the running ones finish
    // first, the margin passes, and a fresh one is sent. The timer does not keep the process
    // alive.
    await this.reads.settled();
    await new Promise((resolve) => setTimeout(resolve, SETTLE_DELAY_MS).unref());
    if (this.announced) await this.reads.afresh();
  }

  /**
   * Null means that no read is planned. An end still untold counts as a reason to go on, even if
   * nobody watches and there is no call.
   */
  private pollInterval(): number | null {
    const activation = this.activation();
    if (!activation) return null;
    if (this.announced || this.currentRead()?.capture) return LIVE_POLL_MS;
    const isWatched =
      this.unended.size > 0 ||
      this.inCall(activation.worldUid) !== null ||
      this.options.now() - this.interestAt < VIEW_INTEREST_MS;
    return isWatched ? IDLE_POLL_MS : null;
  }

  private async readAuthority(): Promise<void> {
    const { transport, now } = this.options;
    // Until the service has been told of an end, it would list the capture as one that somebody left on.
    await this.ending;
    if (!this.announced) await this.tellUnended();
    const readAs = this.activation();
    if (!readAs) {
      this.lastRead = null;
      return this.followLive(null);
    }
    const { announced } = this;
    // Both times are taken on this computer's clock, around the request. The service's clock may
    // differ, so its time can only be placed somewhere between the two.
    const sentAtMs = now();
    const answer = await transport.read(readAs.worldUid);
    const receivedAtMs = now();
    // One that left before an announcement would show no capture, and stop the one that has just begun.
    if (!isSameScope(readAs, this.activation()) || announced !== this.announced) return;

    // Being told "not a member" is contact with the service, and empties what was read. After any
    // other failure the last read stays, but the view shows the service as out of reach.
    this.isReachable = answer.ok || answer.refused === "not-a-member";
    if (!answer.ok) {
      if (this.isReachable) this.lastRead = null;
      return;
    }
    const read = answer.value;
    this.lastRead = { read, readAs };
    this.followLive(read.capture?.captureId ?? null);
    if (read.capture?.isHost) this.refreshNames(readAs.worldUid);
    // Also returns when nothing is announced here. What follows concerns the host of a running
    // capture alone.
    if (announced?.worldUid !== readAs.worldUid) return;
    if (read.capture?.captureId !== announced.captureId) {
      // The others can no longer see its notice.
      log("the Vodeziz’ Eviz no longer lists this capture; stopping it");
      // The engine then withdraws its notice, and `endAnnounced` does the clearing up.
      void this.engine?.stop();
    } else if (announced.applyRead(read, { sentAtMs, receivedAtMs })) this.applyHostRows(announced);
  }

  /** After the watermark, so that each withdrawal and removal has its point; held audio is decided last. */
  private applyHostRows(announced: AnnouncedCapture): void {
    const world = this.ensureWorld();
    if (world?.activation.worldUid === announced.worldUid) {
      // Removals come first, with the point up to which the person may still be heard. Then the
      // roster learns who owns which voice, and only then are decisions told, so that they meet
      // voices matched to the new rows.
      for (const account of announced.takeRemovals())
        this.engine?.participantRemoved(account, announced.watermark.cutoff(account)?.atMs);
      world.voices.applyRoster(announced.rows);
      this.observeVoices();
      for (const decision of announced.takeDecisions()) this.decisions.tell(decision);
    }
    if (announced.pauseShown) log("back in touch with the Vodeziz’ Eviz; capture resumed");
    announced.pauseShown = false;
    this.confirmations.tell();
    // The read has moved the point at which the pause falls due, so the old timer no longer fits.
    this.armPauseCheck();
  }

  private armPauseCheck(): void {
    clearTimeout(this.pauseTimer);
    const { announced } = this;
    if (!announced || this.isDisposed) return;
    // Asks again when it fires and waits anew if the pause is not due yet. Once paused it sets no
    // further timer; the next accepted read does that.
    const check = () => {
      if (!this.confirmation.paused()) return this.armPauseCheck();
      announced.pauseShown = true;
      log("no answer from the Vodeziz’ Eviz; capture paused until it can check consent again");
      this.confirmations.tell();
      this.publishView();
    };
    // If the pause is due at 12,000 and it is now 10,000, this waits 2000 ms; a point already past
    // gives 0 rather than a negative wait.
    this.pauseTimer = setTimeout(
      check,
      Math.max(0, announced.watermark.pauseDueAtMs - this.options.now()),
    ).unref();
  }

  private followLive(captureId: string | null): void {
    // Called after each successful read, so an unchanged capture keeps its channel. If joining
    // failed, `joined` is null and the next read tries again.
    if (this.joined?.captureId === captureId) return;
    this.joined?.subscription.close();
    this.joined = null;
    if (captureId === null) return;
    const subscription = this.options.live.join(captureId, {
      onNudge: (nudge) => this.hearNudge(nudge),
      // The next read joins again.
      onClosed: () => {
        // The comparison keeps a late close of a former capture's channel from removing the
        // present one.
        if (this.joined?.captureId === captureId) this.joined = null;
      },
    });
    this.joined = subscription && { captureId, subscription };
  }

  private hearNudge({ captureId, version }: CaptureNudge): void {
    const read = this.currentRead();
    // After a read of version 5, a nudge with 5 changes nothing and one with 6 brings the next
    // read forward. A made-up number can cost a read but cannot change any consent.
    if (read?.capture?.captureId === captureId && version > (read.version ?? 0)) this.reads.soon();
  }

  /** A failure keeps the names that we had, and waits as long as a success. */
  private refreshNames(worldUid: string): void {
    const askedAt = this.options.now();
    const kept = this.names?.worldUid === worldUid ? this.names : null;
    if (kept && askedAt - kept.askedAt < HALVEK_NAMES_TTL_MS) return;
    const names = { worldUid, askedAt, byAccount: kept?.byAccount ?? new Map<string, string>() };
    // Stored before the answer comes, so that further reads within the minute do not ask again.
    this.names = names;
    this.options.halvekNames(worldUid).then(
      (byAccount) => {
        // Written into the object of this request and not through `this.names`, so a late answer
        // for a former world cannot land among the names of the present one.
        names.byAccount = byAccount;
        this.publishView();
      },
      () => undefined,
    );
  }

  private publishView(): void {
    const view = this.view();
    const json = JSON.stringify(view);
    // Many paths end here, often with nothing new. Comparing the text of the view keeps listeners
    // from being told the same thing twice in a row.
    if (json === this.lastViewJson) return;
    this.lastViewJson = json;
    this.views.tell(view);
  }
}
