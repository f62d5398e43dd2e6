/*
 * Shows which template the open world uses and leads through the switch to another.
 * GameSystemSection reads the state and the list of templates over the bridge, again when the
 * world changes or the game system signal fires, and hands both to GameSystemSteps. That draws one
 * step at a time, as useTemplateSwitch reports it: the card, the choice, the preview, the progress
 * or the failure. GameSystemCard keeps no state and draws what it is given.
 */
import { useEffect, useState } from "react";

import type { GameSystemState, TemplateSummary } from "../../../common/schemas.ts";
import { bridge } from "../../bridge/devadidov.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { Button } from "../../widgets/button.tsx";
import { onGameSystemChanged } from "../../store/game-system-signal.ts";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { templateLicenceLine, templatePlatePath } from "../worlds/new-world-template-card.tsx";
import {
  TemplateChooser,
  TemplateSwitchFailed,
  TemplateSwitchProgress,
  TemplateSwitchReview,
} from "./template-switch.tsx";
import { useTemplateSwitch } from "./use-template-switch.ts";

export interface GameSystemCardProps {
  state: GameSystemState;
  templates: readonly TemplateSummary[];
  /**
   * Disables the button that opens the choice; set while a comparison is running.
   */
  busy?: boolean;
  /** Opens the choice of another template. Absent while there is no other. */
  onChange?: (() => void) | undefined;
}

/** The template that the open world's entry types come from. */
export function GameSystemCard({ state, templates, busy = false, onChange }: GameSystemCardProps) {
  // Returning here keeps the fallback below from presenting some template as the one in use when
  // the record cannot be read.
  if (state.source === "invalid") {
    return (
      <SeverityNotice severity="danger" data-testid="game-system-invalid">
        <b>Tavro cannot read this world’s template record.</b> Your entries open as usual.{" "}
        {onChange && (
          <>
            <Button look="link" disabled={busy} onClick={onChange}>
              Choose the template again
            </Button>{" "}
            to repair it.
          </>
        )}
        {state.problem && <p className="hvk-note">({state.problem})</p>}
      </SeverityNotice>
    );
  }
  // A state without a template falls back to the first of the list, so the order of the list
  // matters here. Only when that is empty too does the card say that there are none.
  const template = state.template ?? templates[0];
  if (!template) return <p className="hvk-text">No templates are available.</p>;
  const licence = templateLicenceLine(template);
  // The version recorded in config wins over the one that the template has now. Without a config
  // the template's own version is shown, and no date.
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
          <p className="hvk-note">
            This world was made before templates existed, so it uses Default. Choosing another adds what is
            missing and leaves the rest alone.
          </p>
        )}
        {licence && (
          <p className="hvk-note" data-testid="game-system-licence">
            {licence}
          </p>
        )}
        {onChange && (
          <Button size="small" disabled={busy} onClick={onChange} data-testid="game-system-change">
            Change…
          </Button>
        )}
      </div>
    </div>
  );
}

type ShownGameSystem = Pick<GameSystemCardProps, "state" | "templates">;

/** The same, for the open world, and the way to another template. */
export function GameSystemSection() {
  // The path stands for the identity of the world: a new one starts another read and, as the key
  // of GameSystemSteps, discards a switch that was half done in the world before.
  const world = useWorldStore((state) => state.path);
  const [shown, setShown] = useState<ShownGameSystem>();
  const [hasFailed, setFailed] = useState(false);

  useEffect(() => {
    // Belongs to one run of the effect. An answer that arrives after the cleanup is dropped, so a
    // slow read for the former world cannot replace what the next one shows.
    let isCurrent = true;
    const read = async () => {
      try {
        // Both reads have to succeed before anything is set, so a state is shown only with the
        // list that was read alongside it.
        const [state, templates] = await Promise.all([
          bridge().gameSystemRead(),
          bridge().gameSystemListTemplates(),
        ]);
        if (isCurrent) setShown({ state, templates });
      } catch (error) {
        console.warn("[devadidov] the template of this world could not be read:", error);
        // A failure after an earlier success changes nothing on the screen, because the drawing
        // below tests shown first.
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

  // Until the first read has ended the whole section is left out, heading included.
  if (!shown && !hasFailed) return null;
  return (
    <section className="settings__part">
      <h2 className="hvk-heading">Template</h2>
      {shown ? (
        <GameSystemSteps key={world} {...shown} />
      ) : (
        <p className="hvk-text">Tavro could not read which template this world uses.</p>
      )}
    </section>
  );
}

function GameSystemSteps({ state, templates }: ShownGameSystem) {
  const { step, choose, cancel, compare, decide, change, retry } = useTemplateSwitch();
  // The template in use is not offered. With "default" and "sea" in the list and "default" in use,
  // only "sea" is left; with "default" alone nothing is, and the card gets no button. A state
  // without a template excludes none.
  const others = templates.filter(({ id }) => id !== state.template?.id);
  switch (step.kind) {
    case "card":
    // During a comparison the card is drawn with its button disabled, so the choice cannot be
    // opened a second time meanwhile.
    case "comparing":
      return (
        <GameSystemCard
          state={state}
          templates={templates}
          busy={step.kind === "comparing"}
          onChange={others.length > 0 ? choose : undefined}
        />
      );
    case "choosing":
      return (
        <TemplateChooser
          templates={others}
          problem={step.problem}
          onPick={(id) => void compare(id)}
          onCancel={cancel}
        />
      );
    // The plan and choices on show are the very ones passed to change, so what is confirmed is
    // what was reviewed.
    case "preview":
      return (
        <TemplateSwitchReview
          plan={step.plan}
          choices={step.choices}
          onDecide={decide}
          onConfirm={() => void change(step.plan, step.choices)}
          onCancel={cancel}
        />
      );
    case "switching":
      return <TemplateSwitchProgress plan={step.plan} />;
    // This step still carries the plan and the choices, so a retry needs no new decisions.
    case "failed":
      return (
        <TemplateSwitchFailed
          message={step.message}
          onRetry={() => void retry(step.plan, step.choices)}
          onCancel={cancel}
        />
      );
    default:
      // A new kind of step without a case above fails to compile here, because it is not
      // assignable to never.
      return step satisfies never;
  }
}
