/*
 * Lists the keys of one connected service and lets a person add, switch and delete them. The rows
 * come from a query kept under the organisation's model key, so reloadModels, which both switching
 * and adding await, brings them up to date. A row works out its state, dot and words from its
 * record alone. Deleting is only described here and handed to onDelete, which decides what
 * follows.
 */
import { useQuery } from "@tanstack/react-query";
import { Plus, Power, PowerOff, Trash2 } from "lucide-react";
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { LLM_ORGANIZATION, type ProviderKeyRecord, type ProviderRecord } from "#protocol/api/llm.ts";
import type { TextKey } from "#src/locales/textKey.ts";
import { apiService } from "#src/services/api.ts";
import { failureText, inWords } from "#src/services/failureText.ts";
import { Button, IconButton } from "#src/ui/button.tsx";
import { Field, Input } from "#src/ui/input.tsx";
import { toast } from "#src/ui/toast.tsx";
import type { Deletion } from "./deletion.tsx";
import { DetailList, Dot } from "./detailList.tsx";
import { FormDialog } from "./formDialog.tsx";
import { queryKeyFor, reloadModels } from "./organizationModels.ts";
import { describeProbeFailure } from "./probeFailure.ts";
import { SecretInput } from "./secretInput.tsx";

interface KeyListProps {
  organizationId: string;
  provider: ProviderRecord;
  onDelete: (deletion: Deletion) => void;
}

/** The API keys of a service, in the order in which they are used: one that is refused makes room for the next. */
export function KeyList({ organizationId, provider, onDelete }: KeyListProps) {
  const { t } = useTranslation("organization");
  const [isAdding, setIsAdding] = useState(false);
  // The key begins with queryKeyFor, so invalidating the organisation's models marks this list
  // stale too, by its prefix. Until a first answer comes keys is an empty list, so the heading and
  // the button to add one already work.
  const { data: keys = [], error } = useQuery({
    queryKey: [...queryKeyFor(organizationId), "keys", provider.id],
    queryFn: () => apiService.call(LLM_ORGANIZATION.PROVIDER_KEYS(organizationId, provider.id)),
    staleTime: 0,
  });
  return (
    <DetailList
      title={t("llm.providers.keys", "API 密钥")}
      error={error && t("llm.providers.keysFailed", "密钥加载失败")}
      action={
        <Button variant="quiet" size="small" icon={<Plus size={14} />} onClick={() => setIsAdding(true)}>
          {t("llm.providers.addKey", "添加密钥")}
        </Button>
      }
    >
      {keys.map((key) => (
        <KeyRow
          key={key.id}
          record={key}
          organizationId={organizationId}
          providerId={provider.id}
          onDelete={onDelete}
        />
      ))}
      {isAdding && (
        <KeyDialog organizationId={organizationId} provider={provider} onClose={() => setIsAdding(false)} />
      )}
    </DetailList>
  );
}

interface KeyRowProps {
  organizationId: string;
  providerId: string;
  record: ProviderKeyRecord;
  onDelete: (deletion: Deletion) => void;
}

/**
 * The prop is called record because React keeps the name key for itself and wouldn't pass it on;
 * inside it is renamed.
 */
