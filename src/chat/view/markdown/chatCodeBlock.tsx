import { type ReactNode, use } from "react";
import { useTranslation } from "react-i18next";
import { stableHash } from "#src/ui/colors.ts";
import { CodeBlock, CodeFile, CodeHeader } from "#src/ui/code.tsx";
import { CODE_LINES } from "../constants.ts";
import { useKeptOpen } from "../kept.ts";
import { FileCardHeader, languageOf } from "../tools/fileCardHeader.tsx";
import { AnswerScope } from "./answerPicture.tsx";
import { MermaidBlock } from "./diagram.tsx";

export interface ChatCodeBlockProps {
  text: string;
  /** What stands behind the opening fence. */
  language: string;
  /** Whether more of the code is to come. */
  isOpen?: boolean;
}

/** "12:30:src/invoice.ts" names the lines of a file that the code is from. */
const FILE_LINES = /^(\d+):(\d+):(.+)$/;

/** Code in an answer. A long one shows its beginning, so that the words after it aren't far. */
export function ChatCodeBlock({ text, language, isOpen = false }: ChatCodeBlockProps) {
  const [, start, end, path] = FILE_LINES.exec(language) ?? [];
  if (language === "mermaid" && !isOpen) return <MermaidBlock source={text} />;
  if (path) return <ChatCodeReferenceBlock text={text} path={path} start={Number(start)} end={Number(end)} />;
  return <LongCode text={text} language={language} />;
}

function ChatCodeReferenceBlock({
  text,
  path,
  start,
  end,
}: {
  text: string;
  path: string;
  start: number;
  end: number;
}) {
  const tabScopeKey = use(AnswerScope);
  return (
    <LongCode
      text={text}
      language={languageOf(path) ?? ""}
      firstLine={start}
      title={<FileCardHeader path={path} lines={[start, end]} tabScopeKey={tabScopeKey} />}
    />
  );
}

interface LongCodeProps {
  text: string;
  language: string;
  title?: ReactNode;
  firstLine?: number;
}

function LongCode({ text, language, title, firstLine }: LongCodeProps) {
  const { t } = useTranslation("chat");
  const lines = text.split("\n");
  const isLong = lines.length > CODE_LINES.whole;
  // the beginning stays the same while the rest still comes in
  const [isShown, setShown] = useKeptOpen(`code:${stableHash(lines.slice(0, CODE_LINES.folded).join("\n"))}`);
  const isFolded = isLong && !isShown;
  const count = lines.length;
  const numbers = firstLine === undefined ? undefined : lines.map((_, index) => firstLine + index);
  const toggle = isLong && (
    <button
      type="button"
      aria-expanded={isShown}
      onClick={() => setShown(!isShown)}
      className="h-8 w-full border-t border-line text-sm text-muted hover:bg-hover hover:text-foreground"
    >
      {isFolded ? t("code.expandAll", "展开全部 ({{count}} 行)", { count }) : t("code.collapse", "收起")}
    </button>
  );
  if (isShown && count > CODE_LINES.scrolled)
    return (
      <div className="overflow-hidden rounded-card border border-line bg-sunken">
        <CodeHeader title={title ?? language} text={text} />
        <CodeFile text={text} language={language} numbers={numbers} className="h-[60vh]" />
        {toggle}
      </div>
    );
  return (
    <CodeBlock
      text={isFolded ? lines.slice(0, CODE_LINES.folded).join("\n") : text}
      wholeText={text}
      title={title}
      {...(language && { language })}
      {...(numbers && { numbers })}
      footer={toggle}
    />
  );
}
