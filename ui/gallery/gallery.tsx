/** Every widget in every state, for development. `node tools/gallery.mjs` bundles and shows it. */
import "../styles/index.css";
import "./gallery.css";
import { useState } from "react";
import { createRoot } from "react-dom/client";
import themes from "../styles/themes.json" with { type: "json" };
import { DialogHost } from "../services/dialogs.tsx";
import { ControlsPage } from "./controls-page.tsx";
import { FloatingPage } from "./floating-page.tsx";
import { LibraryPage } from "./library-page.tsx";
import { EntryPage } from "./entry-page.tsx";
import { ReadingPage } from "./reading-page.tsx";

/**
 * Each key serves three times: as the value of `page` in the address, as the text of a button and
 * as a member of PageName. A new page needs just a line here to get its button.
 */
const pages = {
  controls: ControlsPage,
  floating: FloatingPage,
  library: LibraryPage,
  entry: EntryPage,
  reading: ReadingPage,
};
type PageName = keyof typeof pages;

function Gallery() {
  const asked = new URLSearchParams(location.search);
  const [theme, setTheme] = useState(asked.get("theme") ?? "hearth");
  // The address gives the first value only; pressing a button changes the state and leaves the
  // address alone. The cast checks nothing at run time, so `page` in the address has to be one of
  // the keys above.
  const [page, setPage] = useState<PageName>((asked.get("page") ?? "controls") as PageName);
  // A slug that the theme list does not hold gets the mode "dark".
  const mode = themes.themes.find(({ slug }) => slug === theme)?.mode ?? "dark";
  // Sets data-theme and data-theme-mode on the html element, outside React's tree. It runs while
  // rendering, so the attributes are in place before the page below is rendered.
  Object.assign(document.documentElement.dataset, { theme, themeMode: mode });
  const Page = pages[page];
  return (
    <>
      {!asked.has("bare") && (
        <nav className="gallery-nav" aria-label="Gallery">
          {Object.keys(pages).map((name) => (
            <button key={name} aria-pressed={name === page} onClick={() => setPage(name as PageName)}>
              {name}
            </button>
          ))}
          {themes.themes.map(({ slug, name }) => (
            <button key={slug} aria-pressed={slug === theme} onClick={() => setTheme(slug)}>
              {name}
            </button>
          ))}
        </nav>
      )}
      <Page />
      <DialogHost />
    </>
  );
}

const root = document.getElementById("root");
if (!root) throw new Error("The gallery page has no root element.");
createRoot(root).render(<Gallery />);
