/** The page of our own chooser. It only draws what `choosing.ts` answers, and tells what the person did. */
import { escapeMarkup } from "../../common/markup-text.ts";
import { type BoxColours, boxHead } from "../message-box.ts";
import type { ChooserRequest } from "./choosing.ts";

export const CHOOSER_SIZE = { width: 640, height: 520 };

/**
 * `button` and `nothing` go into the page unescaped, so they must stay free of markup. The
 * button's text is also state: the script sends "replace" once it differs from the label it began
 * with. A `button` that read “Replace” would send "confirm" again and get the same question back.
 */
const WORDS = {
  file: { title: "Choose a file", button: "Open", nothing: "There is nothing to choose in here." },
  folder: {
    title: "Choose a folder",
    button: "Choose",
    nothing: "This folder has no others in it. “Choose” takes this one.",
  },
  "new-file": { title: "Save as", button: "Save", nothing: "There is nothing in here yet." },
};

/**
 * A mask uses the drawing's opacity, so the black stroke is not seen and the colour comes from the
 * `background` beside it. `encodeURIComponent` leaves single quotes alone, so the SVG's attributes
 * can use them inside the double-quoted `url`.
 */
const mask = (path: string) =>
  `url("data:image/svg+xml,${encodeURIComponent(`<svg xmlns='http://www.w3.org/2000/svg' viewBox='0 0 24 24'><path d='${path}' fill='none' stroke='black' stroke-width='2' stroke-linejoin='round'/></svg>`)}") center / contain no-repeat`;

/**
 * `[hidden]` needs `!important`, or the `display: flex` of `.row` would show the hidden row for a
 * new folder. The rule with `select:has(option) + .nothing` works only while that paragraph
 * directly follows the list. `option:checked::before` has to stay below `option.folder::before`:
 * both are equally specific, and the later one colours the icon of a marked folder.
 */
const STYLE = `
  main { display: flex; flex-direction: column; gap: 12px; box-sizing: border-box; height: 100vh; }
  h1, p { margin: 0; }
  [hidden], p:empty { display: none !important; }
  p { color: var(--text); }
  .row { display: flex; gap: 8px; align-items: center; }
  .row button { background: transparent; border-color: var(--line); color: var(--text); white-space: nowrap; }
  input, select { font: inherit; color: inherit; background: transparent; border: 1px solid var(--line); border-radius: 4px; }
  input { flex: 1; min-width: 0; padding: 5px 8px; }
  input:focus, select:focus { outline: 2px solid var(--accent); outline-offset: -1px; }
  select { flex: 1; min-height: 0; padding: 4px; overflow-y: auto; scrollbar-color: var(--line) transparent; }
  option { padding: 5px 8px; border-radius: 3px; overflow: hidden; text-overflow: ellipsis; }
  option:checked, select:focus option:checked { background: linear-gradient(var(--accent), var(--accent)); color: var(--text-on-accent);
    -webkit-text-fill-color: var(--text-on-accent); }
  option::before { content: ""; display: inline-block; width: 16px; height: 16px; margin-right: 8px; vertical-align: -3px;
    background: var(--quiet-text); mask: ${mask("M5 2h9l5 5v15H5zM14 2v5h5")}; }
  option.folder::before { background: var(--accent); mask: ${mask("M2 4h7l3 3h10v13H2z")}; }
  option:checked::before { background: var(--text-on-accent); }
  select:has(option) + .nothing { display: none; }
  #new-folder { margin-right: auto; }
`;

/**
 * The icons of the rows are `data:` images used as masks, which `img-src` governs; without `data:`
 * there they would be blocked.
 */
export const CHOOSER_POLICY = "default-src 'none'; style-src 'unsafe-inline'; img-src 'self' data:";

export function chooserPage(request: ChooserRequest, colours?: BoxColours): string {
  // `choose` is taken out first because the default of `title` reads it. An empty title is kept,
  // as defaults replace only `undefined`.
  const { choose, title = WORDS[choose].title, many, name = "" } = request;
  const isSaving = choose === "new-file";
  // Saving offers new folders whatever the request says; the other two kinds need
  // `canCreateFolder`.
  const makesFolders = isSaving || request.canCreateFolder;
  // The ids are what `chooserScript` looks up and what its tables of clicks and keys are keyed by,
  // so both must change together. `size="2"` makes a single-choice `select` a list and not a
  // drop-down; the style stretches it. The field `name` exists only when saving, and the script
  // tells that case by its presence.
  return `${boxHead(title, colours, STYLE)}
<main><h1>${escapeMarkup(title)}</h1>
<div class="row"><button id="up">Up</button><button id="home">Home</button>
<input id="folder" aria-label="Folder" spellcheck="false"></div>
<select id="rows" size="2" aria-label="In this folder"${many ? " multiple" : ""}></select>
<p class="nothing">${WORDS[choose].nothing}</p>
<div class="row" id="making" hidden><label for="folder-name">Name of the new folder</label>
<input id="folder-name" spellcheck="false"><button id="make">Create</button></div>
${isSaving ? `<div class="row"><label for="name">Name</label><input id="name" spellcheck="false" value="${escapeMarkup(name)}"></div>` : ""}
<p id="said" role="alert"></p>
<footer><button id="confirm">${WORDS[choose].button}</button><button id="cancel">Cancel</button>
<button id="new-folder"${makesFolders ? "" : " hidden"}>New folder</button></footer></main></html>`;
}

