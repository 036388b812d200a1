import { ChevronDown, Ellipsis } from "lucide-react";
import { Toolbar as Primitive } from "radix-ui";
import { type ReactNode, useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from "react";
import { Button, IconButton } from "./button.tsx";
import { cx } from "./className.ts";
import { useKitTexts } from "./kitTexts.ts";
import { Menu, MenuContent, MenuTrigger } from "./menu.tsx";
import { type MenuAction, MenuEntries, type MenuEntry } from "./menuEntries.tsx";

interface ToolbarAction extends MenuAction {
  /** Whether to draw the name beside the icon. Without an icon it is always drawn. */
  showLabel?: boolean;
}

export interface ToolbarProps {
  "aria-label": string;
  /** Buttons in the order of their weight; `checked` makes one that stays pressed, `entries` one with a menu. */
  entries: readonly (ToolbarAction | "separator" | false | null | undefined)[];
  /** Controls of another kind, before the buttons, each in a `ToolbarItem`. They stay when the room gets scarce. */
  children?: ReactNode;
  className?: string;
}

/**
 * Buttons for what lies beside them. Tab stops once, the arrow keys go on from there; what has no room moves into a menu
 * at the end.
 */
export function Toolbar({ entries, children, className, ...rest }: ToolbarProps) {
  const t = useKitTexts();
  const shown = entries.filter((entry) => entry !== false && entry != null);
  const { boxRef, count } = useRoom(shown);
  const hidden = shown.slice(count);
  return (
    <Primitive.Root {...rest} className={cx("flex min-w-0 items-center gap-0.5", className)}>
      {children}
      <div
        ref={boxRef}
        className="flex min-w-0 flex-1 items-center gap-0.5 overflow-clip [overflow-clip-margin:4px]"
      >
        {shown.map((entry, index) => (
          <span
            key={index}
            data-entry=""
            className={cx("flex shrink-0", index >= count && "invisible absolute")}
          >
            {entry === "separator" ? (
              <Primitive.Separator className="mx-1 h-4 w-px bg-line" />
            ) : (
              <ToolbarButton {...entry} />
            )}
          </span>
        ))}
        {hidden.length > 0 && (
          <Menu>
            <MenuTrigger>
              <Primitive.Button asChild>
                <IconButton label={t("common.more")}>
                  <Ellipsis size={16} />
                </IconButton>
              </Primitive.Button>
            </MenuTrigger>
            <MenuContent align="end">
              <MenuEntries entries={hidden satisfies readonly MenuEntry[]} />
            </MenuContent>
          </Menu>
        )}
      </div>
    </Primitive.Root>
  );
}

/** Makes its one child, a control that opens or does something, a part of the toolbar's one stop for Tab. */
export function ToolbarItem({ children }: { children: ReactNode }) {
  return <Primitive.Button asChild>{children}</Primitive.Button>;
}

/** A line between controls that a toolbar gets as `children`. */
export const ToolbarLine = () => <span aria-hidden className="mx-1 h-4 w-px bg-line" />;

function ToolbarButton(action: ToolbarAction) {
  const { label, icon, shortcut, checked, disabled, entries, onSelect, testId, showLabel = !icon } = action;
  const common = { disabled, "data-testid": testId };
  const onClick = entries ? undefined : onSelect;
  const button = showLabel ? (
    <Button
      {...common}
      variant="ghost"
      icon={icon}
      aria-pressed={checked}
      onClick={onClick}
      className="px-2 aria-pressed:bg-selected"
    >
      {label}
      {entries && <ChevronDown size={12} aria-hidden className="text-faint" />}
    </Button>
  ) : (
    <IconButton {...common} label={label} shortcut={shortcut} pressed={checked} onClick={onClick}>
      {icon}
    </IconButton>
  );
  if (!entries) return <Primitive.Button asChild>{button}</Primitive.Button>;
  return (
    <Menu>
      <MenuTrigger>
        <Primitive.Button asChild>{button}</Primitive.Button>
      </MenuTrigger>
      <MenuContent>
        <MenuEntries entries={entries} />
      </MenuContent>
    </Menu>
  );
}

/** How many of the buttons have room. They are all drawn, since only then their widths are known. */
function useRoom(entries: readonly unknown[]) {
  const boxRef = useRef<HTMLDivElement>(null);
  const [count, setCount] = useState(entries.length);
  const measure = () => {
    const box = boxRef.current;
    if (!box) return;
    const buttons = [...box.querySelectorAll<HTMLElement>(":scope > [data-entry]")];
    const widths = buttons.map((button) => button.offsetWidth);
    setCount(countFitting(widths, box.clientWidth));
  };
  // a name may have changed at any drawing
  useLayoutEffect(measure);
  const measureAgain = useEffectEvent(measure);
  useEffect(() => {
    const observer = new ResizeObserver(() => measureAgain());
    observer.observe(boxRef.current!);
    return () => observer.disconnect();
  }, []);
  return { boxRef, count: Math.min(count, entries.length) };
}

const GAP_PX = 2;
const MORE_BUTTON_PX = 28;

/** All that fit; when some don't, the button of the menu needs room as well. */
function countFitting(widths: readonly number[], available: number): number {
  const ends: number[] = [];
  for (const width of widths) ends.push((ends.at(-1) ?? -GAP_PX) + GAP_PX + width);
  if ((ends.at(-1) ?? 0) <= available) return widths.length;
  return ends.filter((end) => end + GAP_PX + MORE_BUTTON_PX <= available).length;
}
