import { writeFile } from "node:fs/promises";
import { join } from "node:path";

export interface Certificate {
  key: string;
  cert: string;
  /** For `NODE_EXTRA_CA_CERTS`. */
  file: string;
}

/** A certificate for this computer alone, made at each start: no key is ever kept in the repository. */
export async function makeCertificate(folder: string): Promise<Certificate> {
  const { generate } = await import("selfsigned");
  const made = await generate([{ name: "commonName", value: "Tavro stand-ins" }], {
    keyType: "ec",
    algorithm: "sha256",
    extensions: [
      { name: "basicConstraints", cA: true },
      {
        name: "subjectAltName",
        altNames: [
          { type: 7, ip: "127.0.0.1" },
          { type: 2, value: "localhost" },
        ],
      },
    ],
  });
  const file = join(folder, "certificate.pem");
  await writeFile(file, made.cert);
  return { key: made.private, cert: made.cert, file };
}
