import type { ReactNode } from "react";

/** Sidebar and screen side by side. Below 1024 pixels the sidebar is a drawer. */
export function AppFrame({ sidebar, children }: { sidebar?: ReactNode; children: ReactNode }) {
  return (
    <div className={sidebar ? "hvk-frame" : "hvk-frame hvk-frame--alone"}>
      {sidebar}
      <main className="hvk-main" id="main" tabIndex={-1}>
        {children}
      </main>
    </div>
  );
}
