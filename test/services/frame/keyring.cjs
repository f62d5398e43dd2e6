/*
 * A keyring for machines without one, brought from outside the product: `node --require …/keyring.cjs`. It takes the
 * place of the native module, so that Tavro's own encryption is what runs. The secret lies in `TAVRO_TEST_KEYRING`.
 * It stands where Node keeps the modules that it has loaded: a hook into the loader would cost every start a thread.
 */
const { readFile, writeFile } = require("node:fs/promises");
const { Module } = require("node:module");

class AsyncEntry {
  getSecret() {
    return readFile(process.env.TAVRO_TEST_KEYRING).catch((error) => {
      if (error.code === "ENOENT") return null;
      throw error;
    });
  }
  setSecret(secret) {
    return writeFile(process.env.TAVRO_TEST_KEYRING, secret, { mode: 0o600 });
  }
}

const native = require.resolve("@napi-rs/keyring");
require.cache[native] = Object.assign(new Module(native), { loaded: true, exports: { AsyncEntry } });
