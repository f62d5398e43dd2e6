/** Makes the platform's owner for a test, second step included. The stand-ins must include `ownerStandIn`; once for each set. */
import type { Page } from "playwright-core";

import type { Devadidov } from "../common/bridge/devadidov.ts";
import { authenticatorCode } from "./services/account-authenticator.ts";
import { PEOPLE } from "./services/frame/accounts.ts";
import { signInAs, signInWindow } from "./signed-in.ts";

/** `pageOnCore({ env: standIns.env, prepare: signInOwner })`, or `await signInOwner(core.bridge)`. */
export async function signInOwner(bridge: Devadidov): Promise<void> {
  await signInAs(PEOPLE.owner)(bridge);
  await passSecondStep(bridge);
}

export async function signInOwnerWindow(page: Page): Promise<void> {
  await signInWindow(page, PEOPLE.owner);
  await passSecondStep({
    accountMfaEnrol: () => page.evaluate(() => devadidov!.accountMfaEnrol()),
    accountMfaVerify: (...sent) => page.evaluate((given) => devadidov!.accountMfaVerify(...given), sent),
  });
}

async function passSecondStep(
  bridge: Pick<Devadidov, "accountMfaEnrol" | "accountMfaVerify">,
): Promise<void> {
  const enrolled = await bridge.accountMfaEnrol();
  const verified = enrolled.ok
    ? await bridge.accountMfaVerify(authenticatorCode(enrolled.value.secret), enrolled.value.factorId)
    : enrolled;
  if (!verified.ok) throw new Error(`The owner did not pass the second step: ${verified.code}`);
}
