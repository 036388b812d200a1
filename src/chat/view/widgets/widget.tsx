/*
 * Passes a tool card's props unchanged to the widget view, whose module is imported through `late`
 * and rendered inside `LateParts`.
 */
import type { ToolCardProps } from "#src/chat/runtime/toolCards.tsx";
import { late } from "#src/ui/late.ts";
import { LateParts } from "#src/ui/lateParts.tsx";

const WidgetView = late(async () => ({ default: (await import("./widgetView.tsx")).WidgetView }));

/** Something that an agent has drawn. */
export const Widget = (props: ToolCardProps) => (
  <LateParts>
    <WidgetView {...props} />
  </LateParts>
);
