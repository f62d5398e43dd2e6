/** `halvek://discord/launch`, with which Discord starts Tavro. It carries nothing, and only brings the window forward. */
import { isFilledText } from "../../../common/unknown-values.ts";

const MAX_LAUNCH_URL_LENGTH = 64;

export type ParsedLaunchLink =
  | { readonly status: "launch" }
  | {
      readonly status: "rejected";
      readonly reason: "malformed" | "wrong-scheme" | "wrong-host" | "unexpected-payload";
    };

export function parseDiscordLaunchLink(raw: unknown): ParsedLaunchLink {
  const status = "rejected";
  if (!isFilledText(raw)) return { status, reason: "malformed" };
  if (raw.length > MAX_LAUNCH_URL_LENGTH) return { status, reason: "unexpected-payload" };
  const url = URL.parse(raw);
  if (!url) return { status, reason: "malformed" };
  if (url.protocol !== "halvek:") return { status, reason: "wrong-scheme" };
  if (url.hostname.toLowerCase() !== "discord") return { status, reason: "wrong-host" };
  // The text itself is compared, because the parser drops dot segments, tabs and outer spaces.
  const path = /^halvek:\/\/discord(.*)$/is.exec(raw)?.[1];
  const isBare = path === "" || path === "/" || path === "/launch";
  return isBare ? { status: "launch" } : { status, reason: "unexpected-payload" };
}

export function handleDiscordLaunchLink(raw: unknown): boolean {
  const link = parseDiscordLaunchLink(raw);
  if (link.status === "rejected") console.warn(`[halvek] discord launch link refused (${link.reason})`);
  return link.status === "launch";
}
