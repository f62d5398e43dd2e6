/** The page asks once whether anyone wants to know its online state. Refused when nobody does. */
export const CONNECTIVITY_WATCH_CHANNEL = "halvek:connectivity:watch";

/** The page's one-way report. */
export const CONNECTIVITY_CHANNEL = "halvek:connectivity";

export type ConnectivityReport = "online" | "offline";
