import { AppDialog } from "../widgets/app-dialog.tsx";
import { Button } from "../widgets/button.tsx";
import { useAgreementStore } from "./agreement.ts";

/** The agreement, while the person is asked to accept it. */
export function AgreementDialog() {
  const asked = useAgreementStore((state) => state.asked);
  if (!asked) return null;
  return (
    <AppDialog
      wide
      title="Before you begin"
      data-testid="agreement-dialog"
      actions={
        <>
          <Button look="quiet" data-testid="agreement-decline" onClick={() => asked.answer(false)}>
            I do not accept
          </Button>
          <Button look="primary" data-testid="agreement-accept" onClick={() => asked.answer(true)}>
            Accept and continue
          </Button>
        </>
      }
    >
      <p className="hvk-text">Please read the licence under which you use Tavro.</p>
      {/* Takes the focus, so that the arrow keys scroll the text at once. */}
      <div className="shell-agreement" tabIndex={0} data-autofocus role="region" aria-label="The licence">
        {asked.text}
      </div>
    </AppDialog>
  );
}
