export const WIDGET_FORMATS = ["svg", "html", "mermaid"] as const;

export type WidgetFormat = (typeof WIDGET_FORMATS)[number];

/** Says of a message that a press in a widget has sent it: the words are the widget's. */
export const FROM_WIDGET = "widget";
