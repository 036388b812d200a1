/*
 * Shows what a file-reading tool returned, either as a picture or as numbered lines of text. The
 * decoded answer supplies the path, content and first line, from which one object of props is made
 * for both the heading and the open button. An answer that can't be decoded goes to
 * GenericToolCard with the same props.
 */
import { useTranslation } from "react-i18next";
import { isRecord, text } from "#src/bridge/values.ts";
import { CodeBlock } from "#src/ui/code.tsx";
import type { ToolCardProps } from "#src/chat/runtime/toolCards.tsx";
import { answerOf } from "./answers.ts";
import { GenericToolCard } from "./genericToolCard.tsx";
import { FileCardHeader, isProse, languageOf, OpenFileButton } from "./fileCardHeader.tsx";
import { decodeFileReadResult } from "./readResult.ts";
import { SeenPicture } from "./seenPicture.tsx";

/** The lines of a file that the agent has read. */
export function FileReadCard(props: ToolCardProps) {
  const { t } = useTranslation("chat");
  const { call, tabScopeKey } = props;
  const data = decodeFileReadResult(answerOf(call.data));
  if (!data) return <GenericToolCard {...props} />;
  // The path in the answer wins over the one the agent asked for.
  const path = text(data["path"]) ?? text(call.input["path"]) ?? "";
  const content = text(data["contentRaw"]) ?? text(data["content"]);
  // Numbering starts at 1 unless the answer says where the excerpt begins.
  const first = typeof data["start_line"] === "number" ? data["start_line"] : 1;
  const lines = content?.split("\n") ?? [];
  const file = { path, tabScopeKey, ...(content && { lines: [first, first + lines.length - 1] as const }) };
  const { picture } = data;
  if (picture)
    return (
      <div className="overflow-hidden rounded-card border border-line bg-sunken">
        <div className="flex h-8 items-center gap-2 border-b border-line pr-1 pl-3 text-sm">
          <FileCardHeader {...file} />
          <span className="flex-1" />
          <OpenFileButton {...file} />
        </div>
        <SeenPicture path={path} mediaType={isRecord(picture) ? text(picture["media_type"]) : undefined} />
      </div>
    );
  // Without content, the block shows a message, which gets neither line numbers nor a language.
  return (
    <CodeBlock
      className="[&_pre]:max-h-64 [&_pre]:overflow-y-auto"
      title={<FileCardHeader {...file} />}
      actions={<OpenFileButton {...file} />}
      text={content ?? t("card.file_content_empty", "文件为空")}
      language={content && languageOf(path)}
      wrap={isProse(path)}
      numbers={content ? lines.map((_, place) => first + place) : false}
    />
  );
}
