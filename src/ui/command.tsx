/*
 * Dresses the parts of cmdk in the look of this kit. Filtering, marking and key handling stay with
 * cmdk; the parts here add classes, an icon, a translated label and another way to match. They
 * find each other through cmdk's context, so they must stand inside a `Command`.
 */
import { Command as Primitive, defaultFilter } from "cmdk";
import { Search } from "lucide-react";
import type { ComponentProps } from "react";
import { cx } from "./className.ts";
import { useKitTexts } from "./kitTexts.ts";
import { OPTION_ROW } from "./overlay/floatingBox.ts";

/**
 * A list with a search field that keeps the focus while the arrow keys move through the entries:
 * `<Command label="…"><CommandInput/><CommandList><CommandEmpty/><CommandItem/></CommandList></Command>`
 */
export function Command({ className, ...rest }: ComponentProps<typeof Primitive>) {
  // A caller's own `filter` replaces this one, since `rest` comes later. With the default, an
  // entry with the value "id-7" and the keywords "Open" and "file" is matched against "Open file"
  // alone.
  return <Primitive filter={findByWords} {...rest} className={cx("flex min-h-0 flex-col", className)} />;
}

/** An entry with keywords has an id for its value, in which nearly every letter occurs. */
const findByWords = (value: string, search: string, keywords: string[] = []) =>
  defaultFilter(keywords.length > 0 ? keywords.join(" ") : value, search);

/**
 * `className` goes to the field itself, not to the row with the icon.
 */
export function CommandInput({ className, ...rest }: ComponentProps<typeof Primitive.Input>) {
  return (
    <div className="flex shrink-0 items-center gap-2 border-b border-line px-3">
      <Search size={14} aria-hidden className="shrink-0 text-faint" />
      <Primitive.Input
        {...rest}
        className={cx("h-9 min-w-0 flex-1 bg-transparent outline-none placeholder:text-faint", className)}
      />
    </div>
  );
}

export function CommandList({ className, ...rest }: ComponentProps<typeof Primitive.List>) {
  const t = useKitTexts();
  // The label stands before `rest`, so a caller can give a better one.
  return (
    <Primitive.List
      label={t("common.results")}
      {...rest}
      className={cx("max-h-72 min-h-0 overflow-y-auto p-1", className)}
    />
  );
}

export function CommandEmpty({ className, ...rest }: ComponentProps<typeof Primitive.Empty>) {
  return <Primitive.Empty {...rest} className={cx("px-2 py-4 text-center text-muted", className)} />;
}

export function CommandGroup({ className, ...rest }: ComponentProps<typeof Primitive.Group>) {
  // cmdk renders the heading itself, so its style has to reach it from the parent by attribute.
  return (
    <Primitive.Group
      {...rest}
      className={cx(
        "[&_[cmdk-group-heading]]:px-2 [&_[cmdk-group-heading]]:py-1 [&_[cmdk-group-heading]]:text-xs [&_[cmdk-group-heading]]:font-semibold [&_[cmdk-group-heading]]:text-muted",
        className,
      )}
    />
  );
}

export function CommandItem({ className, ...rest }: ComponentProps<typeof Primitive.Item>) {
  // cmdk writes `data-disabled` on usable entries too, as "false"; styles must therefore test its
  // value, not its presence.
  return (
    <Primitive.Item
      {...rest}
      className={cx(OPTION_ROW, "data-[disabled=false]:opacity-100 data-[selected=true]:bg-hover", className)}
    />
  );
}
