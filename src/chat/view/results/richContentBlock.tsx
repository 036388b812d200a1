import { Link2Off } from "lucide-react";
import { createElement, useEffect } from "react";
import { useTranslation } from "react-i18next";
import { isRecord, text } from "#src/bridge/values.ts";
import { parseResourcePointer } from "#src/opening/resourcePointer.ts";
import { openResourceUrlInSpace, resourceRouter } from "#src/opening/resourceRouter.ts";
import { resolveTabScopeSpaceId } from "#src/opening/tabScopes.ts";
import { Chip } from "#src/ui/chips.tsx";
import { late } from "#src/ui/late.ts";
import { StatusNotice } from "#src/ui/notices.tsx";
import { type EntryViewProps, registerEntryView } from "#src/chat/runtime/entryViews.ts";
import { registerResultView, type ResultViewProps, resultViewOf } from "#src/chat/runtime/resultViews.ts";
import { LateParts } from "#src/ui/lateParts.tsx";
import type { ToolCall } from "#src/chat/runtime/toolCards.tsx";
import { PlanResult } from "../plans/planCard.tsx";
import { Widget } from "../widgets/widget.tsx";
import { isFirstOpening } from "./openOnce.ts";
import { BlockDocument, FileEntry, BlockImage, RichImageCard, SourceRefChip } from "./pictureViews.tsx";
import { linkTo, richContentDisplayName, type Payload } from "./resultLink.ts";

registerEntryView("norvane_rich_content", RichContentBlock);
registerEntryView("rich_content", RichContentBlock);
registerEntryView("image", BlockImage);
registerEntryView("document", BlockDocument);
registerEntryView("video", FileEntry);
registerEntryView("file", FileEntry);
registerEntryView("source_ref", SourceRefChip);

registerResultView("image", PictureView);
registerResultView("file", LinkView);
registerResultView("resource_ref", LinkView);
registerResultView("plan", PlanResult);
registerResultView("widget", WidgetResult);
for (const kind of [
  "table_preview",
  "cli_output_table",
  "cli_output_record",
  "search_results",
  "memory_card",
  "document_excerpt",
])
  registerResultView(kind, ListView);

/** Something that an agent hands over besides words: a picture, a file, a table or document that it has made. */
function RichContentBlock({ entry: { block, block_id: id }, sessionId, tabScopeKey }: EntryViewProps) {
  const fields = block as unknown as Payload;
  // newer messages have the kind's own fields in a payload
  const payload = isRecord(fields["payload"]) ? { ...fields, ...fields["payload"] } : fields;
  const View = resultViewOf(String(fields["kind"])) ?? RichContentFallback;
  return createElement(View, { payload, sessionId, id, tabScopeKey });
}

function RichContentFallback({ payload }: ResultViewProps) {
  const { t } = useTranslation("chat");
  return (
    <StatusNotice
      size="sm"
      title={text(payload["summary"])}
      description={t("blockTimeline.fallback.unsupported", "此内容暂不支持，请更新到最新版本查看")}
    />
  );
}

/** A block of a newer version: whoever reads the answer knows that something is missing. */
export const UnsupportedBlockNotice = ({ entry: { block, block_id: id }, ...place }: EntryViewProps) => (
  <RichContentFallback payload={block as unknown as Payload} id={id} {...place} />
);

/** A drawing that was handed over, as older versions did; today it stands in the call of its tool. */
function WidgetResult(props: ResultViewProps) {
  const { payload, id, sessionId, tabScopeKey } = props;
  const { title, summary, format, image_url: picture } = payload;
  const code = text(payload["rendered_code"]) ?? text(payload["code"]);
  if (!code) return text(picture) ? <PictureView {...props} payload={{ ...payload, url: picture }} /> : null;
  // a diagram that was drawn is a drawing
  const drawn = format === "mermaid" && /^\s*<svg/i.test(code) ? "svg" : format;
  const input = { title: text(title) ?? text(summary), format: drawn, code };
  const call = { id: text(payload["widget_id"]) ?? id, name: "show_widget", phase: "done", input, data: {} };
  return <Widget call={call as ToolCall} sessionId={sessionId} tabScopeKey={tabScopeKey} />;
}

function PictureView(props: ResultViewProps) {
  return <RichImageCard payload={props.payload} fallback={<RichContentFallback {...props} />} />;
}

const ListResult = late(() => import("./listResults.tsx"));

function ListView(props: ResultViewProps) {
  return (
    <LateParts>
      <ListResult {...props} />
    </LateParts>
  );
}

/** A link. It stands below the turn, with all else that has come of it (`TurnArtifactsCard`). */
function LinkView(props: ResultViewProps) {
  const { payload, tabScopeKey } = props;
  const link = linkTo(payload);
  if (link) return <TabOfResult payload={payload} link={link} tabScopeKey={tabScopeKey} />;
  const name = richContentDisplayName(payload);
  return name ? <Chip icon={<Link2Off aria-hidden />} label={name} /> : <RichContentFallback {...props} />;
}

interface TabOfResultProps {
  payload: Payload;
  link: string;
  tabScopeKey: string | null;
}

/** The agent may put what it has made among the conversation's tabs, or show it at once. */
function TabOfResult({ payload, link, tabScopeKey }: TabOfResultProps): null {
  const isListed = payload["auto_register"] === true;
  const token = payload["auto_open"] === true ? text(payload["auto_open_token"]) : undefined;
  useEffect(() => {
    if (!tabScopeKey?.startsWith("conversation:")) return;
    if (token && isFirstOpening(token))
      void openResourceUrlInSpace(link, tabScopeKey, { suppressErrorToast: true });
    else if (isListed)
      void resourceRouter.open(resolveTabScopeSpaceId(tabScopeKey), parseResourcePointer(link), {
        tabScopeKey,
        registerOnly: true,
      });
  }, [isListed, token, link, tabScopeKey]);
  return null;
}
