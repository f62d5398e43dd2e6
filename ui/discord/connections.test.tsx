// @vitest-environment happy-dom
import { fireEvent, screen } from "@testing-library/react";
import { expect, test } from "vitest";

import { pageOnCore, press } from "../../test/page-on-core.ts";
import { discordStandIn } from "../../test/services/discord.ts";
import { PEOPLE } from "../../test/services/frame/accounts.ts";
import { startStandIns } from "../../test/services/frame/stand-ins.ts";
import { signIn } from "../../test/signed-in.ts";
import { bridge } from "../bridge/devadidov.ts";

/**
 * The same id goes into the refused launch link and the two accepted join events, so the way it
 * arrives makes the difference, not the id.
 */
const UID = "abcdef00-0000-4000-8000-000000000001";

test("Discord is connected, used and lost from the settings", async () => {
  // Both are disposed when the test ends, in reverse order, so the page and its core go before the
  // services they talk to.
  await using standIns = await startStandIns();
  const discord = await standIns.use(discordStandIn);
  const env = { ...standIns.env, HALVEK_COMPANION_URL: "https://play.tavro.test/" };
  await using tavro = await pageOnCore({ env, prepare: signIn, route: "/settings?topic=account" });

  // Answers for the first two Connects, in order. The first hangs so that there is something to
  // cancel; the second is declined.
  discord.world.approvals.push("never-answer", "deny");
  await press("Connect Discord");
  // One answer left means that the first request has reached Discord. Cancel pressed earlier could
  // miss the wait it is meant to end.
  await expect.poll(() => discord.world.approvals).toHaveLength(1);
  await press("Cancel");
  await press("Connect Discord");
  await screen.findByText(/declined in Discord/);
  // Ties Ada's Discord account to someone else beforehand, so the next Connect succeeds but comes
  // with an account problem.
  discord.links.set("somebody else", { discordUserId: discord.userOf(PEOPLE.ada).id, linkedAt: "" });
  await press("Connect Discord");
  await screen.findByText(/belongs to another Tavro account/);
  const program = discord.bridgeOf(PEOPLE.ada);

  await expect.poll(() => program.presence).not.toBeNull();
  // The presence was there a line earlier, so its going is the work of this switch.
  fireEvent.click(screen.getByRole("switch", { name: "Show my activity on Discord" }));
  await expect.poll(() => program.presence).toBeNull();

  await screen.findByText(/^3 friends/);
  await press("Friends…");
  await press("Block Ines Valdano");
  await press("Block");
  await screen.findByText(/^2 friends/);
  // The block went through and took the count from 3 to 2. Now the unblock is refused, which must
  // show as a text in the dialog.
  program.refusals.set("friends.unblock", "offline");
  await press("Unblock Ines Valdano");
  await screen.findByText(/didn’t confirm the change for Ines Valdano/);
  await press("Done");

  tavro.openLink(`halvek://discord/join?secret=${UID}`);
  await expect.poll(tavro.output).toContain("discord launch link refused (unexpected-payload)");
  program.emit({ event: "join", joinSecret: `halvek:v1:campaign:${UID}` });
  const opened = { what: "openAddress", with: `https://play.tavro.test/#/play/scene?session=${UID}` };
  await expect.poll(() => tavro.calls).toContainEqual(opened);
  // No invitation is open, so a world can't be joined this way and the person is told whom to ask.
  program.emit({ event: "join", joinSecret: `halvek:v1:vodeziz-eviz:${UID}` });
  await screen.findByText(/Ask its owner for an invitation link/);

  program.emit({ event: "connection", state: "disconnected", error: "invalid-token" });
  await expect
    .poll(() => screen.getByTestId("discord-row").textContent)
    .toContain("no longer accepts this link");

  await press("Connect Discord");
  await screen.findByText(/Connected as/);
  discord.world.approvals.push("never-answer");
  // Starts an approval without the Connect button. The row is then waiting while busy is null, and
  // must offer Disconnect… rather than Cancel.
  void bridge().discordEnableVoice();
  await screen.findByText(/Waiting for you to approve/);
  await press("Disconnect…");
  await press("Stay connected");
});
