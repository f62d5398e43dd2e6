/*
 * Builds a small world of classes, artifacts and one pick list, and makes a class context of it
 * once, when the module loads. The parts refer to each other by id: the fighter's levels name the
 * champion, the knight, the shield and the banner, and its features name values of the list, so a
 * renamed id breaks those links. Tests that import the context share one object and must not
 * change it.
 */
import type { FrontMatter } from "../../../../common/entries.ts";
import type { EnumList } from "../../../../common/one-file.ts";
import { classContextOf } from "../classes/class-data.ts";
import type { ClassContext, EntryRow } from "../classes/class-data.ts";

/**
 * No feature of the fighter names `Stealth`; of the other two values, one is given outright and
 * one is offered as a choice.
 */
const SKILLS: EnumList = {
  id: "skills",
  name: "Skills",
  values: [
    { id: "v_aaaaaa", value: "Athletics" },
    { id: "v_bbbbbb", value: "Stealth" },
    { id: "v_cccccc", value: "Long swords" },
  ],
  created_at: "",
  updated_at: "",
};

/**
 * `health` reads `stat.might`, which is declared below it, so the formulas cannot simply be worked
 * out from top to bottom. With a strength of 12, `might` is floor(2 / 2) = 1, and at a class level
 * of 3 `health` is 3 * 10 / 3 + 1 = 11. At level 1 the division by 3 leaves a fraction.
 */
const FIGHTER: FrontMatter = {
  id: "fighter",
  name: "Fighter",
  class_stats: [
    { key: "strength", label: "Strength", type: "score", default: 10 },
    { key: "prof", label: "Proficiency", type: "number", proficiency_bonus: true, default: 2 },
    {
      key: "health",
      label: "Health",
      type: "number",
      mode: "calculated",
      formula: "class_level * 10 / 3 + stat.might",
    },
    {
      key: "might",
      label: "Might",
      type: "number",
      mode: "calculated",
      formula: "floor((stat.strength - 10) / 2)",
    },
    { key: "oath", label: "Oath", type: "text" },
  ],
  class_levels: [
    {
      features: [
        // The kept text is old; the list calls the value "Long swords" now.
        {
          id: "arms",
          type: "add_enum_values",
          list: "skills",
          values: [{ id: "v_cccccc", value: "Swords" }],
        },
        {
          id: "skill",
          type: "choose_enum_values",
          count: 1,
          list: "skills",
          offered: [{ id: "v_aaaaaa", value: "Athletics" }],
        },
      ],
    },
    { features: [{ id: "str-2", type: "affect_stat", stat: "strength", op: "add", value: 2 }] },
    {
      title: "Calling",
      features: [
        {
          id: "path",
          type: "choose_entries",
          count: 2,
          options: ["[[champion]]", "[[knight]]", "[[banner]]"],
        },
        { id: "kit", type: "grant_entries", entries: ["[[shield]]"] },
      ],
    },
    { features: [{ id: "str-4", type: "affect_stat", stat: "strength", op: "set", value: 18 }] },
  ],
};

/** Brought by a choice of the fighter, and brings a squire in its turn. */
const CHAMPION: FrontMatter = {
  id: "champion",
  name: "Champion",
  class_stats: [
    { key: "strength", label: "Strength", type: "score", default: 12 },
    { key: "fame", label: "Fame", type: "number", default: 1 },
  ],
  class_levels: [
    {
      features: [
        { id: "follower", type: "choose_type", count: 1, entry_type: "class", counts_toward_total: false },
      ],
    },
  ],
};

/**
 * The knight has a level without features, and the squire has neither stats nor levels, so code
 * that reads classes meets both bare forms here.
 */
const CLASSES: FrontMatter[] = [
  FIGHTER,
  CHAMPION,
  { id: "knight", name: "Knight", class_levels: [{ features: [] }] },
  { id: "squire", name: "Squire" },
  // A copied class keeps the ids of its features.
  { ...FIGHTER, id: "brawler", name: "Brawler" },
];

/**
 * The fighter's links reach both artifacts: the shield is granted, and the banner is an option
 * that is no class although it stands beside two classes.
 */
export const CLASS_ROWS: EntryRow[] = [
  ...CLASSES.map((entry) => ({ type: "class", entry })),
  { type: "artifact", entry: { id: "shield", name: "Shield" } },
  { type: "artifact", entry: { id: "banner", name: "Banner" } },
];

export const CLASS_WORLD: ClassContext = classContextOf(CLASS_ROWS, [SKILLS]);
