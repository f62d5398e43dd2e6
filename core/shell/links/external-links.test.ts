/*
 * Runs the address checks over tables of candidates, and the opener over a fake that records what
 * reaches it. In the two verdict tables an accepted candidate is compared by its rewritten address
 * and a refused one by its reason, so a refusal by the wrong rule fails too. The opener gives only
 * a bare answer, so the recorded list shows what was really handed on.
 */
import { afterEach, expect, test, vi } from "vitest";
import {
  supportMailAddress,
  createExternalLinks,
  ENTRY_WEB_LINK_MAX_LENGTH,
  validateEntryWebLink,
  validateExternalUrl,
} from "./external-links.ts";

afterEach(() => vi.restoreAllMocks());

test.each([
  ["https://DISCORD.gg/abc", "https://discord.gg/abc"],
  ["https://youtu.be/x?t=1", "https://youtu.be/x?t=1"],
  ["http://discord.gg/abc", "not-https"],
  ["halvek://open/entry/a", "not-https"],
  ["javascript:alert(1)", "not-https"],
  ["https://evil.discord.com/", "host-not-allowed"],
  ["https://discord.com.evil.example/", "host-not-allowed"],
  ["https://discord.com@evil.example/", "has-userinfo"],
  ["https://me:pw@discord.com/", "has-userinfo"],
  ["discord.com", "malformed"],
  [" ", "malformed"],
  [{ href: "https://discord.com" }, "malformed"],
])("a link of the application's own: %s gives %s", (candidate, expected) => {
  const verdict = validateExternalUrl(candidate);
  expect(verdict.ok ? verdict.url : verdict.reason).toBe(expected);
});

const longest = `https://a.b/${"x".repeat(ENTRY_WEB_LINK_MAX_LENGTH - 12)}`;

test.each([
  ["http://anywhere.example", "http://anywhere.example/"],
  [`  ${longest}\n`, longest],
  [`${longest}x`, "too-long"],
  ["file:///etc/passwd", "not-web"],
  ["mailto:a@b.c", "not-web"],
  ["https://a@b.c", "has-userinfo"],
  ["https://", "malformed"],
  [undefined, "malformed"],
])("a link that a person wrote: %.30s gives %.30s", (candidate, expected) => {
  const verdict = validateEntryWebLink(candidate);
  expect(verdict.ok ? verdict.url : verdict.reason).toBe(expected);
});

test("a page learns only whether its link opened", async () => {
  vi.spyOn(console, "warn").mockImplementation(() => {});
  const opened: string[] = [];
  // `push` answers the new length, so the first address counts as opened and later ones as not
  // taken.
  const openAddress = async (address: string) => opened.push(address) === 1;
  const links = createExternalLinks({ openAddress, dryRun: false });
  expect(await links.openWebLink("https://a.b")).toEqual({ ok: true });
  expect(await links.openWebLink("https://c.d")).toEqual({ ok: false });
  // The fake would answer false to a third address as well, so it is the recorded list below that
  // proves the host was refused first.
  expect(await links.openExternal("https://a.b")).toEqual({ ok: false });
  expect(opened).toEqual(["https://a.b/", "https://c.d/"]);

  const rehearsal = createExternalLinks({ openAddress, dryRun: true });
  expect(await rehearsal.openWebLink("https://a.b")).toEqual({ ok: true });
  expect(await rehearsal.openWebLink("file:///a")).toEqual({ ok: false });
  expect(opened).toHaveLength(2);
});

// Fields are judged after decoding, so `%0A` is a line break: allowed in the body, refused in the
// subject.
test.each([
  ["mailto:support@tavro.example?subject=Help&body=One%0ATwo", true],
  ["mailto:support@tavro.example,thief@outside.invalid", false],
  ["mailto:support@tavro.example?bcc=thief@outside.invalid", false],
  ["mailto:support@tavro.example?attach=/etc/passwd", false],
  ["mailto:support@tavro.example?subject=Help%0ABcc:thief@outside.invalid", false],
  ["other:support@tavro.example", false],
])("only a plain mail to support reaches the mail program: %s", (address, isOpened) => {
  expect(supportMailAddress(address)).toBe(isOpened ? address : null);
});
