/*
 * Shows the models of one service, each with its readiness, its badges and a menu of what the
 * person may do with it. The settings hold the models of the whole organisation and are narrowed
 * to this provider here. entriesFor works out a menu from the model, the provider and the two
 * defaults, and ModelRow draws the result. A default is set through choose, a deletion is handed
 * to onDelete, and adding and editing share one ModelDialog steered by edited.
 */
import { Pencil, Plus, Trash2 } from "lucide-react";
import { useState } from "react";
import { useTranslation } from "react-i18next";
import {
  LLM_ORGANIZATION,
  type ModelRecord,
  type ModelSettings,
  type ProviderRecord,
} from "#protocol/api/llm.ts";
import { labelled } from "#src/services/phrases.ts";
import { Badge } from "#src/ui/badge.tsx";
import { Button } from "#src/ui/button.tsx";
import { useKitTexts } from "#src/ui/kitTexts.ts";
import type { MenuEntry } from "#src/ui/menuEntries.tsx";
import { MoreMenu } from "#src/ui/moreMenu.tsx";
import { choose } from "./choices.ts";
import type { Deletion } from "./deletion.tsx";
import { DetailList, Dot } from "./detailList.tsx";
import { ModelDialog } from "./modelDialog.tsx";

interface ModelListProps {
  organizationId: string;
  provider: ProviderRecord;
  settings: ModelSettings;
  /** Whether the person may choose for the whole organisation. */
  mayShare: boolean;
  onDelete: (deletion: Deletion) => void;
}

export function ModelList({ organizationId, provider, settings, mayShare, onDelete }: ModelListProps) {
  const { t } = useTranslation("organization");
  /** "new" for one that is to be added. */
  const [edited, setEdited] = useState<ModelRecord | "new" | null>(null);
  const models = settings.models.filter(({ provider_id }) => provider_id === provider.id);
  const entriesFor = (model: ModelRecord): MenuEntry[] => {
    const { id, display_name: name } = model;
    const deletion: Deletion = {
      endpoint: LLM_ORGANIZATION.DELETE_MODEL(organizationId, id),
      title: t("llm.models.deleteTitle", "删除模型「{{name}}」？", { name }),
      description: t("llm.models.deleteHint", "使用它的对话会改用其他模型。"),
      confirmText: t("llm.models.delete"),
      whatFailed: t("llm.errors.deleteModelFailed"),
    };
    // An entry whose condition fails leaves a falsy value in its place, which ModelRow passes over
    // when it looks for something to offer. A model that isn't ready, on a service the person
    // can't manage, is left with the separator alone.
    return [
      model.is_ready &&
        id !== settings.user_default_model_id && {
          label: t("llm.default.setAsUser"),
          // Offered only for a model that is ready and isn't the person's default already.
          onSelect: () => void choose(organizationId, "own", id),
        },
      mayShare &&
        model.is_ready &&
        provider.scope === "organization" &&
        id !== settings.default_model_id && {
          label: t("llm.default.setAsOrganization"),
          // Needs more than mayShare: the service itself has to belong to the organisation, so a
          // model on a personal service isn't offered as the default for everybody.
          onSelect: () => void choose(organizationId, "shared", id),
        },
      "separator",
      provider.can_manage && {
        label: t("llm.models.edit"),
        icon: <Pencil />,
        onSelect: () => setEdited(model),
      },
      provider.can_manage && {
        label: deletion.confirmText,
        icon: <Trash2 />,
        danger: true,
        // Only passes the description on; the request itself isn't made in this list.
        onSelect: () => onDelete(deletion),
      },
    ];
  };
  return (
    <DetailList
      title={t("settings:sections.models")}
      action={
        provider.can_manage && (
          <Button variant="quiet" size="small" icon={<Plus size={14} />} onClick={() => setEdited("new")}>
            {t("llm.models.add", "添加模型")}
          </Button>
        )
      }
    >
      {models.map((model) => (
        <ModelRow key={model.id} model={model} settings={settings} entries={entriesFor(model)} />
      ))}
      {edited && (
        <ModelDialog
          organizationId={organizationId}
          provider={provider}
          model={edited === "new" ? null : edited}
          onClose={() => setEdited(null)}
        />
      )}
    </DetailList>
  );
}

interface ModelRowProps {
  model: ModelRecord;
  settings: ModelSettings;
  /**
   * May hold falsy places and separators, so its length doesn't tell whether there is anything to
   * pick.
   */
  entries: readonly MenuEntry[];
}

function ModelRow({ model, settings, entries }: ModelRowProps) {
  const { t, i18n } = useTranslation("organization");
  const kitTexts = useKitTexts();
  const { id, name, display_name, is_ready, provider_enabled, max_tokens } = model;
  // A service that is switched off is named as the reason only when the model isn't ready;
  // is_ready is asked first and wins over provider_enabled.
  const readiness = is_ready
    ? t("llm.models.statusReady")
    : provider_enabled
      ? t("llm.models.statusNotReady")
      : t("llm.models.statusProviderDisabled");
  // The menu appears only if at least one real entry is left. Otherwise an empty span takes its
  // place, so that the token counts at the end stay in line from row to row.
  return (
    <li className="flex min-h-7 items-center gap-2">
      <span title={readiness} className="flex">
        <Dot className={is_ready ? "bg-success" : "bg-faint"} />
      </span>
      <span className="truncate" title={name}>
        {display_name}
      </span>
      {id === settings.default_model_id && <Badge>{t("llm.default.organizationLabel")}</Badge>}
      {id === settings.user_default_model_id && <Badge>{t("llm.default.userLabel")}</Badge>}
      {!is_ready && <Badge>{readiness}</Badge>}
      <span className="ml-auto shrink-0 text-sm text-faint tabular-nums">
        {t("chat:blockTimeline.thinking.tokenCount", "{{display}} tokens", {
          display: max_tokens.toLocaleString(i18n.language),
        })}
      </span>
      {entries.some((entry) => entry && entry !== "separator") ? (
        <MoreMenu size="small" label={labelled(display_name, kitTexts("common.more"))} entries={entries} />
      ) : (
        <span className="size-6 shrink-0" />
      )}
    </li>
  );
}
