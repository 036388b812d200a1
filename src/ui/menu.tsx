/*
 * Builds a button's menu on Radix's dropdown, but with the button outside Radix's tree. Menu
 * creates an opener and shares it through a context; MenuTrigger gives it to the button, and
 * MenuContent reads from it whether to draw Radix's parts and whether they are open. The box goes
 * through a portal into the overlay container. The various items differ in their Radix primitive
 * but share one row layout and one row style.
 */
import { DropdownMenu as Primitive } from "radix-ui";
import { type ComponentProps, createContext, type ReactNode, use } from "react";
import { cx } from "./className.ts";
import { COVERS_WINDOW, FLOATING_BOX } from "./overlay/floatingBox.ts";
import { FocusMemory, useFocusReturn } from "./overlay/focusReturn.tsx";
import { type Opener, OpenerButton, type OpenerOptions, useOpener } from "./overlay/opener.tsx";
import { StandIn } from "./overlay/standIn.tsx";
import { MENU_COLUMNS, MenuRow, menuRowClass } from "./overlay/menuRow.tsx";
import { useOverlayContainer } from "./overlayContainer.tsx";

/**
 * The menu behind a button:
 * `<Menu><MenuTrigger><Button/></MenuTrigger><MenuContent><MenuItem/></MenuContent></Menu>`.
 * For a menu at the pointer see contextMenu.tsx; entries that both show are described as menuEntries.tsx says.
 */
export function Menu({ modal = true, children, ...rest }: MenuProps) {
  return <MenuContext value={{ opener: useOpener(rest), modal }}>{children}</MenuContext>;
}

interface MenuProps extends OpenerOptions {
  /** Whether nothing else in the window can be pressed while the menu is open. */
  modal?: boolean;
  children: ReactNode;
}

/**
 * Null outside a Menu. MenuTrigger and MenuContent read it without a check, so either one throws
 * when it stands elsewhere.
 */
const MenuContext = createContext<{ opener: Opener; modal: boolean } | null>(null);

/**
 * Radix keeps the open state of a submenu itself, so this needs no opener from MenuContext.
 */
export const MenuSub = Primitive.Sub;

/** The menu's trigger: makes its one child, a button, open it. */
export function MenuTrigger(props: ComponentProps<"button">) {
  return <OpenerButton opener={use(MenuContext)!.opener} aria-haspopup="menu" {...props} />;
}

export function MenuContent(props: ComponentProps<typeof Primitive.Content>) {
  const { opener, modal } = use(MenuContext)!;
  const { isOpen, change, trigger, eventsRef } = opener;
  // Until the opener is awake, nothing of Radix is mounted. The hooks for the focus and the
  // container are in Box, so this early return does not change the order of hooks here.
  if (!opener.isAwake) return null;
  // The real button is drawn by MenuTrigger outside this root, so StandIn serves as Radix's
  // trigger. For the same reason the id and the label come from the opener, which ties the box to
  // the real button. Radix reports each wish to open or close through change, and isOpen decides.
  return (
    <Primitive.Root open={isOpen} onOpenChange={change} modal={modal}>
      {trigger && (
        <Primitive.Trigger asChild>
          <StandIn trigger={trigger} eventsRef={eventsRef} />
        </Primitive.Trigger>
      )}
      <Box
        id={opener.contentId}
        aria-labelledby={opener.triggerId}
        {...(modal && COVERS_WINDOW)}
        {...props}
      />
    </Primitive.Root>
  );
}

/**
 * The caller's onCloseAutoFocus is taken out of the props and given to useFocusReturn, whose
 * handler is set after the rest; passed on with the rest, it would be lost. Offsets and padding
 * stand before the rest, so a caller can change them.
 */
function Box({
  className,
  align = "start",
  onCloseAutoFocus,
  children,
  ...rest
}: ComponentProps<typeof Primitive.Content>) {
  // an entry may have moved the focus, into a field to rename something for example
  const focusReturn = useFocusReturn(onCloseAutoFocus);
  return (
    <Primitive.Portal container={useOverlayContainer()}>
      <Primitive.Content
        align={align}
        sideOffset={4}
        collisionPadding={8}
        {...rest}
        onCloseAutoFocus={focusReturn.onCloseAutoFocus}
        className={cx(FLOATING_BOX, MENU_BOX, className)}
      >
        <FocusMemory goBackRef={focusReturn.goBackRef} />
        {children}
      </Primitive.Content>
    </Primitive.Portal>
  );
}

