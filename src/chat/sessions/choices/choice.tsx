import { ChevronDown } from "lucide-react";
import type { ReactNode } from "react";
import { labelled } from "#src/services/phrases.ts";
import { Button } from "#src/ui/button.tsx";
import { Menu, MenuContent, MenuTrigger } from "#src/ui/menu.tsx";
import { MenuEntries, type MenuEntry } from "#src/ui/menuEntries.tsx";

export interface ChoiceProps {
  label: string;
  icon: ReactNode;
  current: string | undefined;
  entries: readonly MenuEntry[];
  disabled?: boolean;
  onOpen?: () => void;
}

/** Such a name stays whole: longer ones give way, also to what stands beside them. */
const SHORT = 8;

/** A choice below the composer: what is chosen, and behind it what else could be. */
export function Choice({ label, icon, current, entries, disabled = false, onOpen }: ChoiceProps) {
  return (
    <Menu onOpenChange={(isOpen) => isOpen && onOpen?.()}>
      <MenuTrigger>
        <Button
          variant="quiet"
          size="small"
          icon={icon}
          disabled={disabled}
          aria-label={labelled(label, current ?? "")}
          className={current && current.length <= SHORT ? "shrink-0" : "min-w-0 shrink-9999"}
        >
          <span className="max-w-50 truncate">{current ?? label}</span>
          <ChevronDown size={12} aria-hidden />
        </Button>
      </MenuTrigger>
      <MenuContent>
        <MenuEntries entries={entries} />
      </MenuContent>
    </Menu>
  );
}
