/** Names each test that passed only at its second try, and why it failed at first, so that no retry hides a fault. */
import type { Reporter, TestModule } from "vitest/node";

/** A reason can hold the whole page. */
const LONGEST_REASON = 3000;

export default class SecondTries implements Reporter {
  onTestRunEnd(modules: readonly TestModule[]): void {
    const flaky = modules
      .flatMap((module) => Array.from(module.children.allTests()))
      .filter((test) => test.diagnostic()?.flaky)
      .flatMap((test) => {
        const [error] = test.result().errors ?? [];
        const why = String(error?.stack ?? error?.message).slice(0, LONGEST_REASON);
        return [`  ${test.module.relativeModuleId} > ${test.fullName}`, `    ${why}`];
      });
    if (flaky.length > 0) console.log(["", "Passed only at the second try:", ...flaky, ""].join("\n"));
  }
}
