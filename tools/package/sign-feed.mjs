/*
 * The feed's signature. Installed copies take nothing that this key did not sign, so whoever loses it can never update
 * them again, and whoever else gets it can put any program in their place.
 */
import { createPrivateKey, createPublicKey, generateKeyPairSync, sign } from "node:crypto";
import { existsSync } from "node:fs";
import { mkdir, readFile, writeFile } from "node:fs/promises";
import { homedir } from "node:os";
import { dirname, join } from "node:path";
import { importFromCore } from "./assemble.mjs";

/** Outside the project, where no commit and no archive of it takes the key along. */
export const OWN_KEY = join(homedir(), ".config/tavro-release/update-key.pem");

/** Makes the key when there is none yet. */
export async function signingKey(file) {
  if (!existsSync(file)) {
    const { privateKey } = generateKeyPairSync("ed25519");
    await mkdir(dirname(file), { recursive: true, mode: 0o700 });
    await writeFile(file, privateKey.export({ format: "pem", type: "pkcs8" }), { mode: 0o600, flag: "wx" });
    console.log(`The key that signs updates is new. Keep a copy of it, and keep it secret: ${file}`);
  }
  return createPrivateKey(await readFile(file));
}

export const publicHalf = (key) =>
  createPublicKey(key).export({ format: "der", type: "spki" }).toString("base64");

export async function signatureOf(feed, key) {
  const { textToSign } = await importFromCore("shell/updates/update-signature.ts");
  return sign(null, Buffer.from(textToSign(feed)), key).toString("base64");
}
