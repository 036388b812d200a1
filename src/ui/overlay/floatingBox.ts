/** The look that menus, lists and popovers share. */

export const FLOATING_BOX =
  "z-(--layer-menu) rounded-card border border-line bg-raised text-base text-foreground shadow-floating outline-none " +
  "data-[state=open]:animate-pop data-[state=closed]:animate-unpop";

/** Marks a list that alone takes presses while it is open (look.css). */
export const COVERS_WINDOW = { "data-covers-window": "" };

export const OPTION_ROW =
  "relative flex min-h-7 w-full items-center gap-2 rounded-control px-2 py-1 text-left outline-none select-none " +
  "data-highlighted:bg-hover data-disabled:opacity-50 [&_svg]:shrink-0";
