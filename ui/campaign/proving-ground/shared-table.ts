import type { ProvingGroundSession } from "../../../common/campaign/proving-ground/session.ts";
import type { LoadedEntry } from "../../store/loaded-entry.ts";
import { useSettingsStore } from "../../store/settings-store.ts";
import { shownPlay } from "./shown-play.ts";
import { buildTableInvite, type TableInvite } from "./table-invite.ts";
import { resolveRules } from "./table-rules.ts";

/**
 * The table as a guest gets it, without the play that the host's own filter holds back. A rule that is a secret is left out
 * whole, because even its id spells its name.
 */
export function tableForGuests(session: ProvingGroundSession, entries: readonly LoadedEntry[]): TableInvite {
  const { durableState } = session;
  const { spoilerThreshold } = useSettingsStore.getState().view;
  const rules = resolveRules(durableState.activeRuleIds, { entries, threshold: "public", hasGuests: true });
  const names = new Map(rules.map(({ id, name }) => [id, name]));
  return buildTableInvite(
    {
      ...session,
      ...shownPlay(session, spoilerThreshold),
      durableState: { ...durableState, activeRuleIds: [...names.keys()] },
    },
    names,
  );
}
