/*
 * A keyring for machines without one, brought from outside the product: `node --import …/keyring.mjs`. It takes the
 * place of the native module, so that Tavro's own encryption is what runs. The secret lies in `TAVRO_TEST_KEYRING`.
 */
import { register } from "node:module";

const keyring = `
  import { readFile, writeFile } from "node:fs/promises";
  export class AsyncEntry {
    getSecret() {
      return readFile(process.env.TAVRO_TEST_KEYRING).catch((error) => {
        if (error.code === "ENOENT") return null;
        throw error;
      });
    }
    setSecret(secret) {
      return writeFile(process.env.TAVRO_TEST_KEYRING, secret, { mode: 0o600 });
    }
  }`;

const asModule = (source) => `data:text/javascript,${encodeURIComponent(source)}`;

register(
  asModule(`export const resolve = (name, context, next) =>
    name === "@napi-rs/keyring" ? { url: ${JSON.stringify(asModule(keyring))}, shortCircuit: true } : next(name, context);`),
);
