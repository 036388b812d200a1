import { File, Link2 } from "lucide-react";
import type { ReactNode } from "react";
import { parseResourcePointer } from "#src/opening/resourcePointer.ts";
import { contextRegistry } from "#src/shell/contextRegistry.ts";

/** The icon of what a link leads to, as its tab shows it. */
export function iconOf(link: string): ReactNode {
  const { type, id } = parseResourcePointer(link);
  if (type === "file") return <File />;
  const tabType = contextRegistry.normalizeBackendType(type ?? "");
  const tab = { tabKey: contextRegistry.buildTabKey(tabType, id), type: tabType, id };
  return contextRegistry.getHandler(tabType)?.getTabIcon?.(tab) ?? <Link2 />;
}
