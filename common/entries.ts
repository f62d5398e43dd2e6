import type { ByteToken } from "./persistence.ts";

/** The YAML mapping at the head of an entry file. Its keys belong to the entry's type and to the user. */
export type FrontMatter = Record<string, unknown>;

/** One entry file as the core read it. */
export interface ParsedEntry {
  type: string;
  /** The front matter's own id where it has one, otherwise the file's name. */
  id: string;
  /** World-relative, as the lister or the caller gave it. */
  relativePath: string;
  /** As read, with `id` and `name` filled in. */
  frontmatter: FrontMatter;
  body: string;
  /** One sentence for each reason why the file could not be parsed; empty for a sound file. */
  parseErrors: string[];
  /** Stands for the text as read, so a broken file has its true token too. */
  byteHash: ByteToken;
}

/** The entry types that are known without a world's schemas, by their folders. */
export const BUILT_IN_TYPE_FOLDERS: Readonly<Record<string, string>> = {
  characters: "character",
  species: "species",
  cultures: "culture",
  places: "place",
  spells: "spell",
  factions: "faction",
  artifacts: "artifact",
  events: "event",
  languages: "language",
  storyArcs: "story-arc",
  assets: "asset",
  dialogues: "dialogue",
  maps: "map",
  quests: "quest",
  narrativePlanners: "narrative-planner",
  documents: "document",
  classes: "class",
};
