/** The page on the real core, with the broker's stand-in behind it and Ada signed in. */
import { type PageOptions, pageOnCore } from "./page-on-core.ts";
import { accountStandIn } from "./services/account.ts";
import { brokerStandIn } from "./services/broker.ts";
import { startStandIns } from "./services/frame/stand-ins.ts";
import { signIn } from "./signed-in.ts";

export async function pageWithAi(options: PageOptions) {
  const standIns = await startStandIns();
  await standIns.use(accountStandIn);
  const broker = await standIns.use(brokerStandIn);
  const page = await pageOnCore({ prepare: signIn, ...options, env: { ...standIns.env, ...options.env } });
  return {
    ...page,
    broker,
    accounts: standIns.accounts,
    async [Symbol.asyncDispose]() {
      await page[Symbol.asyncDispose]();
      await standIns[Symbol.asyncDispose]();
    },
  };
}

/** For a scripted answer that waits until the test lets it go on. */
export function gate(): { passed: Promise<void>; open: () => void } {
  let open = () => {};
  const passed = new Promise<void>((resolve) => (open = resolve));
  return { passed, open };
}
