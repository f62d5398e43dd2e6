import { CopyButton } from "../../views/random/copy-button.tsx";
import { useTableState } from "./live-state-watch.ts";
import { AFTER_THE_LINK, inviteLinksView } from "./table-links.ts";
import { useLiveSession } from "./use-closing.ts";

export function InviteLinks() {
  const { headline, detail, links } = inviteLinksView(useTableState(), useLiveSession());
  return (
    <div className="hvk-stack hvk-stack--tight">
      <b>{headline}</b>
      <p className="hvk-note">{detail}</p>
      {links.map(({ role, label, copyable, instruction }) => (
        <div key={role} className="table-link" role="group" aria-label={label} title={instruction}>
          <span>{label}</span>
          <code className="hvk-clip">{copyable}</code>
          <CopyButton text={copyable} name={label} />
        </div>
      ))}
      <p className="hvk-note">{AFTER_THE_LINK}</p>
    </div>
  );
}
