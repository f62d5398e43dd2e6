/*
 * Lets the user tie a picture to an entry by hand, from the matcher's alternatives or from a
 * search over the candidates. Both ways end in assign, which builds a manual match and gives it to
 * onAssign. Saving it and closing the dialog are left to the caller. The strength badge is
 * exported because the table shows scores with it too.
 */
import { useState } from "react";

import { worldAssetUrlFor } from "../../../common/asset-url.ts";
import type { ArtworkImportView, ArtworkMatch, ArtworkPair } from "../../../common/studio/artwork.ts";
import { foldForSearch } from "../../store/rules/folded-text.ts";
import { useSchemasStore } from "../../store/schemas-store.ts";
import { AppDialog, DialogText } from "../../widgets/app-dialog.tsx";
import { Button } from "../../widgets/button.tsx";
import { SearchInput } from "../../widgets/search-input.tsx";
import { typeNameOf } from "../shared/studio-entries.ts";
import { explainMatch, type MatchCandidate } from "./artwork-match.ts";

export function MatchStrength({ score }: { score: number }) {
  // Rounding comes before the comparison, so 0.846 becomes 85% and reads "Strong". The limits 85
  // and 60 mirror HIGH and MEDIUM in artwork-match.ts but are written out again, so a change there
  // needs one here.
  const percent = Math.round(score * 100);
  const label = percent >= 85 ? "Strong" : percent >= 60 ? "Likely" : percent > 0 ? "Weak" : "None";
  return (
    <span
      className="studio-strength"
      title={`Match strength ${percent}%`}
      data-strength={percent >= 85 ? "high" : percent >= 60 ? "middle" : "low"}
    >
      {label} · {percent}%<i style={{ width: `${percent}%` }} />
    </span>
  );
}

interface AssignDialogProps {
  picture: ArtworkImportView;
  candidates: readonly MatchCandidate[];
  pairs: readonly ArtworkPair[];
  nameOf: (entry: { entry_type: string; entry_id: string }) => string;
  onAssign: (match: ArtworkMatch) => void;
  onClose: () => void;
}

export function AssignDialog({ picture, candidates, pairs, nameOf, onAssign, onClose }: AssignDialogProps) {
  const schemas = useSchemasStore((state) => state.schemas);
  const [search, setSearch] = useState("");
  // An empty search must be caught below, since every text includes the empty string and the first
  // six candidates would appear unasked. Names are folded like the search text, while ids are
  // compared as they are stored.
  const wanted = foldForSearch(search.trim());
  const found =
    wanted === ""
      ? []
      : candidates
          .filter(({ name, id }) => foldForSearch(name).includes(wanted) || id.includes(wanted))
          .slice(0, 6);
  // An alternative brings its score along, so the table can still show a percentage. A search
  // result passes null, as nothing was measured. The method "manual" makes explainMatch answer
  // before it looks at band or ambiguity.
  const assign = (entry_type: string, entry_id: string, score: number | null) =>
    onAssign({ entry_type, entry_id, score, method: "manual", band: "none", ambiguous: false });
  // The title depends on whether the matcher left alternatives. "Has artwork" on a search result
  // is a hint and does not block the choice.
  return (
    <AppDialog
      eyebrow={picture.original_filename}
      title={picture.alts.length > 0 ? "Other likely entries" : "Assign to an entry"}
      onClose={onClose}
      actions={
        <Button look="quiet" onClick={onClose}>
          Cancel
        </Button>
      }
    >
      <div className="studio-section">
        <img className="studio-picture" alt="" src={worldAssetUrlFor(picture.world_path)} />
        <DialogText>{explainMatch(picture, nameOf)}</DialogText>
        {picture.alts.map((alt) => (
          <Button
            key={`${alt.entry_type}/${alt.entry_id}`}
            onClick={() => assign(alt.entry_type, alt.entry_id, alt.score)}
          >
            {nameOf(alt)} <span className="hvk-note">{typeNameOf(schemas, alt.entry_type)}</span>{" "}
            <MatchStrength score={alt.score} />
          </Button>
        ))}
        <SearchInput
          autoFocus
          label="Search entries to assign"
          placeholder={`Search all ${candidates.length} entries`}
          value={search}
          onChange={setSearch}
        />
        {found.map(({ type, id, name }) => (
          <Button key={`${type}/${id}`} onClick={() => assign(type, id, null)}>
            {name}{" "}
            <span className="hvk-note">
              {typeNameOf(schemas, type)} ·{" "}
              {pairs.some((pair) => pair.entry_type === type && pair.entry_id === id)
                ? "has artwork"
                : "no artwork"}
            </span>
          </Button>
        ))}
      </div>
    </AppDialog>
  );
}
