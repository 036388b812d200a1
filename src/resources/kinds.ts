/*
 * Lists the kinds of resources with their icons and labels, and finds the icon for a single item.
 * The context registry has a say in both: it decides which kinds can be opened, and its handler
 * may supply an icon of its own.
 */
import { File, FileText, type LucideIcon, Presentation, Table2 } from "lucide-react";
import { createElement, type ReactNode } from "react";
import type { ContextItem, ResourceType } from "#protocol/api/resource.ts";
import type { TextKey } from "#src/locales/textKey.ts";
import { contextRegistry } from "#src/shell/contextRegistry.ts";
import { tabOfResource } from "./tabs/resourceTab.ts";

export interface Kind {
  type: ResourceType;
  Icon: LucideIcon;
  label: TextKey;
}

/**
 * The order here is the order that openableKinds returns. It asks the registry on each call, so a
 * handler registered later is included from then on.
 */
const KINDS: readonly Kind[] = [
  { type: "kivdata", Icon: Table2, label: "context:home.assetBrowser.typeFilterTable" },
  { type: "kivdoc", Icon: FileText, label: "context:home.assetBrowser.typeFilterDocument" },
  { type: "kivslide", Icon: Presentation, label: "context:home.assetBrowser.typeFilterSlide" },
  { type: "file", Icon: File, label: "context:home.assetBrowser.typeFilterFiles" },
];

/** The kinds of resources that can be opened here. */
export const openableKinds = () => KINDS.filter(({ type }) => contextRegistry.getHandler(type));

export const kindOf = (type: string): Kind | undefined => KINDS.find((kind) => kind.type === type);

/** The icon of a thing, as its tab shows it. */
export function iconOfItem(item: ContextItem): ReactNode {
  const { type, id, ...tab } = tabOfResource(item);
  const icon = contextRegistry
    .getHandler(type)
    ?.getTabIcon?.({ tabKey: contextRegistry.buildTabKey(type, id), type, id, ...tab });
  // The handler's icon comes first, then the icon of the kind, and a plain file for types that
  // aren't listed.
  return icon ?? createElement(kindOf(type)?.Icon ?? File, { size: 16 });
}
