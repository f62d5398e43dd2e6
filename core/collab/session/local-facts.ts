/** Ties a session authority to the open world and the sign-in. */
import type { AuthActivation } from "../../account/access-token.ts";
import type { MembershipReader } from "./membership-reader.ts";
import { LiveSessionAuthority, type LocalFacts } from "./session-authority.ts";

export interface AuthoritySources {
  worldRoot(): string | null;
  worldUidFor(root: string): Promise<string | null>;
  authActivation(): Promise<AuthActivation | null>;
  onWorldChanged(observer: () => void): void;
  onAuthDiscontinuity(observer: () => void): void;
}

/** For the life of the process. */
export function wireSessionAuthority(
  sources: AuthoritySources,
  membership: MembershipReader,
): LiveSessionAuthority {
  const facts = new CoherentFacts(sources);
  const authority = new LiveSessionAuthority(facts, membership);
  sources.onWorldChanged(() => authority.invalidate());
  sources.onAuthDiscontinuity(() => {
    facts.dropAuthSnapshot();
    authority.invalidate();
  });
  return authority;
}

class CoherentFacts implements LocalFacts {
  readonly #sources: AuthoritySources;
  /** The read that is running, or the one that found a sign-in. It stands until the session is said to move. */
  #snapshot: Promise<AuthActivation | null> | null = null;

  constructor(sources: AuthoritySources) {
    this.#sources = sources;
  }

  dropAuthSnapshot(): void {
    this.#snapshot = null;
  }

  snapshot(): Promise<AuthActivation | null> {
    if (this.#snapshot) return this.#snapshot;
    const read = (this.#snapshot = this.#sources.authActivation());
    const forget = () => {
      if (this.#snapshot === read) this.#snapshot = null;
    };
    // "Nobody" is also the answer of a locked keyring. Kept, it would outlast its opening.
    read.then((activation) => activation ?? forget(), forget);
    return read;
  }

  async currentWorldUid(): Promise<string | null> {
    const root = this.#sources.worldRoot();
    return root === null ? null : this.#sources.worldUidFor(root);
  }

  async currentAccountId(): Promise<string | null> {
    return (await this.snapshot())?.accountId ?? null;
  }

  async accessToken(): Promise<string | null> {
    return (await this.snapshot())?.accessToken ?? null;
  }
}
