import { bridgeIfPresent } from "../../bridge/devadidov.ts";

/** Which code is running. */
export interface BuildInfo {
  version: string;
  /** ISO time; empty when the build does not record it. */
  builtAt: string;
  /** Empty or "unknown" when the build does not record it. */
  commit: string;
  commitDate: string;
  /** The build contains changes that were not committed. */
  localChanges: boolean;
}

/** Put in by the build; not there when the code runs without one. */
declare const APP_BUILD: Omit<BuildInfo, "version"> | undefined;

export function readBuildInfo(): BuildInfo {
  const recorded = typeof APP_BUILD === "undefined" ? undefined : APP_BUILD;
  return {
    version: bridgeIfPresent()?.bootInfo().buildVersion ?? "unknown",
    ...(recorded ?? { builtAt: "", commit: "", commitDate: "", localChanges: false }),
  };
}

export interface BuildInfoRows {
  rows: readonly (readonly [name: string, value: string])[];
  /** One line for a letter to support. */
  copyText: string;
}

export function buildInfoRows(build: BuildInfo, locale: string): BuildInfoRows {
  const { version, builtAt, commit, commitDate, localChanges } = build;
  const isKnown = commit !== "" && commit !== "unknown";
  const from = formatted(commitDate, locale, { dateStyle: "long" });
  const code = `${commit}${from ? `, from ${from}` : ""}${localChanges ? ", plus local changes" : ""}`;
  return {
    rows: [
      ["Version", version],
      ["Built", formatted(builtAt, locale, { dateStyle: "long", timeStyle: "short" }) ?? "Unknown"],
      ["Code", isKnown ? code : "Unknown"],
    ],
    copyText:
      `Tavro ${version}, built ${builtAt || "unknown"}, code ${commit || "unknown"}` +
      (isKnown && localChanges ? " (with uncommitted changes)" : ""),
  };
}

function formatted(time: string, locale: string, style: Intl.DateTimeFormatOptions): string | null {
  const date = new Date(time);
  return Number.isNaN(date.getTime()) ? null : new Intl.DateTimeFormat(locale, style).format(date);
}