/** Tells a `ChooserAction` over the pipe, or "cancel". The runtime answers by calling `showStep` with a `ChooserStep`. */
export function chooserScript(pipeName: string): string {
  // `finish` covers a folder name that was typed but not yet created. With “maps” typed and no row
  // marked, it sets `takesNext` and sends "make-folder"; when the new folder's step arrives,
  // `showStep` fills the fields and then calls `take`, which confirms inside “maps”. A "problem"
  // answer clears `takesNext` too, so nothing is taken later by surprise. Any typing calls
  // `unsay`, which turns “Replace” back into the first label, so consent holds for one name only.
  // The doubled backslash reaches the page as one: “notes.txt” gets its first five characters
  // selected.
  return `addEventListener("DOMContentLoaded", () => {
    const pipe = globalThis[${JSON.stringify(pipeName)}];
    const [folder, rows, making, folderName, name, said, confirm] =
      ["folder", "rows", "making", "folder-name", "name", "said", "confirm"].map((id) => document.getElementById(id));
    if (!rows) return;
    const label = confirm.textContent;
    const marked = () => [...rows.selectedOptions].map(({ value }) => value);
    const typed = ({ value }) => (value.trim() ? [value.trim()] : []);
    const tell = (kind, names, from = folder.value) => pipe(JSON.stringify({ kind, folder: from, names }));
    const unsay = () => ((said.textContent = ""), (confirm.textContent = label));
    const take = () => tell(confirm.textContent === label ? "confirm" : "replace", name ? typed(name) : marked());
    // Whoever has named a new folder and then takes what they see means that folder.
    let takesNext = false;
    const namesFolder = () => !making.hidden && typed(folderName).length > 0 && marked().length === 0;
    const finish = () => ((takesNext = namesFolder()) ? make() : take());
    const open = () => (marked().length > 0 ? tell("open", marked()) : finish());
    const make = () => tell("make-folder", typed(folderName));

    const clicks = {
      up: () => tell("open", [".."]),
      home: () => tell("open", [], "~"),
      make,
      confirm: finish,
      cancel: () => pipe("cancel"),
      "new-folder": () => ((making.hidden = false), folderName.select()),
    };
    const enters = { folder: () => tell("open", []), rows: open, "folder-name": make, name: finish };
    addEventListener("click", ({ target }) => clicks[target.id]?.());
    addEventListener("keydown", ({ key, target }) => {
      if (key === "Enter") enters[target.id]?.();
      else if (key === "Backspace" && target === rows) clicks.up();
      else if (key === "Escape" && making.hidden) pipe("cancel");
      else if (key === "Escape") (making.hidden = true), rows.focus();
    });
    addEventListener("contextmenu", (event) => event.preventDefault());
    addEventListener("input", unsay);
    for (const field of [folder, folderName]) field.addEventListener("input", () => (rows.selectedIndex = -1));
    rows.addEventListener("dblclick", ({ target }) => target !== rows && open());
    rows.addEventListener("input", () => {
      const [row] = rows.selectedOptions;
      if (name && row && !row.className) name.value = row.value;
    });

    globalThis.showStep = (step) => {
      unsay();
      const takes = takesNext;
      takesNext = false;
      if (step.kind === "ask-to-replace") confirm.textContent = "Replace";
      if (step.kind !== "folder") return void (said.textContent = step.sentence);
      const isFirst = folder.value === "";
      folder.value = step.folder;
      making.hidden = true;
      folderName.value = "";
      rows.replaceChildren();
      for (const row of step.rows) {
        rows.append(Object.assign(new Option(row.name, row.name), { className: row.isFolder ? "folder" : "" }));
      }
      (isFirst && name ? name : rows).focus();
      if (isFirst) name?.setSelectionRange(0, name.value.replace(/\\.[^.]*$/, "").length);
      if (takes) take();
    };
  })`;
}
