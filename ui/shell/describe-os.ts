const WINDOWS_NAMES: Readonly<Record<string, string>> = {
  "10.0": "Windows 10 or 11",
  "6.3": "Windows 8.1",
  "6.2": "Windows 8",
  "6.1": "Windows 7",
};

/** A short name of the system for the support line. The order matters: a phone's text also names the system beneath it. */
export function describeOs(userAgent: string): string {
  const windows = /Windows NT (\d+\.\d+)/.exec(userAgent)?.[1];
  if (windows !== undefined) return WINDOWS_NAMES[windows] ?? "Windows";
  const ios = /(?:iPhone|iPad|iPod).* OS (\d+)[_.](\d+)/.exec(userAgent);
  if (ios) return `iOS ${ios[1]}.${ios[2]}`;
  if (/Macintosh|Mac OS X/.test(userAgent)) return "macOS";
  const android = /Android (\d+(?:\.\d+)?)/.exec(userAgent)?.[1];
  if (android !== undefined) return `Android ${android}`;
  if (userAgent.includes("CrOS")) return "ChromeOS";
  return userAgent.includes("Linux") ? "Linux" : "Unknown system";
}
