/*
 * Shows the files that came with a proposed change, each with its name, kind, size and, where
 * allowed, a picture. Every file asks the bridge for its own preview, and the answer decides what
 * stands under the name: a spinner until it comes, then a note or the reason why there is none.
 * The inbox store takes part only through its generation, which makes a failed preview ask again
 * after each new listing.
 */
import { useEffect, useMemo, useState } from "react";

import { type ProposalFilePreview, SAFE_INLINE_PREVIEW_SRC } from "../../../common/collab/change-review.ts";
import type { ProposalBinary } from "../../../common/collab/proposals.ts";
import { sanitiseDisplayText } from "../../../common/display-text.ts";
import { messageOf } from "../../../common/unknown-values.ts";
import { bridge } from "../../bridge/devadidov.ts";
import { useNewestQuestion } from "../../services/newest-question.ts";
import { Icon } from "../../widgets/icon.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { Spinner } from "../../widgets/spinner.tsx";
import { asSentence } from "../as-sentence.ts";
import { useInboxStore } from "./inbox-store.ts";

export interface ProposedFilesProps {
  changesetUid: string;
  files: readonly ProposalBinary[];
}

/** The files that came with a change, so that none is accepted unseen. */
export function ProposedFiles({ changesetUid, files }: ProposedFilesProps) {
  return (
    <section className="hvk-change" data-testid="change-files">
      <header>
        <Icon name="paperclip" />
        <h2 className="hvk-change__name">Sent with this change</h2>
      </header>
      <p className="hvk-note">A file enters your world only with an accepted field that mentions it.</p>
      {files.map((file) => (
        <ProposedFile key={file.binaryId} changesetUid={changesetUid} file={file} />
      ))}
    </section>
  );
}

function ProposedFile({ changesetUid, file }: { changesetUid: string; file: ProposalBinary }) {
  const preview = usePreview(changesetUid, file.binaryId);
  // Turned round, `gnp.exe` would read as a picture.
  const name = sanitiseDisplayText(file.filename);
  // A photo's text has millions of letters, too many to look through at each key in the search field.
  const picture = useMemo(() => pictureIn(preview), [preview]);
  return (
    <figure className="wr-file" data-testid="change-file">
      {picture !== null && <img src={picture} alt={name} />}
      <figcaption>
        <bdi>{name}</bdi>{" "}
        <span className="hvk-note">
          {file.kind === "image" ? "Picture" : "File"} · {sizeText(file.byteSize)}
        </span>
      </figcaption>
      {!preview && <Spinner>Fetching it…</Spinner>}
      {preview?.ok && preview.previewPolicy === "metadata-only" && (
        <p className="hvk-note">{asSentence(preview.note)}</p>
      )}
      {preview?.ok === false && <SeverityNotice severity="warn">{asSentence(preview.reason)}</SeverityNotice>}
    </figure>
  );
}

function pictureIn(preview: ProposalFilePreview | null): string | null {
  const isInline = preview?.ok && preview.previewPolicy === "inline";
  // Being marked as inline is not enough: the address must also match the shared pattern, or no
  // picture is drawn and only the caption remains.
  return isInline && SAFE_INLINE_PREVIEW_SRC.test(preview.dataUrl) ? preview.dataUrl : null;
}

function usePreview(changesetUid: string, binaryId: string): ProposalFilePreview | null {
  const [preview, setPreview] = useState<ProposalFilePreview | null>(null);
  const ask = useNewestQuestion();
  // Every listing tries again to fetch what is missing.
  const generation = useInboxStore((inbox) => inbox.generation);
  // A refusal leaves this false, so storing one does not set off another request by itself; the
  // next generation does.
  const isShown = preview?.ok === true;
  useEffect(() => {
    // A preview that has arrived is kept, and later listings do not fetch it again.
    if (isShown) return;
    // Asked before the request goes out, so that an answer overtaken by a newer request is
    // dropped.
    const isWanted = ask();
    void bridge()
      .proposalBinaryPreview(changesetUid, binaryId)
      .catch((error: unknown) => ({ ok: false, reason: messageOf(error) }) as const)
      .then((answer) => isWanted() && setPreview(answer));
  }, [ask, changesetUid, binaryId, generation, isShown]);
  return preview;
}

function sizeText(bytes: number): string {
  // Rounded up, so that even a file of one byte reads as 1 KB. 1,572,864 bytes make 1536 KB, which
  // is shown as 1.5 MB.
  const kilobytes = Math.ceil(bytes / 1024);
  return kilobytes < 1024 ? `${kilobytes} KB` : `${(kilobytes / 1024).toFixed(1)} MB`;
}
