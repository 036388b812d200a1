/*
 * Reads the field lists of the chosen tables and reports the relations among them, so that a
 * person can see before an import which tables belong together. It writes nothing and reads no
 * records.
 */
import type { FeishuRelationPreview, FeishuTableChoice } from "#protocol/api/feishu.ts";
import { path } from "#protocol/api/path.ts";
import { type BitableField, isRelation } from "./columns.ts";
import type { FeishuClient } from "./client.ts";

/** Finds which fields of these tables lead to others. */
export async function scanRelations(
  client: FeishuClient,
  tables: readonly FeishuTableChoice[],
): Promise<FeishuRelationPreview> {
  const preview: FeishuRelationPreview = { tables: [...tables], relations: [] };
  for (const { app_token, table_id } of tables) {
    const source = path`/bitable/v1/apps/${app_token}/tables/${table_id}/fields`;
    for await (const { items = [] } of client.pages<{ items?: BitableField[] }>(source, { page_size: 100 }))
      for (const field of items.filter(isRelation)) {
        const target_table_id = field.property?.table_id;
        // A relation that names no table can't be shown as leading anywhere, so it is left out.
        if (!target_table_id) continue;
        // The target counts as chosen only within the same app, the rule by which the import finds
        // it too.
        preview.relations.push({
          app_token,
          table_id,
          field_name: field.field_name,
          target_table_id,
          is_chosen: tables.some((one) => one.app_token === app_token && one.table_id === target_table_id),
        });
      }
  }
  return preview;
}
