import type { TableField } from "#protocol/tables/model.ts";
import type { GroupNodes } from "#src/tables/data/types.ts";
import type { GroupCollection, GroupPoint } from "../engine/types.ts";
import { cellContent, type CellScene } from "./cellContent.ts";

/** What stands below each other: headers, rows, and a line to add one at the end of each innermost group. */
export function groupPoints({ nodes }: GroupNodes, language: string): GroupPoint[] {
  // made once: there can be as many groups as records
  const numbers = new Intl.NumberFormat(language);
  return nodes.flatMap(
    ({ path, depth, value, values, count, isFolded, isHidden, rowCount }, index): GroupPoint[] => {
      if (isHidden) return [];
      const header: GroupPoint = {
        type: "Group",
        id: path,
        depth,
        value,
        isCollapsed: isFolded,
        count,
        countLabel: numbers.format(count),
      };
      const hasGroups = (nodes[index + 1]?.depth ?? 0) > depth;
      if (isFolded || hasGroups) return [header];
      return [
        header,
        { type: "Row", count: rowCount },
        { type: "Append", groupPath: path, groupValues: values },
      ];
    },
  );
}

/** Group headers show their values as the cells of their fields do. */
export function groupCollection(
  { fields: rules }: GroupNodes,
  fields: readonly TableField[],
  scene: CellScene,
  empty: string,
): GroupCollection {
  const groupFields = rules.map(({ field_id }) => fields.find(({ id }) => id === field_id));
  return {
    groupColumns: groupFields.map((field) => ({
      id: field?.id ?? "",
      name: field?.name ?? "",
      width: 200,
      icon: field?.field_type ?? "text",
    })),
    getGroupCell(value, depth) {
      const field = groupFields[depth];
      const isEmpty = value === null || value === undefined || value === "";
      if (!field || isEmpty) return { type: "Text", data: empty, displayData: empty, readonly: true };
      const cell = cellContent(field, value as never, scene);
      return { ...cell, readonly: true, ...("contentAlign" in cell && { contentAlign: "left" as const }) };
    },
  };
}
