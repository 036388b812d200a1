import { useTranslation } from "react-i18next";
import { isRecord, strings, text } from "#src/bridge/values.ts";
import type { ToolViewProps } from "#src/chat/runtime/toolCards.tsx";

/** What the agent asked, and what the person said. */
export function AnswersView({ call: { input, data } }: ToolViewProps) {
  const { t } = useTranslation("chat");
  const answers = readAnswers(input, data, t);
  return (
    <dl className="ml-6 flex flex-col gap-1.5">
      {answers.map(([question, answer], place) => (
        <div key={place}>
          <dt className="text-muted">{question}</dt>
          <dd className="[overflow-wrap:anywhere] whitespace-pre-wrap">
            {answer || t("askUser.skipped", "未回答")}
          </dd>
        </div>
      ))}
    </dl>
  );
}

type Values = Readonly<Record<string, unknown>>;

function readAnswers(
  input: Values,
  data: Values,
  t: (key: string, fallback: string) => string,
): [string, string][] {
  const title = text(input["title"]) ?? "";
  if (typeof data["approved"] === "boolean")
    return [
      [
        title,
        data["approved"]
          ? t("chat:askUser.intent.approval.submit", "批准")
          : t("chat:askUser.intent.approval.decline", "拒绝"),
      ],
    ];
  if (Array.isArray(data["questions"]))
    return data["questions"]
      .filter(isRecord)
      .map(({ prompt, answers }) => [String(prompt), strings(answers).join(", ")]);
  const values = isRecord(data["field_values"]) ? data["field_values"] : undefined;
  const fields = Array.isArray(input["fields"]) ? input["fields"].filter(isRecord) : [];
  if (values) return fields.map(({ key, label }) => [text(label) ?? String(key), shown(values[String(key)])]);
  return [[title, text(data["text"]) ?? ""]];
}

const shown = (value: unknown): string => (Array.isArray(value) ? value.join(", ") : String(value ?? ""));