function KeyRow({ organizationId, providerId, record: key, onDelete }: KeyRowProps) {
  const { t } = useTranslation("organization");
  const [isSwitching, setIsSwitching] = useState(false);
  const state = stateOf(key);
  const isOff = state === "disabled";
  // Asks for the opposite of the present state: a disabled key is sent is_active true, a usable
  // one false. The row doesn't flip by itself but shows what the reload brings.
  const toggle = async () => {
    setIsSwitching(true);
    try {
      await apiService.call(LLM_ORGANIZATION.PROVIDER_KEY_DETAIL(organizationId, providerId, key.id), {
        method: "PUT",
        body: { is_active: isOff },
      });
    } catch (error) {
      // Shown but not thrown on, so the reload below also runs after a failure and the row shows
      // what the server holds.
      toast.error(failureText(error, t("llm.providers.toggleFailed", "操作失败，请重试")));
    }
    // Awaited before the button is released, so that it doesn't offer the old action while the
    // list is being fetched.
    await reloadModels(organizationId);
    setIsSwitching(false);
  };
  // Nothing is sent here; the description is built on each render and handed over on a click, with
  // the label that the row shows at that time.
  const deletion: Deletion = {
    endpoint: LLM_ORGANIZATION.DELETE_KEY(organizationId, providerId, key.id),
    title: t("llm.providers.deleteKeyTitle", "删除密钥「{{label}}」？", { label: key.label }),
    description: t("llm.providers.deleteKeyHint", "Norvane 将不再使用它。它在该服务中仍然有效。"),
    confirmText: t("llm.providers.delete"),
    whatFailed: t("llm.providers.deleteKeyFailed", "密钥删除失败"),
  };
  const { dot, textKey } = STATES[state];
  // Parts that don't apply are falsy and are filtered out before joining. A usable key with 12
  // requests and no errors thus shows its state and "12 req", with one dot between them and no "0
  // err".
  const details = [
    t(textKey),
    // why it rests
    state === "cooldown" && key.last_error && describeProbeFailure({ error: key.last_error }, t).message,
    key.total_requests > 0 && `${key.total_requests} req`,
    key.error_count > 0 && `${key.error_count} err`,
  ];
  // Serves the disabled and the usable state only. During a cooldown the button can't be pressed
  // and takes the name of the state as its label.
  const switchText = isOff ? t("llm.providers.enable") : t("llm.providers.disable");
  return (
    <li className="flex items-center gap-2 py-1">
      <Dot className={dot} />
      <div className="min-w-0 flex-1">
        <div className="flex items-baseline gap-2">
          <span className="truncate">{key.label}</span>
          <code className="shrink-0 text-sm text-muted">{key.api_key_preview}</code>
          {key.priority !== 0 && <span className="text-xs text-faint">P{key.priority}</span>}
        </div>
        <div className="text-sm text-muted tabular-nums">{details.filter(Boolean).join(" · ")}</div>
      </div>
      <IconButton
        size="small"
        label={state === "cooldown" ? t(textKey) : switchText}
        loading={isSwitching}
        disabled={state === "cooldown"}
        onClick={() => void toggle()}
      >
        {isOff ? <Power size={14} /> : <PowerOff size={14} />}
      </IconButton>
      <IconButton size="small" label={t("llm.providers.delete")} onClick={() => onDelete(deletion)}>
        <Trash2 size={14} />
      </IconButton>
    </li>
  );
}

/**
 * Disabled goes before cooldown, so a record with both marks counts as disabled and its button
 * offers to enable it. Only whether a mark is set counts here, not the time in it.
 */
function stateOf({ disabled_until, cooldown_until }: ProviderKeyRecord) {
  if (disabled_until) return "disabled";
  return cooldown_until ? "cooldown" : "usable";
}

/**
 * Typed by what stateOf returns, so a state added there doesn't compile until it has a dot and a
 * text here.
 */
const STATES: Record<ReturnType<typeof stateOf>, { dot: string; textKey: TextKey }> = {
  disabled: { dot: "bg-danger", textKey: "organization:llm.providers.keyStatusDisabled" },
  cooldown: { dot: "bg-warning-mark", textKey: "organization:llm.providers.keyStatusCooldown" },
  usable: { dot: "bg-success", textKey: "organization:llm.providers.keyStatusUsable" },
};

interface KeyDialogProps {
  organizationId: string;
  provider: ProviderRecord;
  onClose: () => void;
}

function KeyDialog({ organizationId, provider, onClose }: KeyDialogProps) {
  const { t } = useTranslation("organization");
  const [apiKey, setApiKey] = useState("");
  const [label, setLabel] = useState("");
  const add = async () => {
    // Thrown before any request is made; a key of three spaces is trimmed to nothing and ends
    // here. FormDialog shows the message and stays open.
    if (!apiKey.trim()) throw new Error(t("llm.planConnect.apiKeyRequired"));
    // FormDialog shows messages as they are, so the words for this failure are given along with
    // the call.
    await inWords(
      apiService.call(LLM_ORGANIZATION.CREATE_KEY(organizationId, provider.id), {
        body: { api_key: apiKey.trim(), label: label.trim() },
      }),
      t("llm.providers.addKeyFailed", "密钥添加失败"),
    );
    // Part of the submission: the dialog closes only after the list has been asked for anew.
    await reloadModels(organizationId);
  };
  return (
    <FormDialog
      title={t("llm.providers.addKeyTitle", "为「{{name}}」添加密钥", { name: provider.display_name })}
      submitText={t("llm.providers.addKey")}
      onSubmit={add}
      onClose={onClose}
    >
      <Field
        label={t("llm.connect.apiKey")}
        hint={t("llm.providers.moreKeysHint", "当前面的密钥被拒绝或达到限额时，会使用它。")}
      >
        <SecretInput value={apiKey} onChange={(event) => setApiKey(event.target.value)} />
      </Field>
      <Field label={t("llm.connect.name")}>
        <Input value={label} maxLength={100} onChange={(event) => setLabel(event.target.value)} />
      </Field>
    </FormDialog>
  );
}
