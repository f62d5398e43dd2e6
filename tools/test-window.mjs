/* `npm run e2e`: builds Tavro, and runs the tests that drive its window. Arguments go to the test runner. */
import { spawn } from "node:child_process";
import { buildAll } from "./build.mjs";
import { asOrdinaryUser } from "./ordinary-user.mjs";
import { prepareInstallers } from "./package/fetched-packages.mjs";

await Promise.all([buildAll(), prepareInstallers()]);
const { options, leave } = asOrdinaryUser();
const args = ["node_modules/vitest/vitest.mjs", "run", "--project=window", ...process.argv.slice(2)];
const tests = spawn(process.execPath, args, { ...options, stdio: "inherit" });
// The test runner ends its workers first; so do we wait for it.
for (const signal of ["SIGINT", "SIGTERM"]) process.on(signal, () => tests.kill(signal));
tests.on("exit", (code) => {
  leave();
  process.exit(code ?? 1);
});