interface ItemParts {
  icon?: ReactNode;
  /** The keys that do the same, as keys.tsx writes them: "Mod+K". */
  shortcut?: string;
  /** What stands after the name: a count, a second name. */
  suffix?: ReactNode;
}

export interface MenuItemProps extends ComponentProps<typeof Primitive.Item>, ItemParts {
  danger?: boolean;
}

/**
 * The shortcut goes to the row alone, not to Radix's item. The class is set after the rest and
 * built from the caller's, so a className adds to the row's style instead of replacing it.
 */
export function MenuItem({
  icon,
  shortcut,
  suffix,
  danger = false,
  className,
  children,
  ...rest
}: MenuItemProps) {
  return (
    <Primitive.Item {...rest} className={menuRowClass(danger, className)}>
      <MenuRow icon={icon} shortcut={shortcut} suffix={suffix}>
        {children}
      </MenuRow>
    </Primitive.Item>
  );
}

export interface MenuCheckboxItemProps extends ComponentProps<typeof Primitive.CheckboxItem>, ItemParts {}

/**
 * Radix receives checked as given, while the row gets a plain boolean: "indeterminate" and a
 * missing value both count as not checked there.
 */
export function MenuCheckboxItem({
  icon,
  shortcut,
  suffix,
  className,
  children,
  ...rest
}: MenuCheckboxItemProps) {
  return (
    <Primitive.CheckboxItem {...rest} className={menuRowClass(false, className)}>
      <MenuRow icon={icon} checked={rest.checked === true} shortcut={shortcut} suffix={suffix}>
        {children}
      </MenuRow>
    </Primitive.CheckboxItem>
  );
}

/**
 * Carries the group's value down to the items, so that each can tell its row whether it is the
 * chosen one. Without a group or a value it is undefined, which matches no item's string.
 */
const ChosenContext = createContext<string | undefined>(undefined);

/** The frame around `MenuRadioItem`s, of which one is chosen. */
export function MenuRadioGroup(props: ComponentProps<typeof Primitive.RadioGroup>) {
  return (
    <ChosenContext value={props.value}>
      <Primitive.RadioGroup {...props} />
    </ChosenContext>
  );
}

export interface MenuRadioItemProps extends ComponentProps<typeof Primitive.RadioItem>, ItemParts {}

/**
 * With "b" as the group's value, the item with value "b" draws its row as checked and the one with
 * "a" does not.
 */
export function MenuRadioItem({ icon, shortcut, suffix, className, children, ...rest }: MenuRadioItemProps) {
  return (
    <Primitive.RadioItem {...rest} className={menuRowClass(false, className)}>
      <MenuRow icon={icon} checked={use(ChosenContext) === rest.value} shortcut={shortcut} suffix={suffix}>
        {children}
      </MenuRow>
    </Primitive.RadioItem>
  );
}

/**
 * The open state keeps the hover colour, so the row stays marked while the pointer is in its
 * submenu.
 */
export function MenuSubTrigger({
  icon,
  className,
  children,
  ...rest
}: ComponentProps<typeof Primitive.SubTrigger> & Pick<ItemParts, "icon">) {
  return (
    <Primitive.SubTrigger
      {...rest}
      className={menuRowClass(false, cx("data-[state=open]:bg-hover", className))}
    >
      <MenuRow icon={icon} opens>
        {children}
      </MenuRow>
    </Primitive.SubTrigger>
  );
}

/**
 * Has a portal of its own because the parent's box scrolls its overflow and could cut off a box
 * drawn inside it.
 */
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
    <Primitive.Label
      {...rest}
      className={cx("flex h-6 items-center px-2 text-xs font-semibold text-muted", className)}
    />
  );
}

/**
 * The negative margin undoes the padding of MENU_BOX, so the line reaches both edges.
 */
export function MenuSeparator({ className, ...rest }: ComponentProps<typeof Primitive.Separator>) {
  return <Primitive.Separator {...rest} className={cx("-mx-1 my-1 h-px bg-line", className)} />;
}

/**
 * Radix sets this height to the room left in the window where the box stands, so a long menu
 * scrolls instead of running off the screen. Menus and submenus share it.
 */
const MENU_BOX = cx(
  MENU_COLUMNS,
  "max-h-(--radix-dropdown-menu-content-available-height) max-w-80 min-w-44 overflow-y-auto p-1",
);
