/*
 * Checks that the addresses built for mails and the parser that reads them back agree, and that
 * everything else is refused with a definite reason. The redirect base is resolved into targets,
 * and those same targets are then fed to the parser. The remaining cases cover what is cut from
 * the service's words and from a logged link.
 */
import { expect, test } from "vitest";

import { parseAuthDeepLink, redactDeepLink } from "./sign-in-links.ts";
import { resolveRedirectTargets } from "./sign-in-routes.ts";

const targetsFor = (base: string) => resolveRedirectTargets({ HALVEK_AUTH_REDIRECT_BASE: base });

test("every address that a mail is asked for is accepted again, for its own action", () => {
  const resolved = targetsFor(" HALVEK://Auth/ ");
  const targets = Object.entries(resolved.status === "ok" ? resolved.targets : {});
  expect(targets.map(([, address]) => address)).toEqual([
    "halvek://auth/confirm",
    "halvek://auth/recovery",
    "halvek://auth/email-change",
  ]);
  // The added type parameter has no say: the action comes back from the path alone.
  for (const [action, address] of targets) {
    expect(parseAuthDeepLink(`${address}?code=a-1.b~&type=magiclink`)).toEqual({
      status: "code",
      action,
      code: "a-1.b~",
    });
  }
});

test.each([
  ["halvek://auth/callback", "unexpected-path"],
  ["halvek://auth?x=1", "unexpected-query-or-fragment"],
  ["halvek://auth:80", "unexpected-authority"],
  ["https://auth", "wrong-scheme"],
  ["halvek://login", "wrong-host"],
  ["auth", "malformed"],
])("the base %s is not repaired", (base, reason) => {
  expect(targetsFor(base)).toEqual({ status: "invalid", reason });
});

// The checks run in a fixed order, and the first that fails names the reason. An exact
// access_token in the fragment counts as implicit flow, while ACCESS_TOKEN slips past that lookup
// and is caught by the lower-cased name check. In the email-change row, "a b" is no plausible
// code, and the message beside it does not rescue the link.
test.each([
  [`halvek://auth/confirm?code=a&x=${"x".repeat(4096)}`, "malformed"],
  ["file://auth/confirm?code=a", "wrong-scheme"],
  ["halvek://invite/confirm?code=a", "wrong-host"],
  ["halvek://auth/confirm/extra?code=a", "unknown-action"],
  ["halvek://auth/recovery#access_token=a", "unsupported-implicit-flow"],
  ["halvek://auth/recovery?code=a#ACCESS_TOKEN=a", "forbidden-parameter"],
  ["halvek://auth/recovery?code=a&Email=b", "forbidden-parameter"],
  ["halvek://auth/confirm?Code=a", "missing-parameters"],
  ["halvek://auth/email-change?code=a%20b&message=Done", "missing-parameters"],
  ["halvek://auth/email-change?message=%20%0A", "missing-parameters"],
  ["halvek://auth/recovery?message=Done", "missing-parameters"],
])("a link is refused whole (%#)", (link, reason) => {
  expect(parseAuthDeepLink(link)).toEqual({ status: "rejected", reason });
});

test("an error wins over a code, and the service's words arrive short and on one line", () => {
  // The CR and LF form one run, so they become a single space.
  expect(parseAuthDeepLink("halvek://AUTH/Confirm/?code=a&error=bad%0D%0Aline")).toEqual({
    status: "provider-error",
    action: "confirm",
    code: "bad line",
  });
  expect(parseAuthDeepLink(`halvek://auth/email-change?message=${"m".repeat(300)}#sb=`)).toMatchObject({
    status: "intermediate-success",
    message: "m".repeat(200),
  });
});

test("nothing that could sign somebody in is left in a link for the log", () => {
  // Repeated and differently cased names are here because setting a parameter replaces all of
  // exactly that name, while "Code" has to be matched separately.
  const query = ["code", "Code", "code", "token_hash", "provider_token", "provider_refresh_token", "email"]
    .map((name) => `${name}=secret`)
    .join("&");
  const redacted = redactDeepLink(`halvek://auth/recovery?error=late&${query}#secret`);
  expect(redacted).toMatch(/^halvek:\/\/auth\/recovery\?error=late&code=REDACTED/);
  expect(redacted).not.toContain("secret");
  expect(redactDeepLink("secret")).toBe("<unparseable url>");
});
