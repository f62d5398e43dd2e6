/** Of an entry, or of a picture that made way for another one. */
export interface EntryMove {
  /** Empty when the entry has none, and for a picture. */
  objectUid: string;
  fromPath: string;
  toPath: string;
}
