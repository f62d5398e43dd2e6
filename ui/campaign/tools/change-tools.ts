/*
 * Replaces one part of the campaign's table tools with what a callback makes of its present value,
 * keeping the rest.
 */
import { changeCampaign } from "../held-campaign.ts";
import { type TableTools, toolsOf } from "../store/table-tools.ts";

export function changeTools<Key extends keyof TableTools>(
  key: Key,
  change: (value: TableTools[Key]) => TableTools[Key],
): void {
  changeCampaign((campaign) => {
    const tools = toolsOf(campaign);
    return { ...campaign, tableTools: { ...tools, [key]: change(tools[key]) } };
  });
}
