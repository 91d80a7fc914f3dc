/*
 * Builds the HTML of the dialog windows as strings, which the host writes into a window that is
 * already open. Both kinds of page go through frame, whose answer function sends one JSON value to
 * the host. A question is over after one answer. The folder page may answer many times: an "open"
 * answer makes the host call show with the next listing, and a "chosen" answer, null for a cancel,
 * ends it.
 */
import type { FolderWords, MessageBoxOptions } from "./types.ts";

/**
 * The light-dark colours follow the color-scheme that frame puts on the html element. The two body
 * backgrounds equal those of blankPage, so the window keeps its colour when it is filled.
 */
const STYLE = `
:root { font: 14px/1.6 system-ui, "Noto Sans CJK SC", sans-serif }
body { margin: 0; padding: 20px 24px; box-sizing: border-box; min-height: 100vh; display: flex; flex-direction: column; background: light-dark(#faf9f7, #201f1d); color: light-dark(#292725, #eceae6) }
h1 { font-size: 15px; margin: 0 0 8px }
p { margin: 0 0 8px; white-space: pre-wrap; overflow-wrap: anywhere }
.detail { opacity: .7 }
footer { display: flex; justify-content: flex-end; gap: 8px; margin-top: auto; padding-top: 12px }
button { font: inherit; padding: 5px 16px; border-radius: 8px; border: 1px solid light-dark(#d8d4cd, #45423d); background: light-dark(#fff, #2c2a27); color: inherit }
button:hover { filter: brightness(.95) }
button:focus-visible { outline: 2px solid light-dark(#6b6257, #bdb3a5); outline-offset: 1px }
ul { list-style: none; margin: 0; padding: 4px; flex: 1 1 0; overflow: auto; border: 1px solid light-dark(#d8d4cd, #45423d); border-radius: 8px }
li button { width: 100%; text-align: start; border-color: transparent; background: none; padding: 3px 10px }
`;

/** What a window shows before it is filled. */
export const blankPage = (dark: boolean) =>
  `<title>&#8203;</title><body style="background:${dark ? "#201f1d" : "#faf9f7"}">`;

/**
 * Makes text fit for element content and double-quoted attributes: "a<b" becomes "a&#60;b". One
 * pass handles all four characters, so the ampersands it adds are not escaped again.
 */
const asText = (text: string) => text.replaceAll(/[&<>"]/g, (character) => `&#${character.charCodeAt(0)};`);

/**
 * Only the title is escaped here. Body and script go in as they are, so callers escape their own
 * texts. The script looks up answerHost at the moment of an answer, so the page may be written
 * before the host has added that binding.
 */
const frame = (dark: boolean, title: string, body: string, script = "") => `<!doctype html>
<html lang="zh-CN" style="color-scheme:${dark ? "dark" : "light"}"><meta charset="utf-8"><title>${asText(title) || "&#8203;"}</title><style>${STYLE}</style>
<body>${body}<script>
const answer = (value) => globalThis.answerHost(JSON.stringify(value));
${script}
</script></body></html>`;

/** A question: the number of the chosen button comes back, -1 for Escape. */
export function questionPage(dark: boolean, options: MessageBoxOptions): string {
  const { title, message, detail, buttons, defaultId = 0 } = options;
  // The index is the answer, so the order of the buttons must stay that of the options.
  const choices = buttons.map(
    (text, index) =>
      `<button onclick="answer(${index})"${index === defaultId ? " autofocus" : ""}>${asText(text)}</button>`,
  );
  // The title is escaped once more for the heading, as frame does it only for its own title
  // element.
  return frame(
    dark,
    title,
    `<h1>${asText(title)}</h1><p>${asText(message)}</p>${detail ? `<p class="detail">${asText(detail)}</p>` : ""}
<footer>${choices.join("")}</footer>`,
    `addEventListener("keydown", ({ key }) => key === "Escape" && answer(-1));`,
  );
}

export interface FolderListing {
  /**
   * The page shows this text and sends it back as the chosen folder, so it has to be the full path
   * and not a label.
   */
  path: string;
  folders: [name: string, path: string][];
}

/** A list of folders that the host changes with `show`; a path to open, or the choice, comes back. */
export const folderPage = (dark: boolean, listing: FolderListing, { title, cancel, choose }: FolderWords) =>
  frame(
    dark,
    title,
    `<p id="path"></p><ul></ul><footer><button onclick="answer({ chosen: null })">${asText(cancel)}</button>
<button onclick="answer({ chosen: document.querySelector('#path').textContent })">${asText(choose)}</button></footer>`,
    `function show({ path, folders }) {
  document.querySelector("#path").textContent = path;
  document.querySelector("ul").replaceChildren(...folders.map(([name, target]) => {
    const item = document.createElement("li");
    const button = document.createElement("button");
    button.textContent = name;
    button.onclick = () => answer({ open: target });
    item.append(button);
    return item;
  }));
}
show(${JSON.stringify(listing).replaceAll("<", "\\u003c")});
addEventListener("keydown", ({ key }) => key === "Escape" && answer({ chosen: null }));`,
  );
