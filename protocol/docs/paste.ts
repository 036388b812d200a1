import { readListMarker } from "./markdownLines.ts";

export interface Pasted {
  /** "text/plain". */
  text: string;
  /** "vscode-editor-data", which code editors add. */
  editorData?: string;
  /** The page of "text/html", if there is any. */
  body?: HTMLElement | null;
}

/**
 * What pasted text is: Markdown, whatever form it came in; lines of plain text that only look like code; or nothing of
 * both, so that the editor takes it as it takes everything else.
 */
export function judgePasted({ text, editorData = "", body }: Pasted): "markdown" | "lines" | null {
  if (!text) return null;
  if (isFromMarkdownFile(editorData)) return "markdown";
  if (!body) return null;

  const blocks = Array.from(body.querySelectorAll("pre"));
  const looksLikeMarkdown = countMarkdownSignals(text) >= 2;
  if (blocks.length === 0) return looksLikeMarkdown && isPreformattedText(body) ? "markdown" : null;

  const length = (element: Element) => (element.textContent ?? "").length;
  const isMostlyCode =
    length(body) > 0 && blocks.reduce((sum, block) => sum + length(block), 0) > length(body) / 2;
  if (!isMostlyCode) return null;
  if (looksLikeMarkdown || blocks.some((block) => block.querySelector(MARKDOWN_CODE))) return "markdown";
  return blocks.some(isHighlightedCode) ? null : "lines";
}

function isFromMarkdownFile(editorData: string): boolean {
  try {
    const { mode } = JSON.parse(editorData) as { mode?: unknown };
    return ["markdown", "md", "mdx", "rmarkdown", "quarto"].includes(String(mode));
  } catch {
    return false;
  }
}

/** How many kinds of signs stand in a text that nobody writes by chance. */
export function countMarkdownSignals(text: string): number {
  const lines = text.split("\n");
  const isInText = [
    /^#{1,6} \S/m,
    /^ {0,3}(```|~~~)/m,
    /^> \S/m,
    /^\|.*\|[ \t]*\n\|[ :|-]+\|/m,
    /\*\*[^*\s][^*\n]*\*\*|__[^_\s][^_\n]*__/,
    /!?\[[^\]\n]+\]\([^)\s]+\)/,
    /`[^`\n]+`/,
    /^(---|\*\*\*|___)[ \t]*$/m,
    /\$\$[^$]+\$\$|\\\[[\s\S]+?\\\]|\\\(.+?\\\)/,
  ].filter((sign) => sign.test(text)).length;
  const items = lines.filter((line) => readListMarker(line)?.text);
  return isInText + (items.length > 1 ? 1 : 0);
}

const isPreformattedText = (body: HTMLElement) =>
  /(^|;)\s*white-space\s*:\s*pre(-wrap)?\s*(;|!|$)/i.test(
    body.firstElementChild?.getAttribute("style") ?? "",
  ) && !body.querySelector("h1, h2, h3, h4, h5, h6, p, ul, ol, blockquote, table");

const MARKDOWN_CODE = "code.language-markdown, code.language-md";

function isHighlightedCode(block: Element): boolean {
  const code = block.querySelector("code");
  const names = [...(code?.classList ?? [])];
  return (
    names.some((name) => /^(language-(?!(markdown|md)$)|hljs)/.test(name)) ||
    block.querySelector('[class*="hljs-"], [class*="token"], [class*="syntax-"]') !== null
  );
}
