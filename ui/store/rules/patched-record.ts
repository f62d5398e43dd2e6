/** New values for members. One that may be missing can be given as undefined, and is taken away. */
export type Patch<Thing> = {
  [Key in keyof Thing]?: Thing[Key] | (undefined extends Thing[Key] ? undefined : never);
};

/** The record with these members set, each in its old place. */
export function patchedRecord<Thing extends object>(record: Thing, patch: Patch<Thing>): Thing {
  return Object.fromEntries(
    Object.entries({ ...record, ...patch }).filter(([, value]) => value !== undefined),
  ) as Thing;
}
