/*
 * Shows any tool's input and outcome when no special view does. Input of the writing tools is laid
 * out as changed lines, and other input as plain text or JSON. The outcome is drawn in the richest
 * form that fits: media, then a table of records, then text. FileReadCard also falls back to this
 * card for answers it can't decode.
 */
import { useTranslation } from "react-i18next";
import { isRecord, text } from "#src/bridge/values.ts";
import { CodeBlock } from "#src/ui/code.tsx";
import { late } from "#src/ui/late.ts";
import type { ToolCardProps } from "#src/chat/runtime/toolCards.tsx";
import { answerOf } from "./answers.ts";
import { layOut } from "./changes.ts";
import { DataView, readData } from "./dataView.tsx";
import { proposedChanges } from "./proposedChanges.ts";
import { readMedia } from "./readMedia.ts";
import { tableOf } from "./recordResults.ts";

/** Any tool's arguments and answer, as they are. */
export function GenericToolCard({ call: { id, name, input, data, error } }: ToolCardProps) {
  const { t } = useTranslation("chat");
  // also of a refused edit people read the lines
  const { lines, marks } = layOut(WRITING.includes(name) ? proposedChanges(name, input) : []);
  const answer = answerOf(data);
  // another program's words are easier to read than what stands around them
  const told = "connector" in data && typeof data.text === "string" ? data.text : undefined;
  // The result is the first of these that isn't empty: the error's message, the connector's text,
  // the written answer. If the answer isn't a record, the raw data is written instead.
  const [params, result] = [
    written(input),
    error?.message || told || written(isRecord(answer) ? answer : data),
  ];
  // A failed call never gets a table, so its message is shown as text. A connector's text is
  // parsed for data; any other answer is used only if it holds a list.
  const records = error ? null : told ? readData(told) : isRecord(answer) && hasList(answer) ? answer : null;
  // Media is looked for only in a connector's text that could be read as data.
  const media = told && records ? readMedia(name, records) : null;
  if (!params && !result) return <p className="ml-6 text-muted">{t("card.generic_no_content", "无内容")}</p>;
  return (
    <div className="flex flex-col gap-2">
      {lines.some(Boolean) ? (
        <CodeBlock
          wrap
          className={SCROLLING}
          title={text(input["path"]) ?? text(input["title"]) ?? t("card.generic_params", "参数")}
          text={lines.join("\n")}
          marks={marks}
        />
      ) : (
        params && (
          <CodeBlock wrap className={SCROLLING} title={t("card.generic_params", "参数")} text={params} />
        )
      )}
      {media ? (
        <MediaView id={id} media={media} hasPicture={"picture" in data} />
      ) : records ? (
        <DataView id={id} data={records} />
      ) : (
        result && (
          <CodeBlock
            wrap
            className={SCROLLING}
            title={error ? t("card.generic_error_details", "错误详情") : t("card.generic_result", "结果")}
            text={result}
          />
        )
      )}
    </div>
  );
}

/**
 * Loaded through late, as only few answers need it.
 */
const MediaView = late(async () => ({ default: (await import("./mediaViews.tsx")).MediaView }));

/**
 * Tools whose input is read as proposed changes; for others, layOut gets an empty list.
 */
const WRITING = ["write_file", "edit_file", "create_document", "edit_document"];

/** Whether an answer has a list: rows are easier to read than their notation. */
const hasList = (answer: object) => Object.values(answer).some((value) => tableOf(value) !== null);

const SCROLLING = "[&_pre]:max-h-60 [&_pre]:overflow-y-auto";

/**
 * A single text field is shown bare: { command: "ls" } gives "ls", while { path: "a", limit: 2 }
 * becomes indented JSON.
 */
function written(values: Readonly<Record<string, unknown>>): string {
  // what the agent says of its reasons stands in the step's line
  const fields = Object.entries(values).filter(([name]) => name !== "explanation");
  // An empty string lets the caller pass on to the next source, or say that there is no content.
  if (fields.length === 0) return "";
  const [[, only] = []] = fields;
  return fields.length === 1 && typeof only === "string"
    ? only
    : JSON.stringify(Object.fromEntries(fields), null, 2);
}
