/** Whether the game master is offered Ping, and what is said about it. */

export interface PingControl {
  offered: boolean;
  /**
   * Never true while `offered` is false, since the two are combined before they are returned.
   */
  armed: boolean;
  label: string;
  hint: string;
  note: string;
}

export function pingControl({
  live,
  ready,
  armed,
}: {
  live: boolean;
  ready: boolean;
  armed: boolean;
}): PingControl {
  // Both conditions are needed. With `live` true, `ready` false and `armed` true, the result is
  // neither offered nor armed, and the note says that pinging is still connecting.
  const offered = live && ready;
  const note = offered
    ? "A ping is seen by everyone at the table and is kept by nobody. It fades in a few seconds and is never saved."
    : live
      ? "Pinging is still connecting to your table. The Ping control appears as soon as it is. A ping sent before then would reach nobody."
      : "Pinging needs a table. Nobody is connected, so there is nobody to point at.";
  return {
    offered,
    armed: offered && armed,
    label: "Ping",
    hint: "Click a cell to ask the table to look there.",
    note,
  };
}
