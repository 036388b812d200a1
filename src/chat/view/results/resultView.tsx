/*
 * Shows what an agent hands over besides words, and ties block types and kinds to their views
 * through two registries that are filled when the module loads. `ResultView` is found by block
 * type, flattens the block into one payload and picks a second view by `kind`. For files and
 * resources that view derives a link, and `ResultCard` draws the card and may also put the link
 * among the tabs. Whatever has no view, address or link ends in `Unsupported`.
 */
import { File, Link2 } from "lucide-react";
import { createElement, type MouseEvent, type ReactNode, useEffect } from "react";
import { useTranslation } from "react-i18next";
import { isRecord, text } from "#src/bridge/values.ts";
import { parseResourcePointer } from "#src/opening/resourcePointer.ts";
import { openResourceUrlInSpace, resourceRouter } from "#src/opening/resourceRouter.ts";
import { resolveTabScopeSpaceId } from "#src/opening/tabScopes.ts";
import { LinkHoverCard } from "#src/sharing/resourceHoverCard.tsx";
import { contextRegistry } from "#src/shell/contextRegistry.ts";
import { Button } from "#src/ui/button.tsx";
import { StatusNotice } from "#src/ui/notices.tsx";
import { type EntryViewProps, registerEntryView } from "#src/chat/runtime/entryViews.ts";
import { registerResultView, type ResultViewProps, resultViewOf } from "#src/chat/runtime/resultViews.ts";
import { Picture } from "#src/ui/picture.tsx";
import { PlanResult } from "../plans/planCard.tsx";
import { isFirstOpening } from "./openOnce.ts";
import { linkTo, nameOf, type Payload } from "./resultLink.ts";

// These calls run on import, before the views further down are reached. That works because the
// views are function declarations, which are hoisted; a view held in a `const` would not be ready
// yet.
registerEntryView("norvane_rich_content", ResultView);
registerEntryView("rich_content", ResultView);

registerResultView("image", PictureView);
registerResultView("file", LinkView);
registerResultView("resource_ref", LinkView);
registerResultView("plan", PlanResult);

/** Something that an agent hands over besides words: a picture, a file, a table or document that it has made. */
function ResultView({ entry: { block }, sessionId, tabScopeKey }: EntryViewProps) {
  const fields = block as unknown as Payload;
  // newer messages have the kind's own fields in a payload
  const payload = isRecord(fields["payload"]) ? { ...fields, ...fields["payload"] } : fields;
  // The kind is read from the block, not from the merged payload, so a `kind` inside the payload
  // cannot change the view. A missing kind is looked up as "undefined" instead of throwing.
  const View = resultViewOf(String(fields["kind"])) ?? Unsupported;
  // In the merged payload the nested fields win, while the block's own remain where the payload
  // has none: a `summary` beside an empty payload still reaches the view.
  return createElement(View, { payload, sessionId, tabScopeKey });
}

/**
 * Also the way out for known kinds that lack what they need, such as an image without a `url`. The
 * summary as title tells the reader what is missing.
 */
function Unsupported({ payload }: ResultViewProps) {
  const { t } = useTranslation("chat");
  return (
    <StatusNotice
      size="sm"
      title={text(payload["summary"])}
      description={t("blockTimeline.fallback.unsupported", "此内容暂不支持，请更新到最新版本查看")}
    />
  );
}

function PictureView(props: ResultViewProps) {
  const { payload } = props;
  const source = text(payload["url"]);
  return source ? <Picture src={source} alt={text(payload["title"]) ?? ""} /> : <Unsupported {...props} />;
}

/**
 * Settles the link before `ResultCard` is mounted, so the card's hooks always have a link to work
 * with and no tab is touched for a payload that leads nowhere.
 */
function LinkView(props: ResultViewProps) {
  const { payload, tabScopeKey } = props;
  const link = linkTo(payload);
  if (!link) return <Unsupported {...props} />;
  return <ResultCard payload={payload} link={link} tabScopeKey={tabScopeKey} />;
}

interface ResultCardProps {
  payload: Payload;
  link: string;
  tabScopeKey: string | null;
}

/**
 * Calls `useTabOf` beside drawing the card, so mounting it can already open or list a tab without
 * a press.
 */
function ResultCard({ payload, link, tabScopeKey }: ResultCardProps) {
  const { t } = useTranslation("chat");
  useTabOf(payload, link, tabScopeKey);
  const place = text(payload["space_name"]);
  // With Cmd or Ctrl held, the press asks for the link to be opened externally.
  const open = ({ metaKey, ctrlKey }: MouseEvent) =>
    void openResourceUrlInSpace(link, tabScopeKey, { external: metaKey || ctrlKey });
  return (
    <div className="flex max-w-100 items-center gap-2 rounded-card border border-line py-1.5 pr-1.5 pl-3">
      <span aria-hidden className="shrink-0 text-muted [&_svg]:size-4">
        {iconOf(link)}
      </span>
      <span className="min-w-0 flex-1">
        <LinkHoverCard address={link}>
          <span className="block truncate">{nameOf(payload)}</span>
        </LinkHoverCard>
        {place && <span className="block truncate text-sm text-muted">{place}</span>}
      </span>
      <Button size="small" onClick={open}>
        {text(payload["open_label"]) ?? t("richContent.open", "打开")}
      </Button>
    </div>
  );
}

/** As its tab shows it. */
function iconOf(link: string): ReactNode {
  const { type, id } = parseResourcePointer(link);
  // Files are settled before the registry is asked. Other types take their handler's icon, and the
  // plain link icon stands in when there is no handler, no `getTabIcon` or no icon from it.
  if (type === "file") return <File />;
  const tabType = contextRegistry.normalizeBackendType(type ?? "");
  const tab = { tabKey: contextRegistry.buildTabKey(tabType, id), type: tabType, id };
  return contextRegistry.getHandler(tabType)?.getTabIcon?.(tab) ?? <Link2 />;
}

/** The agent may put what it has made among the conversation's tabs, or show it at once. */
function useTabOf(payload: Payload, link: string, tabScopeKey: string | null): void {
  // Only a real `true` counts, here and for `auto_open`; the string "true" does nothing.
  const isListed = payload["auto_register"] === true;
  // `auto_open` without a token opens nothing, since there would be no way to tell a first showing
  // from a later one.
  const token = payload["auto_open"] === true ? text(payload["auto_open_token"]) : undefined;
  useEffect(() => {
    if (!tabScopeKey?.startsWith("conversation:")) return;
    // `isFirstOpening` marks the token as used while answering, so it must be asked last and only
    // when an opening will follow. A token already used falls through to the listing: with both
    // flags set, the first mount opens the tab and a later one merely registers it.
    if (token && isFirstOpening(token))
      void openResourceUrlInSpace(link, tabScopeKey, { suppressErrorToast: true });
    else if (isListed)
      void resourceRouter.open(resolveTabScopeSpaceId(tabScopeKey), parseResourcePointer(link), {
        tabScopeKey,
        registerOnly: true,
      });
  }, [isListed, token, link, tabScopeKey]);
}
