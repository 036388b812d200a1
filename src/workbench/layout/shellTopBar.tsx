/*
 * Lays out the window's top bar in three parts: navigation on the left, search in the middle,
 * states and prompts on the right. The two step buttons are one component with opposite signs;
 * each reads from the places store whether there is somewhere to go, and offers the step by press
 * and by keyboard.
 */
import { ArrowLeft, ArrowRight } from "lucide-react";
import { useTranslation } from "react-i18next";
import { ConnectionStatusIndicator } from "#src/accounts/connectionIndicator.tsx";
import { IconButton } from "#src/ui/button.tsx";
import { isOnMac } from "#src/ui/keys.tsx";
import { useShortcut } from "#src/ui/shortcuts.ts";
import { SearchField } from "../palette/searchField.tsx";
import { RecentTasks } from "./recentTasks.tsx";
import { ResourceMonitorIndicator } from "./resourceMonitorIndicator.tsx";
import { SidebarToggleButton } from "./sidebarToggleButton.tsx";
import { UpdatePrompt } from "./updatePrompt.tsx";
import { nextPlace, stepThroughPlaces, usePlacesStore } from "../places.ts";

/** Across the whole window. Its first button stands in the middle of the rail below it. */
export function ShellTopBar() {
  // The outer columns share the free space equally, which keeps the search field centred until one
  // side's content needs more than its share. The field shrinks before they do, as its least width
  // is 0.
  return (
    <header className="grid h-(--bar-height) shrink-0 grid-cols-[minmax(max-content,1fr)_minmax(0,420px)_minmax(max-content,1fr)] items-center gap-4 pr-3 pl-[calc(var(--rail-width)/2-14px)] select-none">
      <div className="flex gap-1">
        <SidebarToggleButton />
        {/* where the sidebar begins */}
        <div className="ml-[calc(var(--rail-width)/2-10px)] flex gap-1">
          <StepButton step={-1} />
          <StepButton step={1} />
          <RecentTasks />
        </div>
      </div>
      <SearchField />
      <div className="ml-auto flex min-w-0 items-center gap-1">
        <ResourceMonitorIndicator />
        <UpdatePrompt />
        <ConnectionStatusIndicator />
      </div>
    </header>
  );
}

function StepButton({ step }: { step: 1 | -1 }) {
  const { t } = useTranslation("sidebar");
  // The selector returns a mere boolean, so the button isn't drawn anew at every visit but only
  // when the step becomes possible or impossible.
  const isPossible = usePlacesStore(({ places, at }) => nextPlace(places, at, step) !== undefined);
  const isBack = step === -1;
  const label = isBack ? t("steps.back", "后退") : t("steps.forward", "前进");
  // One value for both the registered shortcut and the hint on the button, so the two can't drift
  // apart.
  const keys = isOnMac() ? (isBack ? "Mod+[" : "Mod+]") : isBack ? "Alt+ArrowLeft" : "Alt+ArrowRight";
  const go = () => stepThroughPlaces(step);
  useShortcut({
    id: isBack ? "places.back" : "places.forward",
    keys,
    ofWindow: true,
    label: () => label,
    icon: isBack ? <ArrowLeft /> : <ArrowRight />,
    run: go,
    // The keyboard doesn't go through the button, so disabling that isn't enough and the shortcut
    // needs the same condition.
    isEnabled: () => isPossible,
  });
  return (
    <IconButton label={label} shortcut={keys} disabled={!isPossible} onClick={go}>
      {isBack ? <ArrowLeft size={16} /> : <ArrowRight size={16} />}
    </IconButton>
  );
}
