import { useMemo } from "react";
import { useTranslation } from "react-i18next";
import { endingOf } from "#protocol/mediaTypes.ts";
import { cx } from "#src/ui/className.ts";
import { CodeFile } from "#src/ui/code.tsx";
import { printable } from "#src/ui/print.ts";
import { useKeptScroll } from "#src/ui/useKeptScroll.ts";
import { resolveCodeLanguage } from "../codeLanguage.ts";
import { breakLongLines } from "./longLines.ts";

export interface CodeFilePreviewProps {
  content: string;
  /** The file's name, which tells its language. */
  fileName: string;
  /** Whether this is only the beginning of the file. */
  truncated?: boolean;
  /** The line that comes into sight; counted from 1. */
  initialLine?: number | undefined;
  /** The name under which the window remembers where somebody was. */
  place?: string;
  className?: string | undefined;
}

/** A text to read as it is written. Texts of this computer are written in with the editor of `textEditor.ts`. */
export function CodeFilePreview({
  content,
  fileName,
  truncated = false,
  initialLine: line,
  place = fileName,
  className,
}: CodeFilePreviewProps) {
  const { t } = useTranslation("context");
  const scroller = useKeptScroll(`${place}/source`, line === undefined);
  const { text, numbers } = useMemo(() => breakLongLines(content), [content]);
  if (!text) return <p className="m-auto p-4 text-muted">{t("file.empty", "文件为空")}</p>;
  return (
    <div className={cx("flex min-h-0 flex-1 flex-col", className)}>
      <div ref={printable} className="flex min-h-0 flex-1 flex-col">
        <CodeFile
          text={text}
          language={languageOf(fileName)}
          line={numbers && line !== undefined ? numbers.indexOf(line) + 1 : line}
          scrollerRef={scroller}
          {...(numbers && { numbers, wrap: true })}
          className="flex-1 [overflow-wrap:anywhere]"
        />
      </div>
      {truncated && <Cut />}
    </div>
  );
}

/** Says below a text that it goes on. */
export function Cut() {
  const { t } = useTranslation("context");
  return (
    <p className="border-t border-line px-4 py-1.5 text-sm text-muted">
      {t("file.cut", "文件太大，只显示开头部分")}
    </p>
  );
}

/** The grammars know more endings, and write "objectivec" in one word. */
function languageOf(fileName: string): string {
  const language = resolveCodeLanguage(fileName);
  return language === "plaintext" ? endingOf(fileName) : language.replace("-", "");
}
