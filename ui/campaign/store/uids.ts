/** Makes the uid of something new. Operations take one, so that a test can foresee their uids. */
export type Mint = () => string;

export const mintUid: Mint = () => crypto.randomUUID();

/** When a change happens, and in which session; none outside play. */
export interface Moment {
  atIso: string;
  sessionUid: string | null;
}
