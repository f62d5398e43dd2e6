export interface HelpIconProps {
  /** The guide that the help opens at. */
  guide: string;
  tooltip: string;
  label?: string | undefined;
}

export function HelpIcon({ guide, tooltip, label = `Help: ${tooltip}` }: HelpIconProps) {
  return (
    <a className="hvk-help" href={`#/help/${guide}`} title={tooltip} aria-label={label}>
      ?
    </a>
  );
}
