/** The parts of the campaign screen that the stage and the hosted table bring. */
export { SceneTab } from "./scenes/scene-tab.tsx";
export { MapsTab } from "./board/maps-tab.tsx";
export { AudienceStagePreview } from "./scenes/audience-stage-preview.tsx";

export { SessionControls } from "./hosted/session-controls.tsx";
export { ClosingStrip } from "./hosted/closing-strip.tsx";
export { YourTable } from "./hosted/your-table.tsx";
export { LocalSessionStrip } from "./hosted/local-session-strip.tsx";
export { TableKeeper } from "./hosted/table-keeper.ts";
export { useLiveCampaignUid } from "./hosted/live-state-watch.ts";
