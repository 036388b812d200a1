import { useTranslation } from "react-i18next";
import { text } from "#src/bridge/values.ts";
import { CodeBlock } from "#src/ui/code.tsx";
import type { ToolViewProps } from "#src/chat/runtime/toolCards.tsx";
import { answerOf } from "./answers.ts";
import { CallDetails } from "./callDetails.tsx";
import { FileTitle, languageOf, OpenFileButton } from "./fileTitle.tsx";
import { decodeFileReadResult } from "./readResult.ts";

/** The lines of a file that the agent has read. */
export function ReadView(props: ToolViewProps) {
  const { t } = useTranslation("chat");
  const { call, tabScopeKey } = props;
  const data = decodeFileReadResult(answerOf(call.data));
  if (!data) return <CallDetails {...props} />;
  const path = text(data["path"]) ?? text(call.input["path"]) ?? "";
  const content = text(data["contentRaw"]) ?? text(data["content"]);
  const first = typeof data["start_line"] === "number" ? data["start_line"] : 1;
  const lines = content?.split("\n") ?? [];
  const file = { path, tabScopeKey, ...(content && { lines: [first, first + lines.length - 1] as const }) };
  return (
    <CodeBlock
      className="[&_pre]:max-h-64 [&_pre]:overflow-y-auto"
      title={<FileTitle {...file} />}
      actions={<OpenFileButton {...file} />}
      text={
        content ??
        (data["picture"] ? t("card.openFile.openInWorkspace") : t("card.file_content_empty", "文件为空"))
      }
      language={content && languageOf(path)}
      numbers={content ? lines.map((_, place) => first + place) : false}
    />
  );
}
