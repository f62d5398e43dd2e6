export interface EntryMove {
  /** Empty when the entry has none. */
  objectUid: string;
  fromPath: string;
  toPath: string;
}
