import { ALL_SERVICES } from "./all-services.ts";
import { companionStandIn } from "./companion.ts";
import { PEOPLE } from "./frame/accounts.ts";
import { startStandIns } from "./frame/stand-ins.ts";
import { accountStandIn } from "./account.ts";

/** Every stand-in on one state, and what somebody needs to know to use them. */
export async function startAllServices() {
  const standIns = await startStandIns();
  for (const service of ALL_SERVICES) await standIns.use(service);
  await standIns.use(companionStandIn);
  // There is no mailbox, so whoever signs up by hand reads the mail in the terminal.
  (await standIns.use(accountStandIn)).onMail = ({ to, code, link }) =>
    console.error(`Mail to ${to}: ${code} ${link ?? ""}`);
  const accounts = Object.values(PEOPLE).map(({ email, password, role }) => ({ email, password, role }));
  return { env: standIns.env, accounts, stop: () => standIns[Symbol.asyncDispose]() };
}
