/** Signs somebody in for a test of another feature. The stand-ins must include `accountStandIn`. */
import type { Page } from "playwright-core";

import type { Devadidov } from "../common/bridge/devadidov.ts";
import "../ui/bridge/devadidov.ts";
import { PEOPLE } from "./services/frame/accounts.ts";

interface Person {
  readonly email: string;
  readonly password: string;
}

/** `pageOnCore({ env: standIns.env, prepare: signIn })`, or `await signIn(core.bridge)`. */
export const signIn = signInAs(PEOPLE.ada);

export function signInAs({ email, password }: Person): (bridge: Devadidov) => Promise<void> {
  return async (bridge) => {
    const answer = await bridge.accountSignIn(email, password);
    if (!answer.ok) throw new Error(`${email} was not signed in: ${answer.code}`);
  };
}

/** In the real window. The page is loaded again, and so finds the session as it would at a start. */
export async function signInWindow(page: Page, { email, password }: Person = PEOPLE.ada): Promise<void> {
  const answer = await page.evaluate(
    (person) => globalThis.devadidov?.accountSignIn(person.email, person.password),
    { email, password },
  );
  if (!answer?.ok) throw new Error(`${email} was not signed in: ${answer?.code}`);
  await page.reload();
  await page.waitForSelector("#root > :not(#halvek-splash)");
}
