import type { ComponentProps } from "react";

/** A card of one line. */
export const CardBox = (props: ComponentProps<"div">) => (
  <div {...props} className="flex max-w-110 items-center gap-2 rounded-card border border-line px-3 py-2" />
);
