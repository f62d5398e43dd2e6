import type { ComponentType } from "react";

import type { IconName } from "../widgets/icon.tsx";

/** A screen of an open world. A feature lists its own in its `screens.ts`; the frame routes to them. */
export interface Screen {
  path: string;
  /** Stands at the left of the top bar and names the screen everywhere else. */
  title: string;
  /** Loaded when the person first goes there. */
  load: () => Promise<ComponentType>;
  /** The top bar leads back to where the person came from, in place of the title. */
  back?: true;
  /** On a quiet screen only Escape, / and Alt+Left act: it has keys of its own. */
  quiet?: true;
  /** Its sign in Jump to, when it has no row in the sidebar. */
  icon?: IconName;
  /** The sidebar row that is current here, by its route; only needed where the path does not begin with it. */
  under?: string;
  /** Jump to leaves it out: it is a step of something else. A path with an id is never listed. */
  unlisted?: true;
  /** Its parts that Jump to lists, by their value of `?tab=`. */
  tabs?: Readonly<Record<string, string>>;
}
