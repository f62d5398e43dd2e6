import type { ProvingGroundSession } from "../../../common/campaign/proving-ground/session.ts";
import type { LoadedEntry } from "../../store/loaded-entry.ts";
import { buildTableInvite, type TableInvite } from "./table-invite.ts";
import { resolveRules } from "./table-rules.ts";

/** The table as a guest gets it. A rule that is a secret is left out whole, because even its id spells its name. */
export function tableForGuests(session: ProvingGroundSession, entries: readonly LoadedEntry[]): TableInvite {
  const { durableState } = session;
  const rules = resolveRules(durableState.activeRuleIds, { entries, threshold: "public", hasGuests: true });
  const names = new Map(rules.map(({ id, name }) => [id, name]));
  return buildTableInvite(
    { ...session, durableState: { ...durableState, activeRuleIds: [...names.keys()] } },
    names,
  );
}
