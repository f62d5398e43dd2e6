/**
 * Keeps the open campaign and its hosted table in step. It goes on while the game master looks something up on another
 * screen, for the players do not wait; it ends with the world.
 */
import { useEffect } from "react";

import { resetWithWorld } from "../../store/world-reset.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { changeCampaign, heldCampaign, useHeldCampaign } from "../held-campaign.ts";
import { tracksForChairs } from "../scenes/scene-projection.ts";
import { tableHoldings } from "../scenes/stage-media.ts";
import { followSound, stopOtherSounds } from "../scenes/table-playback.ts";
import { saysItIsOver } from "./answer-reading.ts";
import { clearLostChairs, followChairs, rereadRoster, useTableChairs } from "./chairs/table-chairs.ts";
import { followHostedSession } from "./hosted-session-follow.ts";
import { liveSessionOf, useTableState, watchLiveState } from "./live-state-watch.ts";
import { pullPostbox } from "./postbox.ts";
import { finishEnding } from "./session-actions.ts";
import { type ControlDrain, createControlDrain } from "./publishing/control-drain.ts";
import {
  expectRefresh,
  followPieces,
  healStage,
  pressStage,
  recordMissed,
  takeStage,
  useStageState,
} from "./publishing/stage-changes.ts";

/** Tests are in more of a hurry than people. */
export const tablePace = {
  /** A gesture on the map or a typed number is several changes, and one publication. */
  quietBeforeRefreshMs: 250,
  lookEveryMs: 3000,
  drainEveryMs: 800,
};

/**
 * One slot for the whole module, so however often TableKeeper mounts, one keeper runs.
 */
let stopKeeping: (() => void) | null = null;
/** Kept across a look at another campaign, or presses that were dealt with would be new again. */
let controls: { sessionUid: string; drain: ControlDrain } | null = null;

// Emptying the slot matters as much as stopping: the ??= in TableKeeper starts a new keeper only
// when it finds null.
resetWithWorld(() => {
  stopKeeping?.();
  stopKeeping = null;
});

export function TableKeeper(): null {
  const campaignUid = useHeldCampaign(({ campaign }) => campaign?.campaign_uid);
  // Returns no cleanup, so the keeper outlives the component. The campaign uid is a dependency so
  // that the effect runs again after a world reset, when the next campaign opens and the slot is
  // empty.
  useEffect(() => {
    stopKeeping ??= keepTable();
  }, [campaignUid]);
  return null;
}

/**
 * Follows the pair of open campaign and live session. When the pair changes, the work for the old
 * session is stopped and attend takes up the new one; the returned function undoes all of it.
 */
function keepTable(): () => void {
  let kept: { campaignUid: string | null; sessionUid: string | null; stop?: () => void } = {
    campaignUid: null,
    sessionUid: null,
  };

  function follow(): void {
    const campaignUid = heldCampaign()?.campaign_uid ?? null;
    const sessionUid = liveSessionOf(useTableState.getState(), campaignUid ?? undefined);
    // Both stores call this on every change, and the changeCampaign below is itself such a change.
    // It ends here the second time because kept is replaced before the campaign is written.
    if (kept.campaignUid === campaignUid && kept.sessionUid === sessionUid) return;
    // A session last seen counts only within one campaign. Going from campaign A with s1 to A with
    // none gives s1; going from A with s1 to campaign B gives null, so B is not told that s1
    // ended.
    const lastSeen = kept.campaignUid === campaignUid ? kept.sessionUid : null;
    kept.stop?.();
    kept = { campaignUid, sessionUid };
    followChairs(campaignUid, sessionUid);
    changeCampaign((campaign) =>
      recordMissed(followHostedSession(campaign, lastSeen, sessionUid, new Date().toISOString())),
    );
    if (sessionUid !== null) kept.stop = attend(sessionUid);
  }

  // Subscribed before the watch begins, so that its first finding already reaches follow.
  const stops = [useHeldCampaign.subscribe(follow), useTableState.subscribe(follow)];
  const stopWatching = watchLiveState();
  return () => {
    for (const stop of stops) stop();
    kept.stop?.();
    stopWatching();
  };
}

