import { type ReactNode, useState } from "react";
import { useTranslation } from "react-i18next";
import { plainWords } from "#protocol/plainWords.ts";
import { Button } from "#src/ui/button.tsx";
import { KEPT_OPEN, LONG_MESSAGE, PREVIEW_LINE_FROM } from "../model/constants.ts";

export const isLong = (text: string): boolean =>
  text.length > LONG_MESSAGE.characters ||
  text.split("\n", LONG_MESSAGE.lines + 1).length > LONG_MESSAGE.lines;

/** The long messages that somebody has opened: they are open again when their row comes back. */
const opened = new Set<string>();

interface IMCollapsibleContentProps {
  messageKey: string;
  content: string;
  shouldCollapse: boolean;
  /** Draws all of the message. */
  children: () => ReactNode;
}

/** A message's text, of which a long one shows only the beginning. */
export const IMCollapsibleContent = ({ shouldCollapse, ...rest }: IMCollapsibleContentProps) =>
  shouldCollapse ? <Folded {...rest} /> : rest.children();

function Folded({ messageKey, content, children }: Omit<IMCollapsibleContentProps, "shouldCollapse">) {
  const { t } = useTranslation("kivchat");
  const [isOpen, setOpen] = useState(() => opened.has(messageKey));
  const toggle = () => {
    setOpen(!isOpen);
    opened.delete(messageKey);
    if (isOpen) return;
    opened.add(messageKey);
    if (opened.size > KEPT_OPEN) opened.delete(opened.values().next().value!);
  };
  const preview = beginningOf(content);
  return (
    <>
      {isOpen ? (
        children()
      ) : (
        <p dir="auto" className="[overflow-wrap:anywhere] whitespace-pre-wrap">
          {preview}
          {preview.length < content.length && "…"}
        </p>
      )}
      <Button size="small" variant="quiet" aria-expanded={isOpen} onClick={toggle} className="mt-1 -ml-2">
        {isOpen ? t("collapseLongMessage", "收起") : t("expandLongMessage", "展开全文")}
      </Button>
    </>
  );
}

/** The beginning of a long message by lines, and as plain words: parsing all of it would cost what folding it saves. */
function beginningOf(content: string): string {
  const start = content.split("\n", LONG_MESSAGE.lines).join("\n").slice(0, LONG_MESSAGE.characters);
  const end = start.length === LONG_MESSAGE.characters ? start.lastIndexOf("\n") : -1;
  const beginning = end >= PREVIEW_LINE_FROM ? start.slice(0, end) : start.replace(HALF_LETTER, "");
  // nothing but signs that mean something in Markdown
  return beginning.split("\n").map(plainWords).join("\n").trim() || beginning;
}

/** An emoji is two of what a text is counted in. */
const HALF_LETTER = /[\ud800-\udbff]$/;
