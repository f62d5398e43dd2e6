import { manifestOf, useWorldManifestStore } from "../../store/world-identity-store.ts";

/** What is missing on the other computer, while the sync says that everything is in step. */
export function CampaignsStay() {
  const world = useWorldManifestStore(({ resolution }) => manifestOf(resolution)?.world_uid);
  if (world === undefined) return null;
  return (
    <p className="hvk-note">
      Campaigns do not sync: each stays on the computer where it was made. To take them along, copy{" "}
      <code className="hvk-code">.halvek/{world}/campaigns</code> from the world’s folder on that computer to
      the same place on the other one.
    </p>
  );
}
