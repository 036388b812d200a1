import { Bot } from "lucide-react";
import { registerDomain } from "#src/shell/domains.ts";
import { preloadable } from "#src/ui/preloadable.tsx";

/** Called once, when the window starts. */
export function start(): void {
  registerDomain({
    id: "agents",
    order: 20,
    icon: Bot,
    label: "sidebar:rail.domains.agents",
    Page: preloadable(() => import("./agentsPage.tsx")),
  });
}
