export interface WidgetDocumentOptions {
  theme: "light" | "dark";
  /** What an agent draws is as high as it likes: the page tells how high, by a message of the type "norvane:resize". */
  lightboxViewport?: boolean;
}

/** The page in which a diagram is drawn that an agent has written; for a `ForeignFrame`. */
export function buildWidgetDocument(
  code: string,
  { theme, lightboxViewport = false }: WidgetDocumentOptions,
): string {
  const [back, front] = theme === "dark" ? ["#211f1d", "#e9e5de"] : ["#fefdfb", "#26211c"];
  return `<!DOCTYPE html>
<html>
<head>
<meta charset="utf-8">
<style>
html { color-scheme: ${theme}; background: ${back}; color: ${front}; font: 13px/20px system-ui, sans-serif; }
body { margin: 0; padding: ${lightboxViewport ? 24 : 0}px; }
svg { display: block; max-width: 100%; height: auto; margin: auto; }
</style>
</head>
<body>
<div id="norvane-widget-content">${code}</div>
<script>
new ResizeObserver(() => {
  parent.postMessage({ type: "norvane:resize", height: document.body.getBoundingClientRect().height }, "*");
}).observe(document.body);
</script>
</body>
</html>`;
}
