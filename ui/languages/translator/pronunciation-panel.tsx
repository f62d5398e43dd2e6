/*
 * Shows a translation word by word with how each word is said, and asks for what is missing.
 * `usePronunciations` supplies the tokens, the answers so far, the words still missing and the
 * progress of a run; the panel only draws these and calls `pronounce`, with all missing words or
 * with a single one. Answers are looked up by a token's key, so a word that occurs twice shares
 * one.
 */
import { counted } from "../../../common/display-words.ts";
import { Button } from "../../widgets/button.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { VoicingProgress } from "../vocabulary/voicing-report.tsx";
import { CopyTextButton } from "./copy-text-button.tsx";
import { guideAsText } from "./pronunciation-guide.ts";
import { usePronunciations } from "./use-pronunciations.ts";

export function PronunciationPanel(props: { languageId: string; translation: string; canUseAi: boolean }) {
  const { tokens, said, missing, progress, pronounce, stop } = usePronunciations(
    props.languageId,
    props.translation,
  );
  // `progress` is not null during a run, and then neither all the words nor a single one can be
  // asked for.
  const canAsk = props.canUseAi && progress === null;
  // Three words that failed with the same message give one notice. The empty array drops words
  // that have no error.
  const problems = new Set(
    missing.map(({ key }) => said.get(key)).flatMap((one) => (one?.source === "error" ? one.message : [])),
  );
  // The guide and its copy button appear with the first entry in `said`, even if that is an error.
  return (
    <section className="translator-section" aria-label="Pronunciation">
      <div className="language-head">
        <h2 className="hvk-eyebrow">Pronunciation</h2>
        {said.size > 0 && <CopyTextButton label="Copy the guide" text={guideAsText(tokens, said)} />}
        {missing.length > 0 && (
          <Button size="small" icon="volume-2" disabled={!canAsk} onClick={() => void pronounce(missing)}>
            Ask how to say {counted(missing.length, "word")}
          </Button>
        )}
      </div>
      {progress && <VoicingProgress {...progress} onStop={stop} />}
      {said.size > 0 && (
        <p className="pronunciation-guide" data-testid="pronunciation-guide">
          {tokens.map((token, position) => {
            // Punctuation is not looked up, and gets no "?" either. A word without an answer does.
            const found = token.isPunctuation ? undefined : said.get(token.key);
            return (
              <span
                key={position}
                data-source={found?.source}
                data-punctuation={token.isPunctuation || undefined}
              >
                <span className="language-word">{token.text}</span>
                {found?.source === "error" ? (
                  <Button
                    look="link"
                    disabled={!canAsk}
                    title={found.message}
                    aria-label={`Try ${token.text} again`}
                    onClick={() => void pronounce([token])}
                  >
                    Try again
                  </Button>
                ) : (
                  !token.isPunctuation && <span className="hvk-note">{found?.pronunciation ?? "?"}</span>
                )}
              </span>
            );
          })}
        </p>
      )}
      {[...problems].map((message) => (
        <SeverityNotice key={message} severity="warn" live>
          {message}
        </SeverityNotice>
      ))}
    </section>
  );
}
