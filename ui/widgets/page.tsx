import type { ReactNode } from "react";
import { classNames } from "./class-names.ts";
import { keepCaret } from "./typing-target.ts";

export interface PageProps {
  /** At most 760 pixels wide. */
  narrow?: boolean | undefined;
  /** The first thing is a banner and touches the top bar. */
  flush?: boolean | undefined;
  /** What acts on the whole screen and stays in view: Save, or Back and Next. */
  foot?: ReactNode;
  className?: string | undefined;
  children: ReactNode;
  "data-testid"?: string | undefined;
}

/** The scrolling part of a screen under the top bar. */
export function Page({ narrow, flush, foot, className, children, "data-testid": testId }: PageProps) {
  return (
    <>
      <div className="hvk-scroll">
        <div
          className={classNames(
            "hvk-page",
            narrow && "hvk-page--narrow",
            flush && "hvk-page--flush",
            className,
          )}
          data-testid={testId}
        >
          {children}
        </div>
      </div>
      {foot && (
        <footer className="hvk-footbar" onMouseDown={keepCaret}>
          {foot}
        </footer>
      )}
    </>
  );
}

/** Text or work in the middle, a rail of small things beside it; on narrow windows below it. */
export function SplitPage({ rail, children }: { rail: ReactNode; children: ReactNode }) {
  return (
    <div className="hvk-split">
      <div>{children}</div>
      <aside className="hvk-rail">{rail}</aside>
    </div>
  );
}

export interface WizardPageProps {
  /** The question. */
  title: string;
  /** Why it is asked. */
  why?: ReactNode;
  /** For example "3 of 9". */
  progress?: string | undefined;
  /** Back, Skip, Next. */
  actions: ReactNode;
  children: ReactNode;
}

/** One question at a time. */
export function WizardPage({ title, why, progress, actions, children }: WizardPageProps) {
  return (
    <section className="hvk-wizard">
      <div>
        {progress && <p className="hvk-eyebrow">{progress}</p>}
        <h1 className="hvk-title">{title}</h1>
        {why && <p className="hvk-text">{why}</p>}
      </div>
      {children}
      <div className="hvk-actions">{actions}</div>
    </section>
  );
}
