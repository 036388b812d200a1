/*
 * Draws the outcome of an agent's web calls: a scrolling list of hits for a search, and the
 * preview text in a code block for a fetched page. Both cards decode the call's answer first and
 * pass their untouched props to the generic card when decoding yields nothing.
 */
import { useTranslation } from "react-i18next";
import { text } from "#src/bridge/values.ts";
import { CodeBlock } from "#src/ui/code.tsx";
import type { ToolCardProps } from "#src/chat/runtime/toolCards.tsx";
import { MarkdownRenderer } from "../markdownRenderer.tsx";
import { answerOf } from "./answers.ts";
import { GenericToolCard } from "./genericToolCard.tsx";
import { shownPage } from "#src/services/shownAddress.ts";
import { WebLink } from "./webLink.tsx";
import { decodeWebPageFetchResult, decodeWebSearchResult } from "./webResults.ts";

/** Pages that a search in the web has found. */
export function WebSearchCard(props: ToolCardProps) {
  const { t } = useTranslation("chat");
  const results = decodeWebSearchResult(answerOf(props.call.data));
  const summary = text(props.call.data["summary"]);
  // Must come before the length check: a missing result means the answer couldn't be decoded,
  // whereas an empty array is a valid search without hits and gets a sentence of its own.
  if (!results) return <GenericToolCard {...props} />;
  if (results.length === 0)
    return <p className="ml-6 text-muted">{t("card.search_no_results", "搜索未返回结果")}</p>;
  return (
    <ul className="ml-6 flex max-h-64 flex-col gap-2 overflow-y-auto">
      {summary && (
        <li>
          <MarkdownRenderer text={summary} tabScopeKey={props.tabScopeKey} className="text-muted" />
        </li>
      )}
      {results.map(({ title, url, snippet }, place) => (
        <li key={place} className="[overflow-wrap:anywhere]">
          <WebLink address={url} tabScopeKey={props.tabScopeKey}>
            {title || shownPage(url)}
          </WebLink>
          {title && <span className="ml-2 text-sm text-faint">{shownPage(url)}</span>}
          {snippet && <p className="line-clamp-2 text-muted">{snippet}</p>}
        </li>
      ))}
    </ul>
  );
}

/** The words of a page that the agent has fetched. */
export function WebPageFetchCard(props: ToolCardProps) {
  const { call, tabScopeKey } = props;
  const page = decodeWebPageFetchResult(answerOf(call.data));
  if (!page) return <GenericToolCard {...props} />;
  // `||` makes an empty url in the result count as missing, so the address the call asked for
  // takes its place. An input without one ends as "", which keeps `address` a string for the link
  // and its label.
  const address = page.url || (text(call.input["url"]) ?? "");
  return (
    <CodeBlock
      wrap
      className="[&_pre]:max-h-60 [&_pre]:overflow-y-auto"
      title={
        <WebLink address={address} tabScopeKey={tabScopeKey}>
          {page.title ?? shownPage(address)}
        </WebLink>
      }
      text={page.content_preview}
    />
  );
}
