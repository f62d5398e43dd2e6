import { useState } from "react";
import { dequal } from "dequal";

import { messageOf } from "../../../common/unknown-values.ts";
import { useLoaded } from "../../store/world-data.ts";
import { useWorldProfileStore, type WorldProfile } from "../../store/world-profile-store.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { Button } from "../../widgets/button.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { Skeleton } from "../../widgets/skeleton.tsx";
import { useWindowCloseGuard } from "../../services/close-guard.ts";
import { WorldProfileFields } from "../worlds/new-world-profile-fields.tsx";

/** Otherwise the refusal, or nothing when the form shows a newer version instead. */
type Outcome = "saved" | { refusal: string | null };

/** What kind of world the open one is. */
export function WorldProfileSection() {
  const status = useLoaded(useWorldProfileStore);
  const { profile, token } = useWorldProfileStore();
  const [outcome, setOutcome] = useState<Outcome>();
  return (
    <section className="settings__part" data-testid="settings-world-profile">
      <h2 className="hvk-heading">Type and genre</h2>
      <p className="hvk-note">
        World Builder uses these to choose the questions it asks. Not sure yet keeps to general questions.
      </p>
      {status === "error" ? (
        <SeverityNotice severity="danger">
          <b>Tavro could not read this world’s type and genre.</b>{" "}
          <Button look="link" onClick={() => void useWorldProfileStore.getState().refresh()}>
            Try again
          </Button>
        </SeverityNotice>
      ) : status === "ready" || token !== null ? (
        // Made anew with each read, so that it shows what the file holds.
        <WorldProfileEditor key={JSON.stringify(token)} saved={profile} onOutcome={setOutcome} />
      ) : (
        <div aria-busy="true" data-testid="world-profile-loading">
          <Skeleton widths={[70, 55]} />
        </div>
      )}
      {outcome === "saved" && (
        <SeverityNotice severity="ok" variant="plain" live glyph="✓" data-testid="world-profile-saved">
          Saved. World Builder will use these from its next question.
        </SeverityNotice>
      )}
      {typeof outcome === "object" && (
        <SeverityNotice
          severity="danger"
          live
          data-testid="world-profile-refused"
          actions={
            outcome.refusal !== null && (
              <Button
                size="small"
                onClick={() => {
                  setOutcome(undefined);
                  void useWorldStore.getState().reload();
                }}
              >
                Read the world again
              </Button>
            )
          }
        >
          Your changes were not saved.{" "}
          {outcome.refusal ?? "The file had been changed meanwhile. This is what it holds now."}
        </SeverityNotice>
      )}
    </section>
  );
}

interface WorldProfileEditorProps {
  saved: WorldProfile;
  /** Nothing while the person is still changing things. */
  onOutcome: (outcome: Outcome | undefined) => void;
}

export function WorldProfileEditor({ saved, onOutcome }: WorldProfileEditorProps) {
  const [draft, setDraft] = useState(saved);
  const [isSaving, setSaving] = useState(false);
  const isChanged = !dequal(draft, saved);

  async function save(): Promise<boolean> {
    onOutcome(undefined);
    setSaving(true);
    const { save: keep, refresh } = useWorldProfileStore.getState();
    try {
      await keep(tidied(draft));
      onOutcome("saved");
      return true;
    } catch (error) {
      console.warn("[devadidov] the world's type and genre were not saved:", error);
      const { token } = useWorldProfileStore.getState();
      await refresh();
      const isNewer = !dequal(useWorldProfileStore.getState().token, token);
      onOutcome({ refusal: isNewer ? null : messageOf(error) });
      return false;
    } finally {
      setSaving(false);
    }
  }
  const undo = () => setDraft(saved);
  useWindowCloseGuard(isChanged, { canSave: true, isSaving, save, discard: undo });

  return (
    <>
      <WorldProfileFields
        value={draft}
        disabled={isSaving}
        onChange={(next) => {
          onOutcome(undefined);
          setDraft(next);
        }}
      />
      <div className="hvk-actions">
        <Button
          disabled={!isChanged}
          busy={isSaving}
          busyLabel="Saving…"
          onClick={() => void save()}
          data-testid="world-profile-save"
        >
          Save
        </Button>
        {isChanged && !isSaving && (
          <Button look="quiet" onClick={undo} data-testid="world-profile-undo">
            Undo changes
          </Button>
        )}
      </div>
    </>
  );
}

/** Only the genre "other" has a name of its own, and spaces are none. */
function tidied({ genre_name, ...profile }: WorldProfile): WorldProfile {
  const name = profile.genre === "other" ? genre_name?.trim() : undefined;
  return { ...profile, genre_name: name || null };
}
