import { widgetColorStyle } from "./widgetColors.ts";
import { widgetLetterStyle } from "./widgetLetters.ts";

export interface WidgetDocumentOptions {
  theme: "light" | "dark";
  /** Whether the widget stands alone, with some room around it. */
  lightboxViewport?: boolean;
}

/** What a widget's page tells the one around it. Whoever wrote the widget can send the same. */
export const WIDGET_RESIZE = "norvane:resize";
export const WIDGET_PROMPT = "norvane:sendPrompt";
/** A link was pressed. */
export const WIDGET_LINK = "norvane:openLink";
/** The message by which a widget's page hears its code while that is still being written. */
export const WIDGET_WRITE = "norvane:write";

/** How high a widget gets in a conversation. What is higher scrolls in itself. */
export const HIGHEST_WIDGET_PX = 2_000;

/**
 * The page in which a diagram or small page is shown that an agent has written; for a `ForeignFrame`. It tells how high
 * it is, and what the person asks by a press in it.
 */
export function buildWidgetDocument(
  code: string,
  { theme, lightboxViewport = false }: WidgetDocumentOptions,
): string {
  return `<!DOCTYPE html>
<html>
<head>
<meta charset="utf-8">
<style>
${widgetLetterStyle()}
${widgetColorStyle()}
html { color-scheme: ${theme}; background: var(--surface); color: var(--text); font: 13px/20px Inter, system-ui, sans-serif; }
body { margin: 0; padding: ${lightboxViewport ? 24 : 0}px; }
#norvane-widget-content { display: flow-root; } /* else the margins of its first and last line don't count as height */
svg { display: block; max-width: 100%; height: auto; margin: auto; }
svg:not([fill]) { fill: var(--text); }
button, input, select, textarea { font: inherit; accent-color: var(--accent); }
:where([type=range], [type=checkbox], [type=radio]) { vertical-align: middle; }
/* like the window's own, unless the widget says otherwise */
:where(button, select, textarea, input:not([type=range], [type=checkbox], [type=radio], [type=color], [type=file])) {
  padding: 4px 10px; border: 1px solid var(--line); border-radius: 8px; background: var(--surface); color: var(--text);
}
:where(button, select) { cursor: pointer; }
:where(button:hover:enabled) { border-color: var(--muted); }
[onclick*="sendPrompt"] { cursor: pointer; }
</style>
<script>
function sendPrompt(text, meta) {
  parent.postMessage({ type: "${WIDGET_PROMPT}", text: String(text), meta: meta && JSON.parse(JSON.stringify(meta)) }, "*");
}
window.open = (address) => {
  parent.postMessage({ type: "${WIDGET_LINK}", address: String(address) }, "*");
  return null;
};
</script>
</head>
<body>
<div id="norvane-widget-content">${code}</div>
${lightboxViewport ? "" : AS_HIGH_AS_ITS_CONTENT}
<script>
{
  const content = document.getElementById("norvane-widget-content");
  addEventListener("message", ({ source, data }) => {
    if (source === parent && data?.type === "${WIDGET_WRITE}") content.innerHTML = data.html;
  });
  // a page as high as its window would grow with it for ever
  let unexplained = 0;
  let width = innerWidth;
  new MutationObserver(() => (unexplained = 0)).observe(document, { subtree: true, childList: true, attributes: true });
  new ResizeObserver(() => {
    if (width !== innerWidth) unexplained = 0;
    width = innerWidth;
    if (unexplained++ > 3) return;
    parent.postMessage({ type: "${WIDGET_RESIZE}", height: document.body.getBoundingClientRect().height }, "*");
  }).observe(document.body);
}
</script>
</body>
</html>`;
}

/**
 * Pages like to fill their window, which here is as high as they are. A scrollbar would take width from them, and so
 * change that height, for which there would then have to be one.
 */
const AS_HIGH_AS_ITS_CONTENT = `<style>
html, body { height: auto !important; min-height: 0 !important; }
@media (max-height: ${HIGHEST_WIDGET_PX - 1}px) { html { overflow-y: hidden; } }
</style>`;
