/** A padlock as high as the line of text it stands in. */
export function LockIcon({ className }: { className?: string | undefined }) {
  return (
    <svg
      aria-hidden
      focusable="false"
      className={className}
      viewBox="0 0 16 16"
      fill="none"
      stroke="currentColor"
      strokeWidth={1.6}
      strokeLinecap="round"
      strokeLinejoin="round"
      style={{ display: "inline-block", width: "1em", height: "1em", verticalAlign: "-0.125em" }}
    >
      <rect x="3" y="7" width="10" height="7" rx="1.5" />
      <path d="M5.5 7V5a2.5 2.5 0 0 1 5 0v2" />
    </svg>
  );
}
