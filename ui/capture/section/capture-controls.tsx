/** What the capture cards of both products have in common. */
import type {
  CaptureProduct,
  CaptureRefusalReason,
  SessionCaptureStatus,
} from "../../../common/capture/capture-wire.ts";
import { Button } from "../../widgets/button.tsx";
import { LinkButton } from "../../widgets/link-button.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { stopCapture } from "../capture-stores.ts";
import { VOICE_TO_TEXT_ROUTE } from "../capture-wording.ts";
import { captureNotices, captureRefusalView } from "./capture-texts.ts";
import { joinVoice, useVoiceStore } from "./voice-store.ts";

/**
 * It takes a label but no product, because `stopCapture` is called without one. The same button
 * can thus stop a capture that belongs to the other product's card, with that product's wording on
 * it.
 */
export function StopButton({ label }: { label: string }) {
  return (
    <Button icon="circle-stop" onClick={() => void stopCapture()}>
      {label}
    </Button>
  );
}

/**
 * Filtering by key works because the notices on a failed or interrupted end use the state's own
 * name as their key. With state "failed", the "failed" notice is dropped while "gaps" stays.
 */
export function CaptureNotices({ status }: { status: SessionCaptureStatus }) {
  // The line above them has just said how it ended.
  const notices = captureNotices(status).filter(({ key }) => key !== status.state);
  return notices.map(({ key, tone, text }) => (
    <SeverityNotice key={key} severity={tone}>
      {text}
    </SeverityNotice>
  ));
}

export function RefusedStart({ reason, product }: { reason: CaptureRefusalReason; product: CaptureProduct }) {
  const { headline, detail, offer } = captureRefusalView(reason, product);
  // The hook comes before the early return, since React needs the same hooks on every render.
  // Being in the call of another product does not count as having joined.
  const hasJoined = useVoiceStore(({ voice }) => voice.state === "connected" && voice.product === product);
  // Joining answers this refusal, so the notice goes away by itself as soon as the voice store
  // reports the connection.
  if (offer === "join-voice" && hasJoined) return null;
  return (
    <SeverityNotice severity="warn" live data-testid="capture-refusal">
      <div className="hvk-stack">
        <b>{headline}</b>
        <p>{detail}</p>
        {offer && (
          <div className="hvk-actions">
            {offer === "install-model" ? (
              <LinkButton size="small" href={`#${VOICE_TO_TEXT_ROUTE}`}>
                Open Voice-to-text
              </LinkButton>
            ) : (
              <Button size="small" onClick={() => void joinVoice(product)}>
                Join the voice call
              </Button>
            )}
          </div>
        )}
      </div>
    </SeverityNotice>
  );
}