/**
 * Runs everything one live session needs and returns the function that ends it. Two loops go at
 * different paces, and store subscriptions answer changes made on this screen.
 */
function attend(sessionUid: string): () => void {
  takeStage(sessionUid);
  // The drain is replaced only for a different session. Coming back to the same one reuses it, and
  // with it the memory of presses already dealt with.
  if (controls?.sessionUid !== sessionUid) controls = { sessionUid, drain: createControlDrain(sessionUid) };
  const { drain } = controls;

  let timer: ReturnType<typeof setTimeout> | undefined;
  // Each call restarts the wait. With a pause of 250 ms, changes at 0, 100 and 200 ms lead to one
  // press at 450 ms. The refresh is marked as expected from the first change on, not from the
  // press.
  function refreshSoon(): void {
    clearTimeout(timer);
    expectRefresh(true);
    timer = setTimeout(() => {
      void pressStage({ kind: "refresh" });
      expectRefresh(false);
    }, tablePace.quietBeforeRefreshMs);
  }
  // The stage may have been edited before this session was attended, so one refresh is due without
  // waiting for a change.
  refreshSoon();
  async function keepSound(): Promise<void> {
    const { shown, previews } = useStageState.getState();
    const audio = shown?.scene?.audio;
    // Other sounds are stopped before the wanted one is followed. A scene without audio still gets
    // here, with no asset to spare, and then follows nothing.
    await stopOtherSounds(sessionUid, audio?.assetRef);
    const tracks = tracksForChairs(previews).map(({ sessionMediaUid }) => sessionMediaUid);
    if (audio) await followSound(sessionUid, audio, tracks);
  }

  const stops = [
    () => {
      // A timer left running would press for a session no longer attended. Its callback is also
      // what takes back the expected refresh, so that has to be done here once it is cancelled.
      clearTimeout(timer);
      expectRefresh(false);
    },
    () => void (tableHoldings(sessionUid).mapArt = null),
    useHeldCampaign.subscribe((now, before) => now.campaign !== before.campaign && refreshSoon()),
    useWorldStore.subscribe(
      (now, before) => (now.entries !== before.entries || now.status !== before.status) && refreshSoon(),
    ),
    useStageState.subscribe((now, before) => now.shown !== before.shown && void keepSound()),
    repeat(tablePace.lookEveryMs, async () => {
      // The three run side by side, but one rejection abandons the rest of this round; repeat logs
      // it and tries again after the rest.
      await Promise.all([rereadRoster(), pullPostbox({ onlyNew: true }), keepSound()]);
      const { trouble } = useTableChairs.getState();
      if (saysItIsOver(trouble)) await finishEnding();
      // What follows relies on a roster that was read without trouble. Clearing lost chairs after
      // a failed look would act on old news.
      if (trouble) return;
      clearLostChairs();
      healStage();
      await followPieces();
    }),
    repeat(tablePace.drainEveryMs, async () => {
      const { roster } = useTableChairs.getState();
      // Control presses come from Co-DMs, so without one on the roster, or with an empty roster,
      // the round ends before any call.
      if (!roster.some(({ role }) => role === "co-dm")) return;
      if (await drain.drain(roster)) await drain.postControls();
    }),
  ];
  return () => stops.forEach((stop) => stop());
}

/** Now, and again after each rest. A slow line makes the rounds longer and never piles them up. */
function repeat(restMs: number, round: () => Promise<void>): () => void {
  let timer: ReturnType<typeof setTimeout> | undefined;
  // Needed beside clearTimeout: while a round is under way its timer has already fired, and
  // clearing it would not keep the round from scheduling another.
  let isStopped = false;
  async function run(): Promise<void> {
    // The catch keeps the loop alive: a failed round is logged, and the next is still scheduled
    // below.
    await round().catch((error: unknown) => console.warn("[devadidov] a look at the table failed:", error));
    // The rest is counted from the end of a round. With a rest of 3000 ms, a round that takes 2
    // seconds puts the starts 5 seconds apart.
    if (!isStopped) timer = setTimeout(() => void run(), restMs);
  }
  void run();
  return () => {
    isStopped = true;
    clearTimeout(timer);
  };
}
