import { fireEvent, screen } from "@testing-library/react";

import { press } from "./page-on-core.ts";

/** On the campaigns' page: makes one called "Days", which is open from then on. */
export async function makeCampaign(): Promise<void> {
  await press("New campaign");
  fireEvent.change(await screen.findByLabelText("Name"), { target: { value: "Days" } });
  await press("Create campaign");
  await screen.findByRole("tab", { name: "Players" });
}
