import { Check, Copy } from "lucide-react";
import { useEffect, useState } from "react";
import { createLogger } from "#src/services/log.ts";
import { IconButton, type IconButtonProps } from "./button.tsx";
import { smartsheetUiT, useKitTexts } from "./kitTexts.ts";
import { toast } from "./toast.tsx";

const log = createLogger("Copy");

/** How long it shows that something was copied: as long as a glance takes. */
const COPIED_MS = 2_000;

export interface CopyNotices {
  /** Said when it has worked, where nothing on the screen shows it. */
  done?: string;
  /** What is said in place of the general advice; false where the caller has something better to do. */
  failed?: string | false;
  /** Whether the text is Markdown: letters and documents get it with its headings, lists and tables. */
  isMarkdown?: boolean;
}

/** Puts a text on the clipboard. A failure is told to the person; the answer says whether it worked. */
export async function copyText(
  text: string,
  { done, failed, isMarkdown = false }: CopyNotices = {},
): Promise<boolean> {
  try {
    if (isMarkdown && "ClipboardItem" in window) await navigator.clipboard.write([formatted(text)]);
    else await navigator.clipboard.writeText(text);
  } catch (error) {
    log.warn("not copied:", error);
    if (failed !== false) toast.error(failed ?? smartsheetUiT("copy.failed"));
    return false;
  }
  if (done) toast.success(done);
  return true;
}

/** The browser waits for the parser, and still knows that somebody has pressed. */
function formatted(markdown: string): ClipboardItem {
  const html = import("./text/markdownHtml.tsx").then(({ markdownToHtml }) => markdownToHtml(markdown));
  const blob = (type: string, content: string) => new Blob([content], { type });
  return new ClipboardItem({
    "text/plain": blob("text/plain", markdown),
    "text/html": html.then((content) => blob("text/html", `<div ${FROM_MARKDOWN}="">${content}</div>`)),
  });
}

const FROM_MARKDOWN = "data-markdown";

/** Whether what somebody pastes has Markdown as its plain text, which says more than its HTML, formulas for example. */
export const isCopiedMarkdown = (pasted: HTMLElement) => pasted.querySelector(`[${FROM_MARKDOWN}]`) !== null;

/**
 * Copies for a button of one's own: `isCopied` is true for a moment after it has worked. `spoken` stands beside the
 * button and tells who can't see it.
 */
export function useCopy() {
  const [copiedAt, setCopiedAt] = useState(0);
  useEffect(() => {
    if (!copiedAt) return;
    const timer = setTimeout(() => setCopiedAt(0), COPIED_MS);
    return () => clearTimeout(timer);
  }, [copiedAt]);
  const copy = async (text: string, notices?: CopyNotices) => {
    if (await copyText(text, notices)) setCopiedAt(Date.now());
  };
  const isCopied = copiedAt > 0;
  const spoken = (
    <span role="status" className="sr-only">
      {isCopied && smartsheetUiT("copy.copied")}
    </span>
  );
  return { isCopied, copy, spoken };
}

export interface CopyButtonProps extends Omit<IconButtonProps, "label" | "children" | "onClick"> {
  /** A function where the text takes work to put together. */
  text: string | (() => string);
  /** What the button copies; without it "Copy". */
  label?: string;
  isMarkdown?: boolean;
}

/** Copies a text and says so in its place. */
export function CopyButton({ text, label, isMarkdown = false, size = "small", ...rest }: CopyButtonProps) {
  const t = useKitTexts();
  const { isCopied, copy, spoken } = useCopy();
  return (
    <>
      <IconButton
        {...rest}
        size={size}
        label={isCopied ? t("copy.copied") : (label ?? t("copy.copy"))}
        onClick={() => void copy(typeof text === "string" ? text : text(), { isMarkdown })}
      >
        {isCopied ? <Check size={14} /> : <Copy size={14} />}
      </IconButton>
      {spoken}
    </>
  );
}
