import type { LiveStage, StageChange } from "../scenes/live-stage.ts";
import type { CampaignScene } from "../store/scene-deck.ts";
import { pressStage, useStageState } from "./publishing/stage-changes.ts";
import { StageNotice } from "./stage-notice.tsx";
import { useLiveSession } from "./use-closing.ts";

const PRESSES = {
  putLive: (sceneUid: string) => void pressStage({ kind: "put", sceneUid }),
  change: (scene: CampaignScene, make: (live: LiveStage) => StageChange, { forced = false } = {}) =>
    void pressStage({ kind: "change", sceneUid: scene.scene_uid, make, forced }),
  clear: () => void pressStage({ kind: "clear" }),
};

/** The stage as the hosted table last confirmed it. `live` is null while this campaign has no table. */
export function useLiveStage() {
  const sessionUid = useLiveSession();
  const { shown, previews, busy } = useStageState();
  const live = shown?.live.sessionUid === sessionUid ? shown.live : null;
  return {
    ...PRESSES,
    live,
    /** As it was sent, without the edits that still wait here. */
    scene: (live && shown?.scene) ?? null,
    previews: live ? previews : [],
    busy: live !== null && busy,
    notice: (
      <div className="table-stage-notice">
        <StageNotice />
      </div>
    ),
  };
}
