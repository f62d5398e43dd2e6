/*
 * Shows questions about files that carry the same identity, and notices about copies that were
 * given one of their own. A report with a `pausedSentence` goes to the banner, one without to the
 * settings, so a question stands in one of the two places. Both draw it with `IdentityAsks`, where
 * a press calls `onAnswer` with the question's key, the paths to change and the shared uid. That
 * key comes back as `busy` and locks the buttons until it is null again. Sentences that name a
 * hidden entry are replaced before they are drawn.
 */
import { counted } from "../../common/display-words.ts";
import {
  ALL_BIN_CLASHES,
  useIdentityReportStore,
  type IdentityAsk,
  type IdentityReport,
} from "../store/identity-report.ts";
import { useSettingsStore } from "../store/settings-store.ts";
import { useHiddenEntryFinder } from "../store/use-visible-entries.ts";
import { Findings } from "../history/findings.tsx";
import { Button } from "../widgets/button.tsx";
import { Icon } from "../widgets/icon.tsx";
import { SeverityNotice } from "../widgets/severity-notice.tsx";
import { useAttempt } from "../widgets/use-attempt.ts";

/** Files that claim the same identity: the questions only the person can answer, and what was mended without them. */

type AnswerAsk = (askKey: string, paths: readonly string[], fromUid: string) => unknown;

export interface IdentityAsksProps {
  asks: readonly IdentityAsk[];
  /** The key of the question that is being answered. */
  busy: string | null;
  /**
   * Drawn once below all questions, not beside the one that failed; null or an empty string draws
   * nothing.
   */
  error: string | null;
  /** `paths` are the files that get a new identity. */
  onAnswer: AnswerAsk;
}

/**
 * For example `bin-clash:u2`. It tells the questions apart for React and is compared with `busy`,
 * so the kind has to be in it: the same uid may turn up in a question of each kind.
 */
const askKey = ({ kind, fromUid }: IdentityAsk): string => `${kind}:${fromUid}`;

/** Saving waits for these answers, so they cannot wait in the settings. */
const belongInBanner = ({ asks, pausedSentence }: IdentityReport): boolean =>
  asks.length > 0 && pausedSentence !== null;

/**
 * Several questions are counted as questions, a single one by its files: three `paths` give "3
 * files claim…", two give "Two files claim…". A bin clash is always a pair, the file in the world
 * and the one in the Bin.
 */
function headingOf(asks: readonly IdentityAsk[]): string {
  const [ask] = asks;
  if (asks.length > 1) return `${asks.length} questions about files that claim to be the same thing`;
  const count = ask?.kind === "which-is-original" ? ask.paths.length : 2;
  return `${count > 2 ? count : "Two"} files claim to be the same thing`;
}

/** A whole folder may have been copied, and the page has other things to show. */
const AT_ONCE = 3;

/**
 * Draws the first three questions, and after them what concerns all. The button that ends every
 * bin clash at once counts the whole list, so it also appears when the second clash is beyond
 * those three. Any `busy` value locks it, but only `ALL_BIN_CLASHES` changes its words.
 */
export function IdentityAsks({ asks, busy, error, onAnswer }: IdentityAsksProps) {
  // Five questions leave 2 for later. With fewer than three this is negative, which is why the
  // line below asks for more than zero.
  const later = asks.length - AT_ONCE;
  const namesHidden = useHiddenEntryFinder();
  return (
    <>
      {asks.slice(0, AT_ONCE).map((ask) => (
        <div key={askKey(ask)} className="shell-ask">
          {namesHidden(ask.sentence) ? (
            <HiddenQuestion />
          ) : (
            <>
              <p>{ask.sentence}</p>
              <div className="hvk-actions">
                <Answers ask={ask} busy={busy} onAnswer={onAnswer} />
              </div>
            </>
          )}
        </div>
      ))}
      {asks.filter(({ kind }) => kind === "bin-clash").length > 1 && (
        <div className="hvk-actions">
          <Button
            look="primary"
            size="small"
            disabled={busy !== null}
            onClick={() => void useIdentityReportStore.getState().endBinClashes()}
          >
            {busy === ALL_BIN_CLASHES ? "Working…" : "Give each its own identity"}
          </Button>
        </div>
      )}
      {later > 0 && <p className="hvk-note">{counted(later, "more question")} after these.</p>}
      {error && (
        <p className="shell-danger" role="alert">
          {error}
        </p>
      )}
    </>
  );
}

/** Nobody can choose between files whose names they do not see. */
function HiddenQuestion() {
  // Pressing the button changes only the view setting. The question itself is neither answered nor
  // dropped, and can be drawn with its real buttons once its names are no longer hidden.
  const { isBusy, problem, attempt } = useAttempt();
  const showAll = () => useSettingsStore.getState().updateView({ spoilerThreshold: "all" });
  return (
    <>
      <p>This is about an entry that the spoiler filter hides. To answer, let Tavro show everything.</p>
      <div className="hvk-actions">
        <Button
          size="small"
          busy={isBusy}
          onClick={() => void attempt(showAll, "The spoiler filter stays on.")}
        >
          Show everything
        </Button>
      </div>
      {problem && (
        <p className="shell-danger" role="alert">
          {problem}
        </p>
      )}
    </>
  );
}

/**
 * A bin clash has one possible answer and gets one button; the other kind gets a button for each
 * file, and the pressed one is the original.
 */
