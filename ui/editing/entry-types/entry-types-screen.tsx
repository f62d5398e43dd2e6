/*
 * Lays out the screen as two tabs and keeps the open one in the address, so a reload or a shared
 * link leads back to the same tab. The buttons in the head belong to the entry types and go away
 * on the other tab.
 */
import { useSearchParams } from "react-router";

import { Page } from "../../widgets/page.tsx";
import { RouteHero } from "../../widgets/route-hero.tsx";
import { Tabs } from "../../widgets/tabs.tsx";
import { EntryTypeActions, EntryTypeList } from "./entry-type-list.tsx";
import { PickLists } from "./pick-lists.tsx";

type Tab = "types" | "enums";

/** Where a world's types of entries and its pick lists are made and shaped. */
export function EntryTypesScreen() {
  const [query, setQuery] = useSearchParams();
  // Any value but "enums", a missing one included, opens the entry types. Going back to them
  // therefore sets an empty query, which also drops any other parameter.
  const tab: Tab = query.get("tab") === "enums" ? "enums" : "types";
  return (
    <Page className="entry-types" data-testid="schemas-screen">
      <RouteHero
        title="Entry types"
        subtitle="What kinds of things this world is made of, and what is asked about each."
        actions={tab === "types" && <EntryTypeActions />}
      />
      <Tabs<Tab>
        label="Entry types and pick lists"
        value={tab}
        onChange={(next) => setQuery(next === "enums" ? { tab: next } : {})}
        tabs={[
          { value: "types", label: "Entry types", icon: "shapes" },
          { value: "enums", label: "Pick lists", icon: "list" },
        ]}
      >
        {tab === "enums" ? <PickLists /> : <EntryTypeList />}
      </Tabs>
    </Page>
  );
}
