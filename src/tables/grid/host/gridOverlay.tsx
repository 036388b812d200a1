/*
 * Defines what can be open over the grid and draws it. The owner of the state passes the open
 * overlay, or null, and the switch picks the component by its kind. Overlays act back through the
 * shared callbacks: a menu can call onOpen with another kind and so be replaced by a question.
 */
import type { TableField } from "#protocol/tables/model.ts";
import { FilesDialog, LinkDialog } from "#src/tables/records/cellDialogs.tsx";
import type { RecordPlace } from "#src/tables/data/types.ts";
import { DeleteFieldsQuestion } from "#src/tables/panels/deleteFields.tsx";
import type { SelectionValue } from "../engine/types.ts";
import { FieldMenu } from "./fields/fieldMenu.tsx";
import { StatisticMenu } from "./fields/statisticMenu.tsx";
import type { GridPlace } from "./gridPlace.ts";
import { GroupMenu } from "./groupMenu.tsx";
import { DeleteRecordsQuestion } from "./records/deleteRecords.tsx";
import { RecordMenu } from "./records/recordMenu.tsx";

interface Point {
  x: number;
  y: number;
}

/** What is open over the grid: one thing at a time. Points are those of the window. */
export type OpenOverlay =
  | { kind: "recordMenu"; selection: SelectionValue; at: Point }
  | { kind: "fieldMenu"; fields: readonly TableField[]; at: Point }
  | { kind: "groupMenu"; at: Point }
  | { kind: "statisticMenu"; field: TableField; at: Point }
  | { kind: "deleteFields"; fields: readonly TableField[] }
  | { kind: "deleteRecords"; selection: SelectionValue }
  | { kind: "links"; recordId: string; field: TableField; search: string }
  | { kind: "files"; recordId: string; field: TableField };

/**
 * What each overlay gets besides the data of its own kind. An overlay takes only the props it
 * needs, as StatisticMenu does with place and onClose.
 */
export interface OverlayProps {
  place: GridPlace;
  onOpen: (overlay: OpenOverlay) => void;
  onClose: () => void;
  /** The keys are the cells' again. */
  onRestoreFocus: () => void;
  /** Gives the keyboard to a record that was just made. */
  onShowRecord: (id: string) => void;
  /** Adds one record, in which the person writes on. */
  onAddRecord: (place: RecordPlace) => void;
  onAddSubRecord: (parentId: string) => void;
}

interface GridOverlayProps extends OverlayProps {
  open: OpenOverlay | null;
}

/**
 * The data of the open kind is spread last, so it would win over a shared prop of the same name.
 * Its names must therefore stay apart from those in OverlayProps.
 */
export function GridOverlay({ open, ...rest }: GridOverlayProps) {
  switch (open?.kind) {
    case "recordMenu":
      return <RecordMenu {...rest} {...open} />;
    case "fieldMenu":
      return <FieldMenu {...rest} {...open} />;
    case "groupMenu":
      return <GroupMenu {...rest} {...open} />;
    case "statisticMenu":
      return <StatisticMenu {...rest} {...open} />;
    case "deleteFields":
      return <DeleteFieldsQuestion {...rest} {...open} />;
    case "deleteRecords":
      return <DeleteRecordsQuestion {...rest} {...open} />;
    case "links":
      return <LinkDialog {...rest} {...open} />;
    case "files":
      return <FilesDialog {...rest} {...open} />;
    // Reached with null, when nothing is open. A new kind without a case would also end here and
    // show nothing, without a type error.
    default:
      return null;
  }
}
