import type { BridgeErrorCode } from "./protocol.ts";

export type BridgeRequestCode = BridgeErrorCode | "bridge-not-running" | "bridge-crashed" | "timeout";

/** How every bridge command fails. The message may be the bridge program's own: log and compare the code alone. */
export class BridgeRequestError extends Error {
  override readonly name = "BridgeRequestError";
  readonly code: BridgeRequestCode;

  constructor(code: BridgeRequestCode, message: string) {
    super(message);
    this.code = code;
  }
}

export function discordErrorCode(error: unknown): BridgeRequestCode {
  return error instanceof BridgeRequestError ? error.code : "internal";
}
