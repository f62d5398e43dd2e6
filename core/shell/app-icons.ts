import { join } from "node:path";

import type { Application, Platform } from "../../runtime/index.ts";

export function appIconFile(platform: Platform): string {
  return platform === "win32" ? "icon.ico" : "icon.window.png";
}

/** The picture that windows and boxes carry; another file of the icon's folder by its name. */
export function windowIconPath(
  { platform, resourcesFolder }: Pick<Application, "platform" | "resourcesFolder">,
  fileName = appIconFile(platform),
): string {
  return join(resourcesFolder, "brand", fileName);
}
