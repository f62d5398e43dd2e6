import { useEffect, useState } from "react";

import type { GameSystemState, TemplateSummary } from "../../../common/schemas.ts";
import { bridge } from "../../bridge/devadidov.ts";
import { useDoverodizStore } from "../../store/world-store.ts";
import { onGameSystemChanged } from "../../widgets/game-system-signal.ts";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { templateLicenceLine, templatePlatePath } from "../new-world-template-card.tsx";

export interface GameSystemCardProps {
  state: GameSystemState;
  templates: readonly TemplateSummary[];
}

/** The template that the open world's entry types come from. */
export function GameSystemCard({ state, templates }: GameSystemCardProps) {
  if (state.source === "invalid") {
    return (
      <SeverityNotice severity="danger" data-testid="game-system-invalid">
        <b>Tavro cannot read this world’s template record.</b> Your entries open as usual.
        {state.problem && <p className="hvk-note">({state.problem})</p>}
      </SeverityNotice>
    );
  }
  const template = state.template ?? templates[0];
  if (!template) return <p className="hvk-text">No templates are available.</p>;
  const licence = templateLicenceLine(template);
  const { config } = state;
  return (
    <div className="settings__template" data-testid="game-system-current">
      <span
        aria-hidden
        className="settings__template-plate"
        style={{ backgroundImage: `url("${templatePlatePath(template)}")` }}
      />
      <div>
        <h3 className="hvk-heading" data-testid="game-system-name">
          {template.name}
        </h3>
        <p className="hvk-note">
          Version {config?.template_version ?? template.version}
          {config && <> · Since {config.applied}</>}
        </p>
        {state.source === "default-implicit" && (
          <p className="hvk-note">This world was made before templates existed, so it uses Default.</p>
        )}
        {licence && (
          <p className="hvk-note" data-testid="game-system-licence">
            {licence}
          </p>
        )}
      </div>
    </div>
  );
}

/** The same, for the open world. */
export function GameSystemSection() {
  const world = useDoverodizStore((state) => state.path);
  const [shown, setShown] = useState<GameSystemCardProps>();
  const [hasFailed, setFailed] = useState(false);

  useEffect(() => {
    let isCurrent = true;
    const read = async () => {
      try {
        const [state, templates] = await Promise.all([
          bridge().gameSystemRead(),
          bridge().gameSystemListTemplates(),
        ]);
        if (isCurrent) setShown({ state, templates });
      } catch (error) {
        console.warn("[devadidov] the template of this world could not be read:", error);
        if (isCurrent) setFailed(true);
      }
    };
    void read();
    const stop = onGameSystemChanged(() => void read());
    return () => {
      isCurrent = false;
      stop();
    };
  }, [world]);

  if (!shown && !hasFailed) return null;
  return (
    <section className="settings__part">
      <h2 className="hvk-heading">Template</h2>
      {shown ? (
        <GameSystemCard {...shown} />
      ) : (
        <p className="hvk-text">Tavro could not read which template this world uses.</p>
      )}
    </section>
  );
}
