import type { ReactNode } from "react";
import { ContextMenuItem, ContextMenuLabel, ContextMenuSeparator, ContextMenuSub } from "./contextMenu.tsx";
import {
  MenuCheckboxItem,
  MenuItem,
  MenuLabel,
  MenuSeparator,
  MenuSub,
  MenuSubContent,
  MenuSubTrigger,
} from "./menu.tsx";

/**
 * Entries as data, for what shows the same ones behind a button and at the pointer:
 * `<MenuContent><MenuEntries entries={…}/></MenuContent>`, `<ContextMenu><ContextMenuEntries entries={…}/></ContextMenu>`.
 */
export interface MenuAction {
  label: string;
  icon?: ReactNode;
  /** What stands after the name: a count, a second name. */
  suffix?: ReactNode;
  /** The keys that do the same, as "Mod+K"; keys.tsx says how they are written. */
  shortcut?: string;
  /** Whether the entry is chosen. Given at all, it is one that can be. */
  checked?: boolean;
  /** Whether the entry is one of several, of which the choice takes the place of the last. */
  exclusive?: boolean;
  disabled?: boolean;
  /** Whether the entry destroys something, and comes last. */
  danger?: boolean;
  onSelect?: () => void;
  /** What the entry opens beside it, in place of an action. */
  entries?: readonly MenuEntry[];
  testId?: string;
}

/** "separator" is a line; a heading names what follows; what is false or missing is left out. */
export type MenuEntry = MenuAction | { heading: ReactNode } | "separator" | false | null | undefined;

export interface MenuEntriesProps {
  entries: readonly MenuEntry[];
}

/** Entries inside a `MenuContent`. */
export function MenuEntries({ entries }: MenuEntriesProps) {
  return withoutIdleLines(entries).map((entry, index) => <Entry key={index} entry={entry} />);
}

function Entry({ entry }: { entry: ShownEntry }) {
  if (entry === "separator") return <MenuSeparator />;
  if ("heading" in entry) return <MenuLabel>{entry.heading}</MenuLabel>;
  const { label, checked, exclusive, danger, entries, testId, ...rest } = entry;
  const own = { ...rest, "data-testid": testId };
  if (entries)
    return (
      <MenuSub>
        <MenuSubTrigger icon={rest.icon} disabled={rest.disabled} data-testid={testId}>
          {label}
        </MenuSubTrigger>
        <MenuSubContent>
          <MenuEntries entries={entries} />
        </MenuSubContent>
      </MenuSub>
    );
  if (checked === undefined)
    return (
      <MenuItem {...own} danger={danger}>
        {label}
      </MenuItem>
    );
  return (
    <MenuCheckboxItem {...own} checked={checked} {...(exclusive && { role: "menuitemradio" })}>
      {label}
    </MenuCheckboxItem>
  );
}

/** Entries inside a `ContextMenu`. */
export function ContextMenuEntries({ entries }: MenuEntriesProps) {
  return withoutIdleLines(entries).map((entry, index) => <ContextEntry key={index} entry={entry} />);
}

function ContextEntry({ entry }: { entry: ShownEntry }) {
  if (entry === "separator") return <ContextMenuSeparator />;
  if ("heading" in entry) return <ContextMenuLabel>{entry.heading}</ContextMenuLabel>;
  const { checked, onSelect, entries, ...rest } = entry;
  if (!entries) return <ContextMenuItem {...rest} selected={checked} onClick={onSelect} />;
  return (
    <ContextMenuSub {...rest}>
      <ContextMenuEntries entries={entries} />
    </ContextMenuSub>
  );
}

type ShownEntry = Exclude<MenuEntry, false | null | undefined>;

/** What callers leave out would else leave lines at the ends, or two in a row. */
function withoutIdleLines(entries: readonly MenuEntry[]): ShownEntry[] {
  const shown = entries.filter((entry) => entry !== false && entry != null);
  const first = shown.findIndex((entry) => entry !== "separator");
  return shown.filter(
    (entry, at) =>
      entry !== "separator" || (at > first && at < shown.length - 1 && shown[at + 1] !== "separator"),
  );
}
