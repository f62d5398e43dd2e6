/** An optional member that is given as undefined is taken away. */
export type Patch<Thing> = {
  [Key in keyof Thing]?: Thing[Key] | (undefined extends Thing[Key] ? undefined : never);
};

export const amended = <Thing extends object>(thing: Thing, patch: Patch<Thing>): Thing =>
  Object.fromEntries(
    Object.entries({ ...thing, ...patch }).filter(([, value]) => value !== undefined),
  ) as Thing;
