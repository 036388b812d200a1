import type { ReactNode } from "react";
import { IconButton } from "#src/ui/button.tsx";
import { cx } from "#src/ui/className.ts";
import { ColorPicker } from "#src/ui/colorPicker.tsx";
import { SegmentedControl as Segments } from "#src/ui/segmented.tsx";

/** What the panels beside a page are made of, over the kit. None of it keeps anything: values come from the caller. */

export interface PanelButtonProps {
  active?: boolean;
  title: string;
  onClick: () => void;
  disabled?: boolean;
  /** The button's icon. */
  children: ReactNode;
}

export const PanelButton = ({ active, title, children, ...rest }: PanelButtonProps) => (
  <IconButton {...rest} size="small" label={title} {...(active !== undefined && { pressed: active })}>
    {children}
  </IconButton>
);

export interface ColorSwatchProps {
  value?: string | undefined;
  opacity?: number | undefined;
  showOpacity?: boolean;
  /** The opacity comes only with `showOpacity`. */
  onChange: (color: string, opacity?: number) => void;
  /** What is being coloured. */
  title?: string;
  /** Further colours to choose from. */
  children?: ReactNode;
}

export const ColorSwatch = ({
  value = "#000000",
  opacity = 1,
  showOpacity = false,
  onChange,
  title,
  children,
}: ColorSwatchProps) => (
  <ColorPicker
    small
    color={value}
    opacity={opacity}
    showOpacity={showOpacity}
    onChange={(color, shade) => (showOpacity ? onChange(color, shade) : onChange(color))}
    {...(title && { "aria-label": title })}
  >
    {children}
  </ColorPicker>
);

const COLUMNS = { 1: "grid-cols-1", 2: "grid-cols-2", 3: "grid-cols-3", 4: "grid-cols-4" };

/** Fields beside each other, all of one width. */
export const FieldGrid = ({ cols = 1, children }: { cols?: 1 | 2 | 3 | 4; children: ReactNode }) => (
  <div className={cx("grid items-end gap-2", COLUMNS[cols])}>{children}</div>
);

export interface SegmentedControlProps<Value extends string> {
  value: Value;
  /** The choices. Of one with an icon, the label is only read out. */
  options: readonly { value: Value; label: string; icon?: ReactNode; title?: string }[];
  onChange: (value: Value) => void;
  className?: string;
  "aria-label"?: string;
}

export const SegmentedControl = <Value extends string>({
  options,
  onChange,
  ...rest
}: SegmentedControlProps<Value>) => (
  <Segments
    {...rest}
    onValueChange={onChange}
    options={options.map(({ value, label, icon, title }) => ({
      value,
      label: (
        <span title={title ?? (icon ? label : undefined)} className="flex items-center">
          {icon}
          <span className={cx(icon !== undefined && "sr-only")}>{label}</span>
        </span>
      ),
    }))}
  />
);
