/*
 * A toolbar button that shows the current value and opens a list to choose another. The caller
 * owns the value: a choice only calls `onChange`, and button and mark follow once a new `value`
 * comes in. Items of one group have to stand together, as each heading comes from comparing an
 * item with those before it.
 */
import { ChevronDown } from "lucide-react";
import { Fragment } from "react";
import { labelled } from "#src/services/phrases.ts";
import { cx } from "#src/ui/className.ts";
import {
  Menu,
  MenuContent,
  MenuLabel,
  MenuRadioGroup,
  MenuRadioItem,
  MenuSeparator,
  MenuTrigger,
} from "#src/ui/menu.tsx";
import { ToolbarItem } from "#src/ui/toolbar.tsx";

export interface ToolbarDropdownItem {
  /**
   * Has to be unique in the list, as it is also the item's React key.
   */
  value: string;
  label: string;
  /** The heading above the items that share it. */
  group?: string | undefined;
}

export interface ToolbarDropdownProps {
  value: string;
  /** What shows in place of the value. */
  displayText?: string | undefined;
  items: readonly ToolbarDropdownItem[];
  onChange: (value: string) => void;
  width?: number;
  placeholder?: string;
  title: string;
}

/** A list of values, of which one counts. */
export function ToolbarDropdown({
  value,
  displayText,
  items,
  onChange,
  width = 70,
  placeholder,
  title,
}: ToolbarDropdownProps) {
  // An empty string counts as missing here, so the placeholder or the dash shows for it too.
  const shown = displayText || value || placeholder || "—";
  return (
    <Menu>
      <ToolbarItem>
        <MenuTrigger>
          <button
            type="button"
            title={title}
            aria-label={labelled(title, shown)}
            style={{ width }}
            className="flex h-6.5 items-center gap-1 rounded-control px-2 text-sm hover:bg-hover data-[state=open]:bg-selected"
          >
            <span className="min-w-0 flex-1 truncate text-left">{shown}</span>
            <ChevronDown size={12} aria-hidden className="shrink-0 text-faint" />
          </button>
        </MenuTrigger>
      </ToolbarItem>
      <MenuContent style={{ minWidth: width + 20, maxHeight: listHeight(items) }}>
        <MenuRadioGroup value={value} onValueChange={onChange}>
          {items.map((item, at) => {
            // Only the first item of a run gets the heading. Groups A, A, none, A, B give headings
            // at the first A and at B, with a separator only above B.
            const heading = item.group && item.group !== lastGroupBefore(items, at) ? item.group : undefined;
            return (
              <Fragment key={item.value}>
                {heading && lastGroupBefore(items, at) && <MenuSeparator />}
                {heading && <MenuLabel>{heading}</MenuLabel>}
                <MenuRadioItem value={item.value} className={cx(item.value === value && "font-semibold")}>
                  {item.label}
                </MenuRadioItem>
              </Fragment>
            );
          })}
        </MenuRadioGroup>
      </MenuContent>
    </Menu>
  );
}

const lastGroupBefore = (items: readonly ToolbarDropdownItem[], at: number) =>
  items.slice(0, at).findLast(({ group }) => group)?.group;

/** How high a list is: short ones aren't squeezed, long ones are scrolled. */
function listHeight(items: readonly ToolbarDropdownItem[]): number {
  // Items with a missing or empty group add nothing to the set.
  const groups = new Set(items.flatMap(({ group }) => group || []));
  // In pixels: two items without groups come to 70 and get 84, five items in two groups get 196,
  // and ten items come to 310 and get 300.
  return Math.min(300, Math.max(84, items.length * 30 + groups.size * 18 + 10));
}
