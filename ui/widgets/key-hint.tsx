/** The name of a key or of a combination, such as "Ctrl K". */
export function KeyHint({ keys }: { keys: string }) {
  return <kbd className="hvk-key">{keys}</kbd>;
}
