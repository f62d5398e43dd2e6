/** What the owner has written for the community, and the weekly programme. */
import { create } from "zustand";

import type { OwnerOperationResult } from "../../../common/owner/answers.ts";
import { isUnconfirmed, type OwnerFailure } from "../../../common/owner/failures.ts";
import type { OwnerOperationRequest } from "../../../common/owner/operations.ts";
import { newestQuestion } from "../../services/newest-question.ts";
import { type Overview, overviewRows, programmeRows, type Programmes } from "./community-rows.ts";
import { hasArrived } from "./arrived-change.ts";
import { ownerCallsOf } from "./owner-calls.ts";

interface OwnerCommunityState {
  overview: Overview | null;
  overviewFailure: OwnerFailure | null;
  programmes: Programmes | null;
  programmesFailure: OwnerFailure | null;
  loadOverview: () => Promise<void>;
  loadProgrammes: () => Promise<void>;
  previewReset: () => Promise<OwnerOperationResult<"community-reset-preview"> | null>;
  /** Throws the failure's sentence, which is how a form shows it. */
  save: (request: OwnerOperationRequest) => Promise<void>;
}

export const useOwnerCommunityStore = create<OwnerCommunityState>()((set, get, store) => {
  const { run } = ownerCallsOf(store);
  const [askOverview, askProgrammes] = [newestQuestion(), newestQuestion()];
  return {
    overview: null,
    overviewFailure: null,
    programmes: null,
    programmesFailure: null,

    async loadOverview() {
      const isWanted = askOverview();
      const answer = await run({ op: "community-overview" });
      if (answer && isWanted())
        set(
          answer.ok
            ? { overview: overviewRows(answer.value.community), overviewFailure: null }
            : { overviewFailure: answer },
        );
    },

    async loadProgrammes() {
      const isWanted = askProgrammes();
      const answer = await run({ op: "community-programmes" });
      if (answer && isWanted())
        set(
          answer.ok
            ? { programmes: programmeRows(answer.value.programmes), programmesFailure: null }
            : { programmesFailure: answer },
        );
    },

    previewReset: () => run({ op: "community-reset-preview" }),

    async save(request) {
      const answer = await run(request);
      if (!answer) return;
      await (/programme|reset/.test(request.op) ? get().loadProgrammes() : get().loadOverview());
      if (answer.ok) return;
      if (isUnconfirmed(answer)) {
        // When only the answer was lost, the change is there. Sent again, it would be made twice.
        if (hasArrived(request, get())) return;
        // A look that failed as well says that nothing was changed, which nobody knows.
        const { overviewFailure, programmesFailure } = get();
        set({
          overviewFailure: overviewFailure && answer,
          programmesFailure: programmesFailure && answer,
        });
      }
      throw new Error(answer.message);
    },
  };
});
