import type { ReactNode } from "react";

export interface BlockHeadProps {
  icon: ReactNode;
  title: string;
  /** What stands at the end of the head. */
  children: ReactNode;
}

/** The line above what a document shows of something else. */
export function BlockHead({ icon, title, children }: BlockHeadProps) {
  return (
    <div className="flex h-8 min-w-0 items-center gap-2 font-ui text-base select-none" data-drag-handle="">
      <span className="text-muted [&_svg]:block">{icon}</span>
      <span className="min-w-0 flex-1 truncate font-semibold" title={title}>
        {title}
      </span>
      {children}
    </div>
  );
}
