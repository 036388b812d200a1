/*
 * Shows a row of buttons that align, distribute or tidy up the selected elements, and nothing when
 * the selection can't be aligned. Which buttons appear and what they do comes from the canvas's
 * selection actions; this section adds icons and texts, and runs each command inside editInStep so
 * that its changes form one step.
 */
import {
  AlignCenterHorizontal,
  AlignCenterVertical,
  AlignEndHorizontal,
  AlignEndVertical,
  AlignHorizontalSpaceBetween,
  AlignStartHorizontal,
  AlignStartVertical,
  AlignVerticalSpaceBetween,
  LayoutGrid,
  type LucideIcon,
} from "lucide-react";
import { useTranslation } from "react-i18next";
import type { AlignCommand } from "../../canvas/geometry/align.ts";
import { useCanvasSelectionActions } from "../../canvas/menu/selectionActions.ts";
import { useDeck } from "../../store/deckScope.tsx";
import { editInStep } from "../../store/editInStep.ts";
import { PanelButton } from "../controls.tsx";
import { SettingSection } from "./settings.tsx";

/**
 * Pairs keep each command next to its icon and fix the order of the buttons.
 */
type Commands = readonly (readonly [AlignCommand, LucideIcon])[];

/** Ways to align things. Lucide names its signs after the line on which things stand. */
const ALIGNMENTS = [
  ["left", AlignStartVertical],
  ["horizontalCenter", AlignCenterVertical],
  ["right", AlignEndVertical],
  ["top", AlignStartHorizontal],
  ["verticalCenter", AlignCenterHorizontal],
  ["bottom", AlignEndHorizontal],
] as const satisfies Commands;
/**
 * Kept apart from the alignments because they have a condition of their own, canDistribute.
 */
const DISTRIBUTIONS = [
  ["distributeH", AlignHorizontalSpaceBetween],
  ["distributeV", AlignVerticalSpaceBetween],
] as const satisfies Commands;

/** Puts several things in order, among each other. */
export function AlignSection() {
  const { t } = useTranslation("kivslide");
  const deck = useDeck();
  const { canAlign, canDistribute, handleAlign } = useCanvasSelectionActions();
  if (!canAlign) return null;
  // Tidying up comes last in either case: seven buttons without distribution, nine with it.
  const commands = [...ALIGNMENTS, ...(canDistribute ? DISTRIBUTIONS : []), ["tidyUp", LayoutGrid] as const];
  return (
    <SettingSection title={t("contextMenu.align", "对齐")}>
      <div className="-ml-1 flex flex-wrap gap-0.5">
        {commands.map(([command, Icon]) => (
          <PanelButton
            key={command}
            title={t(`align.${command}`)}
            onClick={() => editInStep(deck, () => handleAlign(command))}
          >
            <Icon size={14} />
          </PanelButton>
        ))}
      </div>
    </SettingSection>
  );
}
