import { FileText } from "lucide-react";
import { useTranslation } from "react-i18next";
import { TASK_PRIORITIES } from "#protocol/api/projectTask.ts";
import { isRecord, text } from "#src/bridge/values.ts";
import type { ToolCardProps } from "#src/chat/runtime/toolCards.tsx";
import { serializeSelfFormat } from "#src/opening/resourcePointer.ts";
import { openResourceUrlInSpace } from "#src/opening/resourceRouter.ts";
import { CodeBlock } from "#src/ui/code.tsx";
import { formatDay } from "#src/ui/times.ts";
import { passageOf } from "../openReference.ts";
import { iconOf } from "../results/resultIcon.tsx";
import { numberOf } from "./answers.ts";
import { GenericToolCard } from "./genericToolCard.tsx";
import { ResultListView } from "./resultListView.tsx";

/** Documents, tables and files of Norvane that the agent has found. */
export function FoundResourcesView(props: ToolCardProps) {
  const { i18n } = useTranslation("chat");
  const { call, tabScopeKey } = props;
  const { resources } = call.data;
  if (!Array.isArray(resources)) return <GenericToolCard {...props} />;
  const hits = resources.filter(isRecord).map(({ id, type, title, place, changed, snippet, block_id }) => {
    const link = linkTo(String(type), String(id), text(title));
    const passage = { block_ids: [block_id], full_text: call.input.query };
    return {
      title: text(title) ?? String(id),
      icon: iconOf(link),
      details: [text(place), text(changed) && formatDay(String(changed), i18n.language)]
        .filter(Boolean)
        .join(" · "),
      ...(text(snippet) && { snippet: text(snippet)! }),
      onPress: () =>
        void openResourceUrlInSpace(
          linkTo(String(type), String(id), text(title), passageOf(passage)),
          tabScopeKey,
        ),
    };
  });
  return <ResultListView id={call.id} hits={hits} tabScopeKey={tabScopeKey} />;
}

/** Tables that the agent has looked up, with the names of their fields. */
export function FoundTablesView(props: ToolCardProps) {
  const { t } = useTranslation("chat");
  const { call, tabScopeKey } = props;
  const { tables, total } = call.data;
  if (!Array.isArray(tables)) return <GenericToolCard {...props} />;
  const hits = tables.filter(isRecord).map(({ table_id: id, name, records, fields }) => {
    const link = linkTo("table", String(id), text(name));
    const names = Array.isArray(fields) ? fields.flatMap((field) => text(field?.name) ?? []) : [];
    return {
      title: text(name) ?? String(id),
      icon: iconOf(link),
      ...(typeof records === "number" && { details: t("card.rows_count", { count: records }) }),
      snippet: names.join(" · "),
      onPress: () => void openResourceUrlInSpace(link, tabScopeKey),
    };
  });
  return <ResultListView id={call.id} hits={hits} total={numberOf(total)} tabScopeKey={tabScopeKey} />;
}

/** Tasks on a project's board. */
export function ProjectTasksView(props: ToolCardProps) {
  const { t } = useTranslation("chat");
  const { call, tabScopeKey } = props;
  const { tasks } = call.data;
  if (!Array.isArray(tasks)) return <GenericToolCard {...props} />;
  const hits = tasks.filter(isRecord).map(({ title, description, responsible, priority }) => {
    const known = TASK_PRIORITIES.find((each) => each === priority);
    return {
      title: text(title) ?? "",
      details: [text(responsible), known && t(`project:priorities.${known}`)].filter(Boolean).join(" · "),
      ...(text(description) && { snippet: text(description)! }),
    };
  });
  return <ResultListView id={call.id} hits={hits} tabScopeKey={tabScopeKey} />;
}

/** The lines of a document that the agent has read. */
export function ReadDocumentView(props: ToolCardProps) {
  const { call, tabScopeKey } = props;
  const { document_id: id, title, content, start_line: first } = call.data;
  const words = text(content);
  if (!text(id) || !words) return <GenericToolCard {...props} />;
  const start = typeof first === "number" ? first : 1;
  return (
    <CodeBlock
      wrap
      className="[&_pre]:max-h-64 [&_pre]:overflow-y-auto"
      title={
        <>
          <FileText size={16} aria-hidden className="shrink-0 text-faint" />
          <button
            type="button"
            onClick={() =>
              void openResourceUrlInSpace(linkTo("document", String(id), text(title)), tabScopeKey)
            }
            className="truncate font-semibold text-foreground hover:underline"
          >
            {text(title) ?? String(id)}
          </button>
          {start > 1 && <span className="text-faint tabular-nums">L{start}</span>}
        </>
      }
      text={words}
      language="markdown"
    />
  );
}

const linkTo = (
  type: string,
  id: string,
  title: string | undefined,
  passage?: ReturnType<typeof passageOf>,
) => serializeSelfFormat({ type, id, meta: { title: title ?? "", ...passage } });
