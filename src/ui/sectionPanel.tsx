import { ChevronRight, Plus } from "lucide-react";
import { type ReactNode, useId, useRef, useState } from "react";
import { Badge } from "./badge.tsx";
import { IconButton } from "./button.tsx";
import { cx } from "./className.ts";
import { getSectionStorage, readSectionCollapsed, writeSectionCollapsed } from "./section/storage.ts";

export interface SectionPanelProps {
  title: string;
  /** Whether the section can be collapsed. Without this, it can when it has `onAdd` or starts collapsed. */
  collapsible?: boolean;
  defaultCollapsed?: boolean;
  /** Under which the collapsed state is remembered; without it the title. */
  storageKey?: string;
  onAdd?: () => void;
  actions?: ReactNode;
  count?: number;
  /** Whether there is nothing in the section yet: the body stays away. */
  empty?: boolean;
  children?: ReactNode;
  className?: string;
}

/** A titled section of a panel. */
export function SectionPanel({
  title,
  defaultCollapsed = false,
  onAdd,
  collapsible = Boolean(onAdd) || defaultCollapsed,
  storageKey,
  actions,
  count = 0,
  empty = false,
  children,
  className,
}: SectionPanelProps) {
  const bodyId = useId();
  const body = useRef<HTMLDivElement>(null);
  const [collapsed, setCollapsed] = useRememberedCollapse(storageKey || title, defaultCollapsed, collapsible);

  const toggle = () => {
    setCollapsed(!collapsed);
    if (collapsed) requestAnimationFrame(() => body.current && scrollIntoSight(body.current));
  };
  const heading = (
    <>
      <span title={title} className="truncate">
        {title}
      </span>
      {count > 0 && (
        <Badge tone="accent" className="tabular-nums">
          {count}
        </Badge>
      )}
    </>
  );
  return (
    <section aria-label={title} className={cx("min-w-0", className)}>
      <div className="group relative flex h-8 items-center gap-1 text-sm font-semibold text-muted">
        {collapsible ? (
          <button
            type="button"
            aria-expanded={!collapsed}
            aria-controls={bodyId}
            onClick={toggle}
            // the whole header takes the click, except for the buttons that lie above it
            className="flex h-full min-w-0 flex-1 items-center gap-1.5 rounded-control text-left after:absolute after:inset-0 hover:text-foreground"
          >
            <ChevronRight
              size={12}
              aria-hidden
              className={cx(
                // hangs in the panel's margin, so that all titles start at the same place
                "absolute -left-3 opacity-0 transition-[opacity,rotate] duration-(--motion-fast)",
                "group-focus-within:opacity-100 group-hover:opacity-100",
                !collapsed && "rotate-90",
              )}
            />
            {heading}
          </button>
        ) : (
          <div className="flex min-w-0 flex-1 items-center gap-1.5">{heading}</div>
        )}
        {(actions || onAdd) && (
          <div className="relative z-1 flex shrink-0 items-center gap-0.5">
            {actions}
            {onAdd && (
              <IconButton label={`Add ${title.toLowerCase()}`} size="small" onClick={onAdd}>
                <Plus size={14} />
              </IconButton>
            )}
          </div>
        )}
      </div>
      <div ref={body} id={bodyId}>
        {!collapsed && !empty && children}
      </div>
    </section>
  );
}

function scrollIntoSight(element: HTMLElement): void {
  const isCalm = matchMedia("(prefers-reduced-motion: reduce)").matches;
  element.scrollIntoView({ behavior: isCalm ? "instant" : "smooth", block: "nearest" });
}

/** The stored state is read again whenever the section becomes another one. */
function useRememberedCollapse(sectionId: string, fallback: boolean, collapsible: boolean) {
  const storage = getSectionStorage();
  const source = JSON.stringify([sectionId, fallback, collapsible]);
  const read = () => ({
    source,
    collapsed: collapsible && readSectionCollapsed(storage, sectionId, fallback),
  });
  const [state, setState] = useState(read);
  const current = state.source === source ? state : read();
  if (current !== state) setState(current);

  const setCollapsed = (collapsed: boolean) => {
    setState({ source, collapsed });
    writeSectionCollapsed(storage, sectionId, collapsed);
  };
  return [current.collapsed, setCollapsed] as const;
}
