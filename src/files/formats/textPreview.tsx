import { useMemo } from "react";
import { useTranslation } from "react-i18next";
import { endingOf } from "#protocol/mediaTypes.ts";
import { failureText } from "#src/services/failureText.ts";
import { cx } from "#src/ui/className.ts";
import { late } from "#src/ui/late.ts";
import { LateParts } from "#src/ui/lateParts.tsx";
import { printable } from "#src/ui/print.ts";
import { Spinner } from "#src/ui/progress.tsx";
import { useKeptScroll } from "#src/ui/useKeptScroll.ts";
import { Unreadable } from "../unreadable.tsx";
import { CsvPreview } from "../viewers/csvPreview.tsx";
import { isDelimitedText } from "../viewers/delimitedText.ts";
import { CodeFilePreview, Cut } from "./codeFilePreview.tsx";
import { HtmlFilePreview, HtmlPage } from "./htmlFilePreview.tsx";
import { MediaView } from "./mediaView.tsx";
import { type ReadText, readText } from "./readText.ts";
import type { BinaryPreviewProps, FilePreviewProps } from "./registry.ts";
import { useLocalFile } from "./useLocalFile.ts";

const MarkdownViewer = late(async () => ({
  default: (await import("../markdownViewer.tsx")).MarkdownViewer,
}));

/** A text of this computer. */
export function TextFilePreview({ filePath, fileName, className }: FilePreviewProps) {
  const { file, error, readAgain } = useLocalFile(filePath);
  if (error)
    return (
      <Unreadable
        source={{ path: filePath }}
        name={fileName}
        description={failureText(error, "")}
        onRetry={readAgain}
      />
    );
  if (!file || file.kind === "viewed") return <Spinner size={20} late className="m-auto text-muted" />;
  if (file.kind !== "text")
    return <Unreadable kind={file.kind} source={{ path: filePath }} name={fileName} />;
  return <TextPreview {...file} fileName={fileName} filePath={filePath} className={className} />;
}

/** A text from elsewhere; of a long one `TEXT_BYTES_TO_READ` are enough. */
export function TextBytesPreview({ data, fileName, className }: BinaryPreviewProps) {
  const { t } = useTranslation("context");
  const read = useMemo(() => readText(data), [data]);
  if (!read) return <p className="m-auto p-4 text-muted">{t("file.binary", "这里无法显示这种文件")}</p>;
  return <TextPreview {...read} fileName={fileName} className={className} />;
}

export interface TextPreviewProps extends ReadText {
  fileName: string;
  /** The file's path on this computer. */
  filePath?: string | undefined;
  /** The name under which the window remembers where somebody was. */
  place?: string;
  onLink?: ((address: string, isOutside?: boolean) => void) | undefined;
  /** The part of a formatted text to which a link led. */
  part?: { name: string; key: number } | undefined;
  className?: string | undefined;
  /** The folder to which a page belongs. */
  folder?: string | undefined;
}

/** A text as it reads, by its name: a page, a table, a formatted text, or code. */
function TextPreview(props: TextPreviewProps) {
  const { text, isCut, fileName, filePath, folder, onLink, className } = props;
  const shared = { content: text, truncated: isCut, fileName };
  if (isPage(fileName)) return <HtmlFilePreview {...shared} {...{ filePath, folder, onLink, className }} />;
  const place = filePath ?? fileName;
  return (
    <div className={cx("flex min-h-0 flex-1 flex-col", className)}>
      {hasReadingForm(fileName) ? (
        <ReadingForm place={place} {...props} />
      ) : (
        <CodeFilePreview {...shared} place={place} />
      )}
    </div>
  );
}

const isPage = (name: string) => /^html?$/.test(endingOf(name));
const isMarkdown = (name: string) => /^(md|markdown|mdx)$/.test(endingOf(name));

/** A picture that people write like code. */
export const isDrawing = (name: string) => endingOf(name) === "svg";

/** Whether a file looks otherwise than it is written. */
export const hasReadingForm = (name: string): boolean =>
  isPage(name) || isMarkdown(name) || isDelimitedText(name);

/** Shows a text as it is meant to be read, if it has such a form. */
export function ReadingForm({
  text,
  isCut,
  fileName,
  filePath,
  folder,
  place = fileName,
  onLink,
  part,
}: TextPreviewProps) {
  const scroller = useKeptScroll(`${place}/preview`, !part);
  if (isDrawing(fileName)) {
    const address = `data:image/svg+xml;charset=utf-8,${encodeURIComponent(text.toWellFormed())}`;
    return <MediaView kind="image" address={address} name={fileName} />;
  }
  if (isDelimitedText(fileName))
    return <CsvPreview content={text} truncated={isCut} fileName={fileName} place={`${place}/preview`} />;
  if (isPage(fileName))
    // half a page may be none
    return isCut ? (
      <CodeFilePreview content={text} truncated fileName={fileName} place={place} />
    ) : (
      <HtmlPage content={text} {...{ fileName, filePath, folder, onLink }} />
    );
  return (
    <>
      <div
        ref={scroller}
        // oxlint-disable-next-line jsx-a11y/no-noninteractive-tabindex -- for the keys that scroll
        tabIndex={0}
        className="relative min-h-0 flex-1 overflow-y-auto focus-visible:-outline-offset-2"
      >
        <div ref={printable}>
          <LateParts>
            <MarkdownViewer
              content={text}
              filePath={filePath}
              onLink={onLink}
              part={part}
              className="mx-auto max-w-190 px-5 py-4"
            />
          </LateParts>
        </div>
      </div>
      {isCut && <Cut />}
    </>
  );
}
