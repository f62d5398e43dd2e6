/** Where collaboration keeps what belongs to this computer and not to a world. */

let dataFolder: (() => string) | null = null;

export function provideCollabDataFolder(read: () => string): void {
  dataFolder = read;
}

export function collabDataFolder(): string {
  if (!dataFolder) throw new Error("collaboration was asked for its data folder before it had started");
  return dataFolder();
}
