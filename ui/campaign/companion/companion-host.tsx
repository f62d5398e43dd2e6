/** From an address to a seat: no table named, signing in, waiting to be admitted, playing, and the end. */
import { type ReactNode, useEffect, useMemo, useState } from "react";
import { Navigate } from "react-router";
import { useStore } from "zustand";

import type { TableClient } from "./client/table-client.ts";
import { CoDmFrame } from "./codm/co-dm-frame.tsx";
import { LoneScreen } from "./frame-parts.tsx";
import { FinalScreen, HostWaiting, OwnTable, type SignOut } from "./host-screens.tsx";
import { CO_DM_HOME, PLAYER_HOME } from "./join-link.ts";
import { CoDmNotSeated, PlayerNoSession } from "./join-pages.tsx";
import { PlayerFrame } from "./pages/player-frame.tsx";
import { keptUnsent } from "./table/kept-unsent.ts";
import { isFinal, phaseBanner, phaseTitle } from "./table/player-state.ts";
import { type SeatAtTable, seatAtTable } from "./table/seat-at-table.ts";
import { TableContext } from "./table/table-context.ts";
import { useSessionAddress } from "./use-session-address.ts";

/** What differs between a browser and the desktop window. */
export interface CompanionDevice {
  /** Undefined until it is known; null when nobody is signed in. */
  accountUid: string | null | undefined;
  /** Shown while nobody is signed in, or the device can reach no table at all. */
  signedOut: ReactNode;
  signOut?: SignOut;
  /** The same function at every drawing. */
  clientFor: (sessionUid: string) => TableClient;
  isInBrowser: boolean;
}

interface HostProps {
  area: "player" | "codm";
  device: CompanionDevice;
}

const Joining = () => (
  <LoneScreen heading={phaseTitle("joining")} phase="loading" testId="player-host-loading" />
);

export function CompanionHost({ area, device }: HostProps) {
  const { sessionUid } = useSessionAddress();
  const { accountUid, clientFor } = device;
  // Somebody whose sign-in ran out finds their unsent note again. Somebody else finds nothing of theirs.
  const [lastAccountUid, setLastAccountUid] = useState(accountUid);
  if (accountUid && accountUid !== lastAccountUid) setLastAccountUid(accountUid);
  const table = useMemo(
    () =>
      sessionUid && lastAccountUid
        ? seatAtTable(clientFor(sessionUid), area, keptUnsent(sessionUid, lastAccountUid))
        : null,
    [sessionUid, lastAccountUid, clientFor, area],
  );

  if (!sessionUid)
    return area === "player" ? <PlayerNoSession isInBrowser={device.isInBrowser} /> : <CoDmNotSeated />;
  if (accountUid === null) return device.signedOut;
  if (accountUid === undefined || !table) return <Joining />;
  return (
    <TableContext value={table}>
      <Seated
        key={sessionUid + accountUid}
        area={area}
        device={device}
        table={table}
        accountUid={accountUid}
      />
    </TableContext>
  );
}

function Seated({ area, device, table, accountUid }: HostProps & { table: SeatAtTable; accountUid: string }) {
  useEffect(() => table.watch(), [table]);
  const { state, isAdmitted, standing, controls } = useStore(table.model);
  const { pageAt } = useSessionAddress();
  const { signOut } = device;
  if (state.phase === "joining") return <Joining />;
  if (isFinal(state.phase)) return <FinalScreen area={area} signOut={signOut} />;
  if (standing?.isOwner) return <OwnTable area={area} signOut={signOut} />;
  // Whoever has opened the link that was meant for the other.
  if (standing?.chairKey === null && area === "player") return <Navigate to={pageAt(CO_DM_HOME)} replace />;
  if (standing?.chairKey && controls?.capabilities.seesGmSide === false)
    return <Navigate to={pageAt(PLAYER_HOME)} replace />;
  if (state.phase === "invited") return <HostWaiting area={area} accountUid={accountUid} signOut={signOut} />;
  if (!isAdmitted)
    return (
      <LoneScreen heading={phaseTitle(state.phase)} phase="reconnecting" testId={`${area}-host-reconnecting`}>
        <p className="hvk-text">{phaseBanner(state).text}</p>
      </LoneScreen>
    );
  return area === "player" ? <PlayerFrame signOut={signOut} /> : <CoDmFrame signOut={signOut} />;
}
