/*
 * Bundles the companion into a folder of static files that any web server can serve. The addresses of its services are
 * fixed here; docs/companion.md says how to host it.
 */
import { build } from "esbuild";
import { cp, readFile, writeFile } from "node:fs/promises";
import { basename, join } from "node:path";
import { projectFolder } from "./prepare.mjs";

/** Null unless all three are given. What is put in here is public, so a secret key stops the build. */
function servicesOf(config) {
  const [campaignUrl, signInUrl, publishableKey] = [
    "HALVEK_CAMPAIGN_URL",
    "HALVEK_SUPABASE_URL",
    "HALVEK_SUPABASE_PUBLISHABLE_KEY",
  ].map((key) => config[key]?.trim());
  if (!campaignUrl || !signInUrl || !publishableKey) return null;
  if (/^sb_(?!publishable_)/.test(publishableKey))
    throw new Error("HALVEK_SUPABASE_PUBLISHABLE_KEY is not a publishable key.");
  for (const address of [campaignUrl, signInUrl])
    if (!/^(?:https:\/\/|http:\/\/(?:localhost|127\.0\.0\.1)(?:[:/]|$))/.test(address))
      throw new Error(`The companion would send sign-ins to ${address}, which is not https.`);
  return { campaignUrl, signInUrl, publishableKey };
}

/** Whatever a game master shares, the page can load from and speak to nobody but its own services. */
function securityPolicy(services) {
  const [campaign = "", signIn = ""] = services
    ? [services.campaignUrl, services.signInUrl].map((address) => new URL(address).origin)
    : [];
  return [
    "default-src 'self'",
    `connect-src 'self' ${campaign} ${signIn} ${signIn.replace(/^http/, "ws")}`,
    "img-src 'self' blob: data:",
    `media-src blob: ${campaign}`,
    "base-uri 'none'",
    "form-action 'none'",
  ].join("; ");
}

export async function buildCompanion(folder, config) {
  const services = servicesOf(config);
  const { metafile } = await build({
    absWorkingDir: projectFolder,
    entryPoints: { companion: "ui/companion.tsx" },
    outdir: join(folder, "assets"),
    bundle: true,
    minify: true,
    splitting: true,
    format: "esm",
    jsx: "automatic",
    target: ["chrome120", "safari17", "firefox121"],
    loader: { ".woff2": "file", ".webp": "file", ".svg": "file", ".png": "file" },
    // A name tells its content, so a server may let all of them be cached for ever.
    entryNames: "[name]-[hash]",
    define: { "process.env.NODE_ENV": '"production"', COMPANION_SERVICES: JSON.stringify(services) },
    metafile: true,
    logLevel: "warning",
  });
  const [script, { cssBundle }] = Object.entries(metafile.outputs).find(
    ([, { entryPoint }]) => entryPoint === "ui/companion.tsx",
  );
  const page = await readFile(join(projectFolder, "ui/campaign/companion/index.html"), "utf8");
  await writeFile(
    join(folder, "index.html"),
    page
      .replace("%POLICY%", securityPolicy(services))
      .replace("%STYLES%", `assets/${basename(cssBundle)}`)
      .replace("%SCRIPT%", `assets/${basename(script)}`),
  );
  await cp(join(projectFolder, "resources/brand/icon.ico"), join(folder, "icon.ico"));
}
