/*
 * Draws a self-contained HTML page and the headers that go with it. drawPage sets the caller's
 * title and body into one card, with a style sheet and a script inline; PAGE_HEADERS names both by
 * their SHA-256 hashes, so that a browser applies these two blocks and no other inline ones. The
 * hashes are worked out once, when the module loads, from the same constants that the page is
 * built of, so page and policy change together.
 */
import { createHash } from "node:crypto";
import { html, raw } from "hono/html";
import { type Language, SIGN_FONTS } from "#protocol/language.ts";

interface PageOptions {
  /**
   * Becomes the page's lang attribute, by which the style sheet picks the fonts in --signs and the
   * line breaking for ja and ko.
   */
  language: Language;
  title: string;
  /**
   * Goes in as markup, so values in it must have been escaped when it was made. The policy blocks
   * style attributes and inline handlers in it. For the copy button the script expects an input
   * and a hidden button within .link, the button with its later text in data-copied.
   */
  body: ReturnType<typeof html>;
}

/** A page for people who came by a link: one quiet card that needs nothing but itself. */
export function drawPage({ language, title, body }: PageOptions) {
  // `html` escapes the plain title. Style and script need `raw`: escaped quotes would stay as
  // entities inside them and no longer match the hashes. For the same reason not even a space may
  // stand between these tags and their constants.
  return html`<!doctype html>
    <html lang="${language}">
      <head>
        <meta charset="utf-8" />
        <meta name="viewport" content="width=device-width, initial-scale=1" />
        <meta name="robots" content="noindex" />
        <title>${title}</title>
        <link rel="icon" href="data:," />
        ${raw(`<style>${STYLE}</style>`)}
      </head>
      <body>
        <main>${raw(LOGO)} ${body}</main>
        ${raw(`<script>${SCRIPT}</script>`)}
      </body>
    </html>`;
}

/**
 * Has no colours of its own: STYLE fills the square and draws the stroke through .logo.
 */
const LOGO = `<svg class="logo" viewBox="0 0 32 32" width="32" height="32" role="img" aria-label="Norvane"><rect width="32" height="32" rx="8"/><path d="M10.5 22.5v-13l11 13v-13"/></svg>`;

/** The fonts behind a page's own, which writes its signs as its language does. */
export const SIGNS = `
:root { --signs: "PingFang SC", "Microsoft YaHei", "Noto Sans CJK SC"; }
${Object.entries(SIGN_FONTS)
  .map(([language, fonts]) => `:root:lang(${language}) { --signs: ${fonts}; }`)
  .join("\n")}
`;

/** The colours of all pages that the backend draws. */
export const PALETTE = `${SIGNS}
:root {
  color-scheme: light dark;
  --back: hsl(40 14% 97%); --card: #fff; --text: hsl(24 8% 14%); --muted: hsl(24 5% 36%); --line: hsl(30 9% 88%);
  --accent: hsl(28 75% 52%); --fill: hsl(26 78% 38%); --on-fill: #fff; --done: hsl(150 50% 32%); --problem: hsl(4 62% 42%);
}
@media (prefers-color-scheme: dark) {
  :root {
    --back: hsl(30 5% 9%); --card: hsl(30 5% 13%); --text: hsl(36 12% 91%); --muted: hsl(32 6% 66%); --line: hsl(30 5% 22%);
    --fill: hsl(28 80% 64%); --on-fill: hsl(24 30% 9%); --done: hsl(150 42% 56%); --problem: hsl(6 80% 72%);
  }
}
`;

/**
 * The button rule sets no display, since that would override the hidden attribute that the script
 * takes away. The icon's margin of -32px equals the logo's height: an icon that comes first in the
 * body starts level with the logo's top.
 */
const STYLE = `${PALETTE}
* { box-sizing: border-box; margin: 0; }
body {
  min-height: 100vh; display: grid; place-items: center; padding: 24px; background: var(--back); color: var(--text);
  font: 14px/1.6 system-ui, -apple-system, "Segoe UI", Roboto, var(--signs), sans-serif;
}
main {
  width: 100%; max-width: 440px; padding: 32px; background: var(--card); border: 1px solid var(--line); border-radius: 12px;
  box-shadow: 0 12px 32px hsl(30 10% 10% / 0.1);
}
h1 { margin: 20px 0 8px; font-size: 20px; line-height: 1.35; word-break: keep-all; overflow-wrap: anywhere; text-wrap: balance; }
p { color: var(--muted); overflow-wrap: anywhere; }
:lang(ja) { word-break: auto-phrase; }
:lang(ko) { word-break: keep-all; }
.faint { font-size: 12px; }
.done { margin-top: 16px; color: var(--done); }
.problem { margin-top: 8px; color: var(--problem); }
.logo { display: block; }
.logo rect { fill: var(--accent); }
.logo path { fill: none; stroke: #fff; stroke-width: 3; stroke-linecap: round; stroke-linejoin: round; }
.icon { float: right; width: 40px; height: 40px; margin-top: -32px; border-radius: 8px; object-fit: cover; }
section { margin-top: 24px; padding-top: 20px; border-top: 1px solid var(--line); font-size: 13px; }
.link { display: flex; gap: 8px; margin-top: 12px; }
input {
  flex: 1; min-width: 0; height: 32px; padding: 0 10px; font: inherit; color: inherit; background: none;
  border: 1px solid var(--line); border-radius: 6px; text-overflow: ellipsis;
}
button {
  height: 32px; padding: 0 12px; font: inherit; font-weight: 500; color: inherit; white-space: nowrap; background: none;
  border: 1px solid var(--line); border-radius: 6px;
}
button:hover { filter: brightness(0.94); }
.primary { width: 100%; height: 40px; margin-top: 24px; color: var(--on-fill); background: var(--fill); border-color: transparent; }
:focus-visible { outline: 2px solid var(--accent); outline-offset: 2px; }
`;

/** Copies the link at a press. Without this script it can still be marked and copied by hand. */
const SCRIPT = `
const field = document.querySelector(".link input");
const button = document.querySelector(".link button");
field?.addEventListener("focus", () => field.select());
if (button && navigator.clipboard) {
  button.hidden = false;
  button.addEventListener("click", async () => {
    await navigator.clipboard.writeText(field.value);
    button.textContent = button.dataset.copied;
  });
}
`;

/**
 * The policy's form of a hash, single quotes included. It covers the exact text between the tags,
 * so one differing character makes the browser refuse the whole block.
 */
const hashOf = (text: string) => `'sha256-${createHash("sha256").update(text).digest("base64")}'`;

/** Nothing from elsewhere, nothing that was not written here, and in nobody's frame. */
export const PAGE_HEADERS = {
  "Content-Security-Policy": [
    "default-src 'none'",
    `style-src ${hashOf(STYLE)}`,
    `script-src ${hashOf(SCRIPT)}`,
    "img-src 'self' data:",
    "form-action 'self'",
    "frame-ancestors 'none'",
    "base-uri 'none'",
  ].join("; "),
  // the address alone opens what it leads to; a form that names no origin at all would be refused
  "Referrer-Policy": "same-origin",
  "X-Content-Type-Options": "nosniff",
  "Cache-Control": "no-store",
};
