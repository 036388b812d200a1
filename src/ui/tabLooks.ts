/** How what can be chosen side by side looks, whatever it is made of. */

const CHOOSABLE =
  "inline-flex items-center gap-1.5 whitespace-nowrap text-muted transition-colors duration-(--motion-fast) select-none " +
  "not-disabled:hover:text-foreground disabled:opacity-50 data-[state=active]:text-foreground data-[state=checked]:text-foreground";

/** The look of tabs that lead elsewhere, or make a list shorter. */
export const FLAT_TABS = "flex shrink-0 flex-wrap items-center gap-0.5";
export const FLAT_TAB =
  `${CHOOSABLE} h-7 max-w-full shrink-0 rounded-control px-2 text-sm [&_svg]:shrink-0 not-disabled:hover:bg-hover ` +
  "data-[state=active]:bg-selected data-[state=checked]:bg-selected";

/** The look of tabs that show the same things otherwise. */
export const SEGMENTS = "inline-flex w-fit shrink-0 items-center gap-0.5 rounded-control bg-hover p-0.5";
export const SEGMENT =
  `${CHOOSABLE} h-6 min-w-7 justify-center rounded-[4px] px-2 text-sm ` +
  "data-[state=active]:bg-raised data-[state=active]:shadow-raised data-[state=checked]:bg-raised data-[state=checked]:shadow-raised";
