/** A bridge that lets a test run code in the page and use the port from there. */
import type { PagePort } from "../../common/page-port.ts";

export function publish(port: PagePort): void {
  Object.assign(globalThis, { port });
  port.on("run", (payload) => {
    const { id, code, args } = payload as { id: number; code: string; args: unknown[] };
    const run = async (): Promise<unknown> => {
      // oxlint-disable-next-line typescript/no-implied-eval -- running what the test says is what this is for
      const page = new Function(`return ${code}`)() as (...args: unknown[]) => unknown;
      return page(...args);
    };
    run().then(
      (value) => port.send("ran", [id, true, value]),
      (error: unknown) => port.send("ran", [id, false, String(error)]),
    );
  });
  port.send("up", []);
}