function Answers({
  ask,
  busy,
  onAnswer,
}: { ask: IdentityAsk } & Pick<IdentityAsksProps, "busy" | "onAnswer">) {
  const key = askKey(ask);
  // All file buttons of one question share its key, so they all say "Working…" together, while
  // those of other questions are locked with their usual words.
  const label = (words: string) => (busy === key ? "Working…" : words);
  if (ask.kind === "bin-clash") {
    return (
      <Button
        look="primary"
        size="small"
        disabled={busy !== null}
        onClick={() => onAnswer(key, [ask.livePath], ask.fromUid)}
      >
        {label(ask.button)}
      </Button>
    );
  }
  // The label drops only a closing ".md", so the folder stays readable and files of the same name
  // in two folders can be told apart.
  return ask.paths.map((path) => {
    // With the paths a, b and c, pressing a hands over b and c. A question with a single path
    // leaves nothing to hand over, and its button is disabled.
    const copies = ask.paths.filter((other) => other !== path);
    return (
      <Button
        key={path}
        size="small"
        disabled={busy !== null || copies.length === 0}
        onClick={() => onAnswer(key, copies, ask.fromUid)}
      >
        {label(path.replace(/\.md$/, ""))}
      </Button>
    );
  });
}

/**
 * Takes the place of the whole sentence, because the sentence is what gives the hidden name away.
 */
const HIDDEN_COPY = "A copy of an entry that the spoiler filter hides now has an identity of its own.";

export interface IdentityBannerProps extends Omit<IdentityAsksProps, "asks"> {
  report: IdentityReport | undefined;
  notices: readonly string[];
  /**
   * `index` is the place in `notices` as they were passed in.
   */
  onDismiss: (index: number) => void;
  onDismissAll: () => void;
}

/**
 * The questions and the notices are independent: either part may be drawn without the other.
 * `busy`, `error` and `onAnswer` are passed on untouched through `answering`.
 */
export function IdentityBanner({
  report,
  notices: sentences,
  onDismiss,
  onDismissAll,
  ...answering
}: IdentityBannerProps) {
  const namesHidden = useHiddenEntryFinder();
  // Hidden sentences are replaced, not filtered out. The list keeps its length and order, so the
  // index given to `onDismiss` still points at the right notice.
  const notices = sentences.map((sentence) => (namesHidden(sentence) ? HIDDEN_COPY : sentence));
  // Three notices get a banner each, four are folded into one. That one has no button for a single
  // notice and can only dismiss them all.
  const isMany = notices.length > AT_ONCE;
  return (
    <>
      {report && belongInBanner(report) && (
        <SeverityNotice
          severity="warn"
          variant="banner"
          live
          glyph={<Icon name="copy" />}
          data-testid="identity-asks"
        >
          <b>{headingOf(report.asks)}</b>
          <p>{report.pausedSentence}</p>
          <IdentityAsks asks={report.asks} {...answering} />
        </SeverityNotice>
      )}
      {isMany && (
        <SeverityNotice
          severity="info"
          variant="banner"
          data-testid="identity-notice"
          actions={
            <Button size="small" look="quiet" onClick={onDismissAll}>
              Dismiss
            </Button>
          }
        >
          <details className="hvk-fold">
            <summary>{counted(notices.length, "copied file")} got an identity of their own.</summary>
            <Findings items={notices} />
          </details>
        </SeverityNotice>
      )}
      {(isMany ? [] : notices).map((notice, index) => (
        <SeverityNotice
          // Two files may have the same sentence; only the place tells them apart.
          key={`${index} ${notice}`}
          severity="info"
          variant="banner"
          data-testid="identity-notice"
          actions={
            <Button size="small" look="quiet" onClick={() => onDismiss(index)}>
              Dismiss
            </Button>
          }
        >
          {notice}
        </SeverityNotice>
      ))}
    </>
  );
}

/** The banner of the open world. */
export function IdentityBanners() {
  // `notices` is read before the banner is built, so the costly search for hidden names, which
  // sits in `IdentityBanner`, is not even mounted when there is nothing to say.
  const { report, notices, busy, error, dismissNotice, dismissAllNotices, answer } = useIdentityReportStore();
  // To look for hidden names takes a look at every entry, after each save.
  if (notices.length === 0 && !(report && belongInBanner(report))) return null;
  return (
    <IdentityBanner
      report={report}
      notices={notices}
      busy={busy}
      error={error}
      onDismiss={dismissNotice}
      onDismissAll={dismissAllNotices}
      onAnswer={(...answered) => void answer(...answered)}
    />
  );
}

/** The questions that can wait, for the settings screen. */
export function IdentitySettingsAsks(
  props: Omit<IdentityAsksProps, "asks"> & { report: IdentityReport | undefined },
) {
  const { report, ...answering } = props;
  // The reverse of the banner's condition: what is left are questions whose report has no
  // `pausedSentence`, so nothing is asked twice.
  if (!report || report.asks.length === 0 || belongInBanner(report)) return null;
  return (
    <div className="settings__part">
      <SeverityNotice severity="warn" glyph={<Icon name="copy" />} data-testid="identity-settings-asks">
        <b>{headingOf(report.asks)}</b>
        <IdentityAsks asks={report.asks} {...answering} />
      </SeverityNotice>
    </div>
  );
}

/** The same, for the open world. */
export function IdentitySettingsSection() {
  // Uses the same store as the banner, so an answer under way there also locks the buttons here.
  const { report, busy, error, answer } = useIdentityReportStore();
  return (
    <IdentitySettingsAsks
      report={report}
      busy={busy}
      error={error}
      onAnswer={(...answered) => void answer(...answered)}
    />
  );
}
