/** The second step of signing in, with real time-based codes. */
import { createHmac, randomInt, randomUUID } from "node:crypto";

import { type AccountService, authRefusal } from "./account-state.ts";
import type { ServiceRequest } from "./frame/server.ts";

/**
 * A letter's place in this string is its five-bit value, so A is 0 and 7 is 31.
 */
const BASE32 = "ABCDEFGHIJKLMNOPQRSTUVWXYZ234567";
const STEP_MS = 30_000;

/** What an authenticator app shows for that secret. */
export function authenticatorCode(secret: string, now = Date.now()): string {
  // B has index 1 and becomes 00001; without the padding, short values would shift all the bits
  // after them.
  const bits = Array.from(secret, (letter) => BASE32.indexOf(letter).toString(2).padStart(5, "0")).join("");
  // Only full groups of eight bits become bytes. The 32 letters of a new secret give 160 bits, so
  // exactly 20 bytes.
  const key = Buffer.from((bits.match(/.{8}/g) ?? []).map((byte) => Number.parseInt(byte, 2)));
  const step = Buffer.alloc(8);
  // The counter is the number of whole steps since the epoch: at 59,000 ms it is 1, at 60,000 ms
  // it is 2.
  step.writeBigUInt64BE(BigInt(Math.floor(now / STEP_MS)));
  const hash = createHmac("sha1", key).update(step).digest();
  // The low four bits of the last hash byte choose an offset from 0 to 15, so the four bytes read
  // end at index 18 at the latest. The mask clears the top bit.
  const number = hash.readUInt32BE(hash.readUInt8(19) & 0xf) & 0x7fff_ffff;
  return String(number % 1_000_000).padStart(6, "0");
}

export function addAuthenticatorRoutes(service: AccountService): void {
  const { server } = service;
  /** The factor of each open challenge. */
  const challenges = new Map<unknown, string>();

  // Searches only the caller's own factors, so the id of another account's factor answers 404 like
  // an unknown one.
  function namedFactor(request: ServiceRequest) {
    const session = service.signInOf(request);
    const details = service.detailsOf(session.account);
    const factor = details.factors.find(({ id }) => id === request.params["id"]);
    if (!factor) throw authRefusal(404, "mfa_factor_not_found");
    return { session, details, factor };
  }

  server.route("POST /auth/v1/factors", (request) => {
    const session = service.signInOf(request);
    const { factors } = service.detailsOf(session.account);
    const name = String(service.admit(request).friendly_name);
    if (factors.some((factor) => factor.name === name)) throw authRefusal(422, "mfa_factor_name_conflict");
    // The first factor can be added after one step; once one is verified, another needs a session
    // that passed the second step.
    if (session.level !== "aal2" && factors.some(({ status }) => status === "verified")) {
      throw authRefusal(403, "insufficient_aal");
    }
    const id = randomUUID();
    const secret = Array.from({ length: 32 }, () => BASE32[randomInt(32)]).join("");
    // This is the array that `detailsOf` keeps, so the push alone stores the factor.
    factors.push({ id, name, secret, status: "unverified" });
    // Not a code that a camera could read: whoever tries this by hand types the secret.
    const qr_code = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 7 7"><path d="M0 0h7v7H0zM1 1v5h5V1zM2 2h3v3H2z"/></svg>`;
    return {
      json: { id, type: "totp", totp: { qr_code, secret, uri: `otpauth://totp/Tavro?secret=${secret}` } },
    };
  });

  server.route("DELETE /auth/v1/factors/:id", (request) => {
    const { session, details, factor } = namedFactor(request);
    if (factor.status === "verified" && session.level !== "aal2") throw authRefusal(403, "insufficient_aal");
    details.factors = details.factors.filter((other) => other !== factor);
    return { json: { id: factor.id } };
  });

  server.route("POST /auth/v1/factors/:id/challenge", (request) => {
    const id = randomUUID();
    challenges.set(id, namedFactor(request).factor.id);
    return { json: { id, type: "totp" } };
  });

  server.route("POST /auth/v1/factors/:id/verify", (request) => {
    const { session, factor } = namedFactor(request);
    const { challenge_id, code } = service.admit(request);
    if (challenges.get(challenge_id) !== factor.id) throw authRefusal(422, "mfa_challenge_expired");
    // Used up before the code is compared, so a wrong code needs a new challenge.
    challenges.delete(challenge_id);
    // The neighbouring steps count too, which lets a code still pass just after its step has
    // ended.
    const isRight = [-STEP_MS, 0, STEP_MS].some(
      (drift) => authenticatorCode(factor.secret, Date.now() + drift) === code,
    );
    if (!isRight) throw authRefusal(422, "mfa_verification_failed", "Invalid TOTP code entered");
    // Set before the grant, whose reply lists the factors with their status.
    factor.status = "verified";
    session.level = "aal2";
    return service.grant(session);
  });
}
