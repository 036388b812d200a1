import { useTranslation } from "react-i18next";
import { wordsOfHtml } from "#protocol/slides/words.ts";
import { isRecord, text } from "#src/bridge/values.ts";
import type { ToolCardProps } from "#src/chat/runtime/toolCards.tsx";
import { openResourceUrlInSpace } from "#src/opening/resourceRouter.ts";
import { proposedSlideEdits } from "../approvals/proposedSlides.ts";
import { slideEditName } from "../approvals/slideEditName.ts";
import { GenericToolCard } from "./genericToolCard.tsx";
import { ResultListView } from "./resultListView.tsx";

/** What stands on the slides that an agent has read or made, or what it has changed there. */
export function SlidesView(props: ToolCardProps) {
  const { t } = useTranslation("chat");
  const { call, tabScopeKey } = props;
  const { input, data } = call;
  const link = text(data["link"]);
  const pages = [data["pages"], input["pages"]].find(Array.isArray)?.filter(isRecord);
  const edits = proposedSlideEdits(input["edits"]);
  if (!link || !(edits ?? pages)) return <GenericToolCard {...props} />;
  const lines = edits
    ? edits.map((edit, at) => {
        const { fields } = (input["edits"] as Record<string, unknown>[])[at]!;
        return { title: slideEditName(edit, t), snippet: wordsOn(isRecord(fields) ? fields : {}) };
      })
    : pages!.map((page, at) => {
        const number = /^page-(\d+)$/.exec(String(page["page"]))?.[1] ?? at + 1;
        return {
          title: t("approval.field.slide", { number }),
          snippet: text(page["title"]) ?? wordsOn(page),
        };
      });
  const onPress = () => void openResourceUrlInSpace(link, tabScopeKey);
  const hits = lines.map((line) => ({ ...line, onPress }));
  return <ResultListView id={call.id} hits={hits} tabScopeKey={tabScopeKey} />;
}

/** What people read on a page or in an element, as agents write it. */
const wordsOn = ({ elements, ...element }: Record<string, unknown>): string =>
  (Array.isArray(elements) ? elements.filter(isRecord) : [element])
    .map(({ content, text: words }) => wordsOfHtml(text(content) ?? text(words) ?? ""))
    .filter(Boolean)
    .join(" · ");
