import { Search } from "lucide-react";
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { useShortcut } from "#src/ui/shortcuts.ts";
import { Keys } from "#src/ui/keys.tsx";
import { LateParts } from "#src/ui/lateParts.tsx";
import { preloadable } from "#src/ui/preloadable.tsx";
import { PALETTE_COMMAND, usePaletteStore } from "./paletteStore.ts";

export const Palette = preloadable(() => import("./palette.tsx"));

/** From its first opening on, so that it can also fade away. */
export function PaletteHost() {
  const isOpen = usePaletteStore((state) => state.isOpen);
  const [wasOpen, setWasOpen] = useState(isOpen);
  if (isOpen && !wasOpen) setWasOpen(true);
  return (
    wasOpen && (
      <LateParts>
        <Palette />
      </LateParts>
    )
  );
}

const KEYS = "Mod+K";

/** In the middle of the window's bar, where the search opens. */
export function SearchField() {
  const { t } = useTranslation("sidebar");
  const { isOpen, setOpen } = usePaletteStore();
  const label = t("search.open", "搜索任务、文件和设置");
  useShortcut({
    id: PALETTE_COMMAND,
    keys: KEYS,
    ofWindow: true,
    label: () => label,
    run: () => setOpen(!isOpen),
    evenInDialogs: isOpen,
  });
  return (
    <button
      type="button"
      aria-haspopup="dialog"
      onClick={() => setOpen(true)}
      className="flex h-7 min-w-0 items-center gap-2 rounded-control bg-hover px-2 text-left text-muted hover:bg-selected"
    >
      <Search size={14} aria-hidden className="shrink-0" />
      <span className="min-w-0 flex-1 truncate">{label}</span>
      <span className="text-xs text-faint">
        <Keys>{KEYS}</Keys>
      </span>
    </button>
  );
}
