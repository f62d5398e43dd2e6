/**
 * Rejects when a given service address or key is refused.
 */
export function buildCompanion(
  folder: string,
  config: Readonly<Record<string, string | undefined>>,
): Promise<void>;
