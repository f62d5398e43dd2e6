import type { ReactNode } from "react";

interface AppFrameProps {
  sidebar?: ReactNode;
  /** What the screen is called, for whoever hears that the keyboard has come to it. */
  label?: string | undefined;
  children: ReactNode;
}

/** Sidebar and screen side by side. Below 1024 pixels the sidebar is a drawer. */
export function AppFrame({ sidebar, label, children }: AppFrameProps) {
  return (
    <div className={sidebar ? "hvk-frame" : "hvk-frame hvk-frame--alone"}>
      {sidebar}
      <main className="hvk-main" id="main" tabIndex={-1} aria-label={label}>
        {children}
      </main>
    </div>
  );
}
