/*
 * Puts a resource's real name in an approval in place of the bare id an agent gives. RESOURCES
 * ties an argument's name to the types its id may stand for; the label hands both to the hook,
 * which asks for a card per type and falls back to the id.
 */
import { useQuery } from "@tanstack/react-query";
import { useTranslation } from "react-i18next";
import { RESOURCE_CARD } from "#protocol/api/resource.ts";
import { apiService } from "#src/services/api.ts";
import { withoutDisguise } from "./plainText.ts";

/** What agents name by an id, which tells people nothing. */
export const RESOURCES = {
  table_id: { types: ["table"], label: "chat:approval.field.table" },
  document_id: { types: ["document"], label: "chat:approval.field.document" },
  slide_id: { types: ["slide"], label: "chat:approval.field.presentation" },
  parent_id: { types: ["document"], label: "chat:approval.field.parent" },
  // both become PDF files
  exported_id: { types: ["document", "slide"], label: "chat:approval.field.document" },
} as const;

/** A resource by the name that it really has, whatever the agent calls it. */
export function HitlResourceLabel({
  id,
  types,
  label,
}: { id: string } & (typeof RESOURCES)[keyof typeof RESOURCES]) {
  const { t } = useTranslation("chat");
  const name = useResourceName(id, types);
  return (
    <>
      <dt className="text-muted">{t(label)}</dt>
      <dd className="[overflow-wrap:anywhere]">{withoutDisguise(name)}</dd>
    </>
  );
}

export function useResourceName(id: string, types: readonly ("table" | "document" | "slide")[]): string {
  const { data: card } = useQuery({
    queryKey: ["resource-name", types, id],
    // An exported_id may belong to a document or a slide, so both are asked at once: the first
    // success counts, and it fails when both do.
    queryFn: () =>
      Promise.any(
        types.map((card_type) => apiService.call(RESOURCE_CARD, { query: { card_type, resource_id: id } })),
      ),
    enabled: id !== "",
  });
  // The id stands in while the query runs, after it failed, or for an empty name.
  return card?.name || id;
}
