/*
 * Shows one library source for reading: the pedigree facts that have a value, then the whole text
 * or a single excerpt. The whole text comes in as a prop, while an excerpt is loaded over the
 * bridge when it is picked and then takes the place of the prop. Just the start of the chosen text
 * is rendered, and Read on lengthens it. Editing, removing and closing are left to the callbacks.
 */
import { useState } from "react";

import type { SourcePedigreeMeta } from "../../../common/studio/research.ts";
import { bridge } from "../../bridge/devadidov.ts";
import { useNewestQuestion } from "../../services/newest-question.ts";
import { useSourceLibraryStore } from "../../store/source-library-store.ts";
import { Button } from "../../widgets/button.tsx";
import { Facts } from "../../widgets/facts.tsx";
import { Select } from "../../widgets/select.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { SOURCE_TYPE_NAMES } from "./source-form.ts";

/** A whole novel at once would take seconds to lay out. */
const PORTION = 30_000;

interface SourceReaderProps {
  source: SourcePedigreeMeta;
  /** Null when its file cannot be read. */
  text: string | null;
  onEdit: () => void;
  onRemove: () => void;
  onClose: () => void;
}

export function SourceReader({ source, text, onEdit, onRemove, onClose }: SourceReaderProps) {
  const library = useSourceLibraryStore((state) => state.sources);
  // Counts characters, for the whole text and excerpts alike. A text of 70,000 shows 30,000, then
  // 60,000, then all of it, and the button goes because 70,000 is not above 90,000.
  const [length, setLength] = useState(PORTION);
  // Undefined means that the whole text is chosen. An object whose text is null is an excerpt that
  // could not be loaded.
  const [excerpt, setExcerpt] = useState<{ id: string; text: string | null }>();
  // Tests the object and not its text, so a failed excerpt shows the warning instead of falling
  // back to the whole text.
  const shown = excerpt ? excerpt.text : text;
  const { translation, excerpts = [] } = source;
  // Facts without a value stay in this list as undefined or an empty string, and are filtered out
  // on rendering.
  const facts = [
    ["Author", source.author],
    ["Era", source.era],
    ["Kind", SOURCE_TYPE_NAMES[source.type]],
    [
      "Derives from",
      library.flatMap(({ id, title }) => (source.derives_from?.includes(id) ? title : [])).join(", "),
    ],
    ["Topics", source.topics.join(", ")],
    [
      "Translation",
      translation &&
        [
          translation.translator,
          translation.year,
          `from ${translation.original_language}`,
          translation.license,
        ]
          .filter(Boolean)
          .join(", "),
    ],
    ["Taken from", source.canonical_url],
    ["Notes", source.notes],
  ] as const;

  const ask = useNewestQuestion();
  // The token is taken before the load, so when two parts are picked quickly, a slow first answer
  // cannot replace the second. The empty id takes one too, which voids a load still on its way
  // when the reader goes back to the whole text.
  async function showPart(id: string): Promise<void> {
    const isWanted = ask();
    const loaded =
      id === ""
        ? null
        : await bridge()
            .sourceLibraryLoadExcerpt(id)
            .catch(() => null);
    if (isWanted()) setExcerpt(id === "" ? undefined : { id, text: loaded?.content ?? null });
  }

  return (
    <section className="research" aria-label="Source">
      <div className="research__row">
        <h2>{source.title}</h2>
        <Button look="quiet" onClick={onClose}>
          All sources
        </Button>
        <Button look="danger" onClick={onRemove}>
          Move to Bin
        </Button>
        <Button onClick={onEdit}>Edit</Button>
      </div>
      <Facts facts={facts.filter(([, value]) => value)} />
      {excerpts.length > 0 && (
        <Select
          aria-label="Part to read"
          value={excerpt?.id ?? ""}
          onChange={(id) => void showPart(id)}
          options={[
            { value: "", label: "The whole text" },
            ...excerpts.map(({ id, topic }) => ({ value: id, label: `Excerpt: ${topic}` })),
          ]}
        />
      )}
      {shown === null ? (
        <SeverityNotice severity="warn">This text could not be read from its file.</SeverityNotice>
      ) : (
        <div className="research__reading">{shown.slice(0, length)}</div>
      )}
      {shown !== null && shown.length > length && (
        <div>
          <Button onClick={() => setLength(length + PORTION)}>Read on</Button>
        </div>
      )}
    </section>
  );
}
