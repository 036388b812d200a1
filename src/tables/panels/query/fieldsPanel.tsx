import { Search } from "lucide-react";
import { useState } from "react";
import { useTranslation } from "react-i18next";
import type { TableField } from "#protocol/tables/model.ts";
import { Button } from "#src/ui/button.tsx";
import { FieldTypeIcon } from "#src/ui/fieldIcons.tsx";
import { Input } from "#src/ui/input.tsx";
import { Switch } from "#src/ui/switch.tsx";

interface FieldsPanelProps {
  /** In the order of the view. */
  fields: readonly TableField[];
  /** Empty: all of them. */
  visible: readonly string[];
  onChange: (visible: string[]) => void;
}

/** Which fields a view shows. The one that names the records always does. */
export function FieldsPanel({ fields, visible, onChange }: FieldsPanelProps) {
  const { t } = useTranslation("view");
  const [searched, setSearched] = useState("");
  const shown = new Set(visible.length > 0 ? visible : fields.map(({ id }) => id));
  const isShown = ({ id, is_primary }: TableField) => is_primary || shown.has(id);
  const change = (shows: (field: TableField) => boolean) =>
    onChange(fields.filter((field) => field.is_primary || shows(field)).map(({ id }) => id));
  const found = fields.filter(({ name }) => name.toLowerCase().includes(searched.trim().toLowerCase()));
  return (
    <div className="flex flex-col gap-2">
      {fields.length > 8 && (
        <Input
          icon={<Search />}
          aria-label={t("fieldsPanel.search", "搜索字段")}
          placeholder={t("fieldsPanel.search", "搜索字段")}
          value={searched}
          onChange={(event) => setSearched(event.target.value)}
        />
      )}
      <ul className="flex max-h-80 flex-col overflow-y-auto">
        {found.map((field) => (
          <li key={field.id} className="flex h-7 shrink-0 items-center gap-2 px-1">
            <FieldTypeIcon type={field.field_type} className="text-muted" />
            <span className="min-w-0 flex-1 truncate">{field.name}</span>
            <Switch
              size="sm"
              aria-label={field.name}
              checked={isShown(field)}
              disabled={field.is_primary}
              onCheckedChange={(isOn) => change((other) => (other === field ? isOn : isShown(other)))}
            />
          </li>
        ))}
      </ul>
      <div className="flex justify-between">
        <Button variant="quiet" onClick={() => change(() => false)}>
          {t("fieldsPanel.hideAll", "全部隐藏")}
        </Button>
        <Button variant="quiet" onClick={() => change(() => true)}>
          {t("fieldsPanel.showAll", "全部显示")}
        </Button>
      </div>
    </div>
  );
}
