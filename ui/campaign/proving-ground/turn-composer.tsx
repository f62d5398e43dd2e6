import { type ReactNode, useEffect, useRef } from "react";

import { AiErrorNotice } from "../../ai/ai-error-actions.tsx";
import { Button } from "../../widgets/button.tsx";
import { ActionBox } from "./action-box.tsx";

interface Props {
  seat: string;
  text: string;
  onChange: (text: string) => void;
  /** The key or the box was let go. */
  onLeave: () => void;
  isRunning: boolean;
  canTake: boolean;
  error: string | null;
  onTake: () => void;
  /** What failed may have been another seat's action. */
  onRetry: (() => void) | false;
  /** Stands left of the button. */
  children?: ReactNode;
}

export function TurnComposer(props: Props) {
  const { seat, text, onChange, onLeave, isRunning, canTake, error, onTake, onRetry, children } = props;
  const [, kind, message] = /^(?:([a-z-]+): )?(.*)$/s.exec(error ?? "") ?? [];
  const take = canTake ? onTake : undefined;
  const composer = useRef<HTMLDivElement>(null);
  useEffect(() => {
    // A disabled box or button loses the keyboard; the box gets it back unless the person has gone elsewhere.
    const { activeElement } = document;
    if (!isRunning && (activeElement === document.body || composer.current?.contains(activeElement)))
      composer.current?.querySelector("textarea")?.focus({ preventScroll: true });
  }, [isRunning]);
  return (
    <div ref={composer} className="proving-stack proving-stack--close" onKeyUp={onLeave} onBlur={onLeave}>
      <ActionBox
        prompt={`❛ Your turn, ${seat}: what do you do?`}
        text={text}
        onChange={onChange}
        disabled={isRunning}
        onSend={take}
      />
      <div className="proving-foot">
        <span>{children}</span>
        <Button look="primary" disabled={!canTake} onClick={onTake}>
          {isRunning ? "Taking your turn..." : "Take turn"}
        </Button>
      </div>
      {error !== null && (
        <AiErrorNotice
          kind={kind}
          message={message}
          where="Tavro AI · Proving Ground"
          testId="proving-turn-error"
          onRetry={onRetry || undefined}
        />
      )}
    </div>
  );
}
