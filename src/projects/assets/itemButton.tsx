/*
 * Shows a task's result as a button with icon, title and kind, which opens it as a tab in the
 * project. Kinds that have a preview also get a hover card around the same button. The name of the
 * kind comes from the quick actions in contextRegistry, through a hook that other components can
 * use as well.
 */
import { File } from "lucide-react";
import { useTranslation } from "react-i18next";
import type { TaskResultItem } from "#protocol/api/projectTask.ts";
import type { ResourceType } from "#protocol/api/resource.ts";
import { kindOf } from "#src/resources/kinds.ts";
import { contextRegistry } from "#src/shell/contextRegistry.ts";
import { hasPreview, ResourceHoverCard } from "#src/sharing/resourceHoverCard.tsx";
import { openInProject } from "../scope.ts";

interface ItemButtonProps {
  projectId: string;
  item: Pick<TaskResultItem, "id" | "item_type" | "resource_id" | "title">;
}

/** Something that came out of a task; a press opens it beside the project. */
export function ItemButton({ projectId, item }: ItemButtonProps) {
  const { t } = useTranslation("project");
  const nameOfKind = useNameOfKind();
  const title = item.title || t("assets.untitled", "未命名资产");
  // the same tab as from the list of assets
  const id = item.item_type === "file" ? item.id : item.resource_id;
  // Kinds without an entry of their own get the plain file icon.
  const Icon = kindOf(item.item_type)?.Icon ?? File;
  const button = (
    <button
      type="button"
      aria-label={t("assets.open", "打开资产：{{title}}", { title })}
      onClick={() => void openInProject(projectId, { type: item.item_type, id, title })}
      className="flex max-w-full items-center gap-2 rounded-card border border-line px-2.5 py-1.5 text-left hover:bg-hover focus-visible:outline-2 focus-visible:outline-ring"
    >
      <Icon size={16} aria-hidden className="shrink-0 text-muted" />
      <span className="min-w-0 truncate">{title}</span>
      <span className="shrink-0 text-sm text-muted">{nameOfKind(item.item_type)}</span>
    </button>
  );
  // The button is built beforehand so that both cases share it. The hover card is given
  // resource_id, even where the press opens the tab by the item's own id.
  if (!hasPreview(item.item_type)) return button;
  return (
    <ResourceHoverCard type={item.item_type} id={item.resource_id} side="bottom">
      {button}
    </ResourceHoverCard>
  );
}

/** How one resource of a kind is called; nothing for files, whose names tell it. */
export function useNameOfKind(): (type: ResourceType) => string {
  // The hook runs once and returns a function, so one call serves any number of types, also inside
  // loops where hooks aren't allowed.
  const { i18n } = useTranslation("context");
  return (type) => {
    const action = contextRegistry.getQuickActions().find((each) => each.type === type);
    // A type without a quick action has no name here, and callers get an empty string rather than
    // undefined.
    return action ? i18n.t(action.shortLabelKey) : "";
  };
}
