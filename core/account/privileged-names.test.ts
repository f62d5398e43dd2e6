import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";

import { expect, test } from "vitest";

/** They get past the database's row rules, and belong to the services alone. A name stays here when it falls out of use. */
const PRIVILEGED_ENV_VAR_NAMES = [
  "SUPABASE_SECRET_KEY",
  "SUPABASE_SERVICE_ROLE_KEY",
  "SUPABASE_DB_URL",
  "SUPABASE_JWT_SECRET",
];

test("the application names none of the services' own secrets", () => {
  const sources = ["common", "core", "runtime", "ui"]
    .flatMap((folder) =>
      readdirSync(folder, { recursive: true, encoding: "utf8" }).map((file) => join(folder, file)),
    )
    .filter((file) => /(?<!\.test)\.tsx?$/.test(file));
  const forbidden = new RegExp(PRIVILEGED_ENV_VAR_NAMES.join("|"));
  expect(sources).toContain(join("core", "account", "backend-config.ts"));
  expect(sources.filter((file) => forbidden.test(readFileSync(file, "utf8")))).toEqual([]);
});
