import { Check, ChevronRight, Circle } from "lucide-react";
import { DropdownMenu as Primitive } from "radix-ui";
import type { ComponentProps, ReactNode } from "react";
import { cx } from "./className.ts";
import { isFocusLost } from "./focus.ts";
import { FLOATING_BOX, OPTION_ROW } from "./overlay/floatingBox.ts";
import { useOverlayContainer } from "./overlayContainer.tsx";

/**
 * The menu behind a button:
 * `<Menu><MenuTrigger><Button/></MenuTrigger><MenuContent><MenuItem/></MenuContent></Menu>`.
 * For a menu at the pointer see contextMenu.tsx.
 */
export const Menu = Primitive.Root;
export const MenuRadioGroup = Primitive.RadioGroup;
export const MenuSub = Primitive.Sub;

/** Makes its one child, a button, open the menu. */
export function MenuTrigger(props: ComponentProps<typeof Primitive.Trigger>) {
  return <Primitive.Trigger asChild {...props} />;
}

export function MenuContent({
  className,
  align = "start",
  onCloseAutoFocus,
  ...rest
}: ComponentProps<typeof Primitive.Content>) {
  return (
    <Primitive.Portal container={useOverlayContainer()}>
      <Primitive.Content
        align={align}
        sideOffset={4}
        collisionPadding={8}
        {...rest}
        onCloseAutoFocus={(event) => {
          onCloseAutoFocus?.(event);
          // an entry may have moved it, into a field to rename something for example
          if (!isFocusLost()) event.preventDefault();
        }}
        className={cx(FLOATING_BOX, MENU_BOX, className)}
      />
    </Primitive.Portal>
  );
}

interface ItemParts {
  icon?: ReactNode;
  /** A key hint at the end. */
  shortcut?: string;
}

export interface MenuItemProps extends ComponentProps<typeof Primitive.Item>, ItemParts {
  danger?: boolean;
}

export function MenuItem({ icon, shortcut, danger = false, className, children, ...rest }: MenuItemProps) {
  return (
    <Primitive.Item {...rest} className={cx(OPTION_ROW, danger && DANGER, className)}>
      {icon && <ItemIcon>{icon}</ItemIcon>}
      <span className="min-w-0 flex-1 truncate">{children}</span>
      {shortcut && <Shortcut>{shortcut}</Shortcut>}
    </Primitive.Item>
  );
}

export interface MenuCheckboxItemProps extends ComponentProps<typeof Primitive.CheckboxItem>, ItemParts {}

export function MenuCheckboxItem({ icon, shortcut, className, children, ...rest }: MenuCheckboxItemProps) {
  return (
    <Primitive.CheckboxItem {...rest} className={cx(OPTION_ROW, "pl-7", className)}>
      <Primitive.ItemIndicator className="absolute left-2 flex text-primary">
        <Check size={14} />
      </Primitive.ItemIndicator>
      {icon && <ItemIcon>{icon}</ItemIcon>}
      <span className="min-w-0 flex-1 truncate">{children}</span>
      {shortcut && <Shortcut>{shortcut}</Shortcut>}
    </Primitive.CheckboxItem>
  );
}

export function MenuRadioItem({ className, children, ...rest }: ComponentProps<typeof Primitive.RadioItem>) {
  return (
    <Primitive.RadioItem {...rest} className={cx(OPTION_ROW, "pl-7", className)}>
      <Primitive.ItemIndicator className="absolute left-2.5 flex text-primary">
        <Circle size={8} fill="currentColor" />
      </Primitive.ItemIndicator>
      <span className="min-w-0 flex-1 truncate">{children}</span>
    </Primitive.RadioItem>
  );
}

export function MenuSubTrigger({
  icon,
  className,
  children,
  ...rest
}: ComponentProps<typeof Primitive.SubTrigger> & Pick<ItemParts, "icon">) {
  return (
    <Primitive.SubTrigger {...rest} className={cx(OPTION_ROW, "data-[state=open]:bg-hover", className)}>
      {icon && <ItemIcon>{icon}</ItemIcon>}
      <span className="min-w-0 flex-1 truncate">{children}</span>
      <ChevronRight size={14} className="text-faint" />
    </Primitive.SubTrigger>
  );
}

export function MenuSubContent({ className, ...rest }: ComponentProps<typeof Primitive.SubContent>) {
  return (
    <Primitive.Portal container={useOverlayContainer()}>
      <Primitive.SubContent
        sideOffset={2}
        alignOffset={-5}
        collisionPadding={8}
        {...rest}
        className={cx(FLOATING_BOX, MENU_BOX, className)}
      />
    </Primitive.Portal>
  );
}

export function MenuLabel({ className, ...rest }: ComponentProps<typeof Primitive.Label>) {
  return (
    <Primitive.Label {...rest} className={cx("px-2 py-1 text-xs font-semibold text-muted", className)} />
  );
}

export function MenuSeparator({ className, ...rest }: ComponentProps<typeof Primitive.Separator>) {
  return <Primitive.Separator {...rest} className={cx("-mx-1 my-1 h-px bg-line", className)} />;
}

function ItemIcon({ children }: { children: ReactNode }) {
  return <span className="flex text-muted in-data-danger:text-inherit [&_svg]:size-3.5">{children}</span>;
}

function Shortcut({ children }: { children: string }) {
  return <span className="ml-4 text-xs text-muted">{children}</span>;
}

const MENU_BOX =
  "max-h-(--radix-dropdown-menu-content-available-height) max-w-80 min-w-40 overflow-y-auto p-1";

const DANGER = "text-danger data-highlighted:bg-danger/10 [&_span]:text-inherit";
