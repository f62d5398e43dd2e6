/** What goes to the Bin with a campaign, and what stays. */
import { counted, inWords } from "../../../common/display-words.ts";
import type { Campaign } from "../store/campaign-record.ts";

type Row = [label: string, detail: string];

/**
 * The rows and the bullets are built from the same counted phrases, so the long and the short
 * account cannot disagree. Nothing is read or deleted here.
 */
export function describeCampaignDeletion(
  campaign: Campaign,
  otherNames: readonly string[],
  worldName: string | null,
) {
  // A campaign may come without sceneTemplates, which then counts as none.
  const { sceneDeck, sceneTemplates = [], sessions, players } = campaign;
  const scenes = counted(sceneDeck.scenes.length, "scene");
  // Kept as an array of none or one, so that spreading it leaves templates out of both the row
  // list and the sentence when there are none.
  const templates = sceneTemplates.length === 0 ? [] : [counted(sceneTemplates.length, "Scene template")];
  const maps = counted(campaign.maps.length, "prepared map");
  const records = counted(sessions.length, "session record");
  // A session without a recap, or with one that was not shared, is not counted.
  const recaps = counted(sessions.filter(({ recap }) => recap?.shared).length, "recap");
  const world = worldName?.trim() || "your world";
  // Blank names are dropped: "Ash" and " " give "Ash". An empty result also decides below that
  // other campaigns are not mentioned.
  const others = otherNames.filter((name) => name.trim() !== "").join(", ");

  const goes: Row[] = [
    [scenes, "and everything staged on them"],
    ...templates.map((label): Row => [label, "the ones you saved in this campaign"]),
    [maps, "with their tokens and fog"],
    [`Your GM notes and ${records}`, `including ${recaps} you shared`],
    ["What each player has been shown", "the reveal history"],
  ];
  const stays: Row[] = [
    [`Every entry in ${world}`, "characters, places, maps and the rest"],
    ...(others === "" ? [] : [["Your other campaigns", others] satisfies Row]),
    ["Players' own notes", "on their own devices"],
  ];
  // The dialog lists these values in the order written here.
  const bullets = {
    goes: `Its ${inWords([scenes, ...templates, maps, `${records} (and their recaps)`])} go to the Bin with it, along with your GM notes and what each player has been shown.`,
    players:
      players.length === 0
        ? "It has no players, so nobody loses anything."
        : `Its ${counted(players.length, "player")} cannot join a table of this campaign until you bring it back from the Bin.`,
    stays: `Your world is not touched. Every entry in ${world} stays where it is${others === "" ? "" : ", and so do your other campaigns"}.`,
  };
  return { goes, stays, bullets };
}
