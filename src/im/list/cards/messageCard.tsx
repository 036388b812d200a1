/*
 * Decides what stands for a card in a message. parseIMCard judges the raw card first; a good one
 * goes to its view from CARD_VIEWS, or to a plain line with its name if its type has no view.
 */
import { StickyNote, TriangleAlert } from "lucide-react";
import { useTranslation } from "react-i18next";
import { text } from "#src/bridge/values.ts";
import { parseIMCard } from "../../model/cards.ts";
import { CardBox } from "./cardBox.tsx";
import { type CardViewProps, CARD_VIEWS } from "./cardViews.ts";

/** What somebody has sent in place of words: a document, a person, a task. */
export function IMMessageCard({ card: given, ...rest }: CardViewProps) {
  const parsed = parseIMCard(given);
  // An invalid card draws nothing, while an unsupported one below tells the reader to upgrade.
  if (!parsed || parsed.kind === "invalid") return null;
  if (parsed.kind === "unsupported") return <Unsupported />;
  const { card } = parsed;
  const View = CARD_VIEWS[card.type];
  if (View) return <View card={card} {...rest} />;
  // Only types without a view come this far; the first of these fields that has a text is shown.
  const name = text(card["name"]) ?? text(card["title"]) ?? text(card["prompt_text"]);
  return (
    <CardBox>
      <StickyNote size={16} aria-hidden className="shrink-0 text-muted" />
      <span className="truncate">{name}</span>
    </CardBox>
  );
}

function Unsupported() {
  const { t } = useTranslation("kivchat");
  return (
    <CardBox role="status" data-testid="unsupported-card-fallback">
      <TriangleAlert size={16} aria-hidden className="shrink-0 text-warning" />
      {t("unsupportedCardUpgradeHint", "当前客户端版本不支持此卡片，请升级到最新版本查看")}
    </CardBox>
  );
}
