import { expect, test } from "vitest";
import { type BrokerFailure, describeBrokerFailure } from "../../common/ai/ai-failures.ts";
import { aiErrorAction } from "./ai-error-action.ts";

// The rule reads sentences, so it is tried on the real ones: rewording one must not take its way forward away.
test.each<[BrokerFailure, string | null, string | null]>([
  [{ kind: "signed-out" }, "sign-in", "sign-in"],
  [{ kind: "not-configured" }, "report", "report"],
  [{ kind: "unreachable" }, "retry", null],
  [{ kind: "error", code: "not_configured" }, "retry", null],
  [{ kind: "error", code: "email_unverified" }, "confirm-email", "confirm-email"],
  [{ kind: "error", code: "account_not_active" }, "account", "account"],
  [{ kind: "error", code: "request_too_large" }, null, null],
  [{ kind: "error", code: "validation_failed" }, "report", "report"],
])("%j leads to %s, and without its kind to %s", (failure, withKind, withoutKind) => {
  const { kind, message } = describeBrokerFailure(failure);
  expect([aiErrorAction(kind, message), aiErrorAction(null, message)]).toEqual([withKind, withoutKind]);
});
