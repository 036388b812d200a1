/*
 * Lists the models whose provider has the global scope, each with its display name and, where one
 * is set, its price for input and output. It only reads the models it is given and keeps no state,
 * so a change shows up when the parent passes a new list.
 */
import { useTranslation } from "react-i18next";
import type { ModelRecord } from "#protocol/api/llm.ts";
import { formatCredits } from "#src/services/figures.ts";
import { ListCard } from "#src/ui/page.tsx";

/** What whoever runs the installation offers to everybody there, and what it costs. Nobody here changes it. */
export function ProvidedModels({ models }: { models: readonly ModelRecord[] }) {
  const { t } = useTranslation("organization");
  const provided = models.filter(({ provider_scope }) => provider_scope === "global");
  // Without this, an organisation that is offered no such models would see a card with a title and
  // no rows.
  if (provided.length === 0) return null;
  return (
    <ListCard title={t("chat:model.source.global")}>
      {provided.map(({ id, name, display_name, price }) => (
        <li key={id} className="flex items-center justify-between gap-4 px-4 py-2.5">
          <span title={name} className="truncate font-semibold">
            {display_name}
          </span>
          {price && (
            <span className="shrink-0 text-sm text-muted tabular-nums">
              {t("llm.models.price", "每 1K tokens：读 {{input}}，写 {{output}} credits", {
                input: formatCredits(price.input),
                output: formatCredits(price.output),
              })}
            </span>
          )}
        </li>
      ))}
    </ListCard>
  );
}
