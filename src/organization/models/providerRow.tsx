/*
 * Shows one provider as a row that opens to its models and, for those who may manage it, its keys.
 * Results and dialogs belong to the parent: the row receives the outcome of the last test and
 * reports clicks through callbacks. That outcome also shapes the row, since a failure that another
 * key would help with turns the main button from testing into changing the key.
 */
import { Check, ChevronRight, CircleAlert, Pencil, Plug, Trash2 } from "lucide-react";
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { LLM_ORGANIZATION, type ModelSettings, type ProviderRecord } from "#protocol/api/llm.ts";
import { labelled } from "#src/services/phrases.ts";
import { Button } from "#src/ui/button.tsx";
import { cx } from "#src/ui/className.ts";
import { useKitTexts } from "#src/ui/kitTexts.ts";
import { MoreMenu } from "#src/ui/moreMenu.tsx";
import { Tooltip } from "#src/ui/tooltip.tsx";
import type { Deletion } from "./deletion.tsx";
import { KeyList } from "./keyList.tsx";
import { ModelList } from "./modelList.tsx";
import type { ProbeOutcome } from "./probe.ts";
import { isNearby } from "./services.ts";
import { ServiceSign } from "./serviceSign.tsx";

interface ProviderRowProps {
  organizationId: string;
  provider: ProviderRecord;
  settings: ModelSettings;
  /**
   * About choices for the whole organisation, and only passed on to the model list. Whether this
   * provider can be edited or removed depends on its own can_manage.
   */
  mayShare: boolean;
  /**
   * Undefined before the first test and again while a test is running.
   */
  outcome: ProbeOutcome | undefined;
  isTesting: boolean;
  onTest: () => void;
  onEdit: () => void;
  /**
   * Takes a full description of what to delete, so that one callback serves the provider itself as
   * well as the models and keys listed under it.
   */
  onDelete: (deletion: Deletion) => void;
}

export function ProviderRow(props: ProviderRowProps) {
  const { organizationId, provider, settings, mayShare, outcome, isTesting, onTest, onEdit, onDelete } =
    props;
  const { t } = useTranslation("organization");
  const kitTexts = useKitTexts();
  // Each row keeps its own state, so several can be open together. The model and key lists are
  // mounted only while it is open, and closing the row discards whatever state they hold.
  const [isOpen, setIsOpen] = useState(false);
  const { id, display_name: name, can_manage: mayManage } = provider;
  // Somebody who may not manage the provider keeps the test button even after a refused key, as
  // they couldn't change it. Once a new test starts, the outcome is cleared and this turns falsy,
  // which brings the test button back with its loading state.
  const needsKey = mayManage && outcome?.isAboutKey;
  // Only a description, rebuilt on each render; nothing is removed until the parent's dialog has
  // it and the person confirms.
  const deletion: Deletion = {
    endpoint: LLM_ORGANIZATION.DELETE_PROVIDER(organizationId, id),
    title: t("llm.providers.removeTitle", "移除「{{name}}」？", { name }),
    description: t(
      "llm.providers.removeHint",
      "它的密钥和模型也会被移除。使用这些模型的对话会改用其他模型。",
    ),
    confirmText: t("llm.providers.remove", "移除"),
    whatFailed: t("llm.errors.deleteProviderFailed"),
  };
  return (
    <li>
      <div className="flex flex-wrap items-center justify-end gap-2 py-2 pr-4 pl-2">
        <button
          type="button"
          aria-expanded={isOpen}
          onClick={() => setIsOpen(!isOpen)}
          className="group flex min-w-56 flex-1 items-center gap-3 rounded-control px-2 py-1 text-start hover:bg-hover"
        >
          <ServiceSign name={name} isNearby={isNearby(provider.base_url)} />
          <span className="min-w-0 flex-1">
            <span className="flex items-center gap-1 font-semibold">
              <span className="truncate">{name}</span>
              <ChevronRight
                size={14}
                aria-hidden
                className={cx("shrink-0 text-faint transition-transform", isOpen && "rotate-90")}
              />
            </span>
            <Details provider={provider} />
          </span>
        </button>
        <Outcome outcome={outcome} />
        {needsKey ? (
          <Button size="small" onClick={onEdit}>
            {t("llm.providers.changeKey", "更换密钥")}
          </Button>
        ) : (
          <Button size="small" loading={isTesting} onClick={onTest}>
            {t("llm.providers.test", "测试")}
          </Button>
        )}
        {mayManage && (
          <MoreMenu
            size="small"
            label={labelled(name, kitTexts("common.more"))}
            entries={[
              // the account may have been put right at the service
              needsKey && { label: t("llm.providers.test"), icon: <Plug />, onSelect: onTest },
              { label: t("llm.providers.edit", "编辑"), icon: <Pencil />, onSelect: onEdit },
              {
                label: deletion.confirmText,
                icon: <Trash2 />,
                danger: true,
                // Hands the description to the parent, which opens the dialog by storing it.
                onSelect: () => onDelete(deletion),
              },
            ]}
          />
        )}
      </div>
      {isOpen && (
        <div className="flex flex-col gap-4 pr-4 pb-4 pl-14">
          <ModelList
            organizationId={organizationId}
            provider={provider}
            settings={settings}
            mayShare={mayShare}
            onDelete={onDelete}
          />
          {mayManage && <KeyList organizationId={organizationId} provider={provider} onDelete={onDelete} />}
        </div>
      )}
    </li>
  );
}

/**
 * The line under the name, made of whichever facts apply.
 */
function Details({ provider }: { provider: ProviderRecord }) {
  const { t } = useTranslation("organization");
  // Conditions that don't hold leave false in the array, and the filter below drops them before
  // joining. A personal, enabled provider without a key preview thus shows just its address and
  // model count, with one separator between them.
  const details = [
    provider.scope === "organization" && t("settings:subgroups.team"),
    provider.api_key_preview ?? provider.base_url,
    t("llm.connect.modelCount", { count: provider.model_count }),
    !provider.is_enabled && t("llm.models.statusProviderDisabled"),
  ];
  return <span className="block truncate text-sm text-muted">{details.filter(Boolean).join(" · ")}</span>;
}

/**
 * The result of the last test, with the service's own words in a tooltip where there are some.
 */
function Outcome({ outcome }: { outcome: ProbeOutcome | undefined }) {
  // Without an outcome this picks the alert icon, but it isn't rendered then, because the content
  // below waits for an outcome.
  const Icon = outcome?.isGood ? Check : CircleAlert;
  return (
    // stands there before it speaks, or screen readers would miss the first outcome
    <span role="status" className={cx("text-sm", outcome?.isGood ? "text-success" : "text-danger")}>
      {outcome && (
        <Tooltip content={outcome.detail}>
          <span className="flex items-center gap-1">
            <Icon size={14} className="shrink-0" aria-hidden />
            {outcome.message}
          </span>
        </Tooltip>
      )}
    </span>
  );
}
