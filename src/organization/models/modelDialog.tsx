/*
 * Adds a model to a connected service or changes an existing one, with the same form for both. All
 * fields live in one draft, begun from the given model or from usual values; when adding,
 * ModelSearch asks what the service offers and a choice there replaces the whole draft. Saving
 * checks the draft, creates or updates the record and then reloads the organisation's models.
 * Whatever goes wrong on the way is thrown, for FormDialog to show.
 */
import { keepPreviousData, useQuery } from "@tanstack/react-query";
import { Check, Search } from "lucide-react";
import { useEffect, useState } from "react";
import { useTranslation } from "react-i18next";
import {
  type FoundModel,
  LLM_ORGANIZATION,
  LLM_SEARCH_MODELS,
  type ModelRecord,
  type ProviderRecord,
} from "#protocol/api/llm.ts";
import { apiService } from "#src/services/api.ts";
import { failureText, inWords } from "#src/services/failureText.ts";
import { Checkbox } from "#src/ui/choice.tsx";
import { Field, Input } from "#src/ui/input.tsx";
import { Spinner } from "#src/ui/progress.tsx";
import { toast } from "#src/ui/toast.tsx";
import { FormDialog } from "./formDialog.tsx";
import { reloadModels } from "./organizationModels.ts";
import { isNearby } from "./services.ts";

interface ModelDialogProps {
  organizationId: string;
  provider: ProviderRecord;
  /** The model to change; none adds one. */
  model: ModelRecord | null;
  onClose: () => void;
}

/**
 * The supports_ fields bear the names that the request uses, because save sends them on as a
 * group. A field added here ends up in capabilities_config too, unless save takes it out by name.
 */
interface Draft {
  name: string;
  displayName: string;
  /** The number of tokens as it is typed. */
  maxTokens: string;
  supports_vision: boolean;
  supports_streaming: boolean;
  supports_function_calling: boolean;
  supports_reasoning: boolean;
}

/** What small servers at home hold, and what every model does that somebody offers to the world. */
const DEFAULT_CONTEXT = { nearby: 8_192, public: 32_768 };
/** How long a pause in typing is before a search, as each one asks the service itself. */
const TYPING_PAUSE_MS = 300;

export function ModelDialog({ organizationId, provider, model, onClose }: ModelDialogProps) {
  const { t, i18n } = useTranslation("organization");
  // Kept in state without a setter so that it stays the same object as long as the dialog is open,
  // which the comparison for isWritten relies on. That comparison is by identity: a letter typed
  // and deleted again still counts as written, as each change makes a new object.
  const [begun] = useState(() => draftOf(model, provider));
  const [draft, setDraft] = useState(begun);
  // Merges into the latest draft rather than the one of this render, so that two changes in a row
  // don't undo each other.
  const change = (changes: Partial<Draft>) => setDraft((now) => ({ ...now, ...changes }));

  const save = async () => {
    // What is left after taking out the three text fields are the four supports_ flags.
    const { name, displayName, maxTokens, ...capabilities_config } = draft;
    const context_window_tokens = Number(maxTokens.trim());
    if (!name.trim() || !displayName.trim()) throw new Error(t("llm.models.validation.required"));
    // Number is strict about the whole text: "32768" passes, "8k" becomes NaN and "1.5" isn't
    // whole, so both are refused. An empty field becomes 0 and fails the test for a positive
    // number.
    if (!(Number.isInteger(context_window_tokens) && context_window_tokens > 0))
      throw new Error(t("llm.models.validation.maxTokens"));
    const body = {
      model_name: name.trim(),
      display_name: displayName.trim(),
      context_window_tokens,
      capabilities_config,
    };
    // An update is addressed by the model's own id and sends no provider; only a new model has to
    // say which service it belongs to.
    if (model)
      await inWords(
        apiService.call(LLM_ORGANIZATION.MODEL_DETAIL(organizationId, model.id), { method: "PUT", body }),
        t("llm.errors.updateModelFailed"),
      );
    else
      await inWords(
        apiService.call(LLM_ORGANIZATION.CREATE_MODEL(organizationId), {
          body: { provider_id: provider.id, ...body },
        }),
        t("llm.errors.createModelFailed"),
      );
    // Said before the reload, as the model is saved by now. The dialog stays busy until the reload
    // is through and closes after that.
    toast.success(model ? t("llm.models.updateSuccess") : t("llm.models.createSuccess"));
    await reloadModels(organizationId);
  };
  return (
    <FormDialog
      title={model ? t("llm.models.edit") : t("llm.models.add")}
      submitText={model ? t("common:save") : t("llm.models.add")}
      onSubmit={save}
      onClose={onClose}
      isWritten={draft !== begun}
    >
      {!model && (
        <ModelSearch
          organizationId={organizationId}
          providerId={provider.id}
          chosenName={draft.name}
          onChoose={(found) => setDraft(draftOf(found, provider))}
        />
      )}
      <Field label={t("llm.connect.modelName")}>
        <Input
          value={draft.name}
          maxLength={200}
          autoComplete="off"
          spellCheck={false}
          onChange={(event) => change({ name: event.target.value })}
        />
      </Field>
      <Field label={t("llm.models.displayName", "显示名称")}>
        <Input
          value={draft.displayName}
          maxLength={200}
          onChange={(event) => change({ displayName: event.target.value })}
        />
      </Field>
      <Field
        label={t("llm.models.context", "上下文上限")}
        hint={
          model?.held_tokens && model.held_tokens < model.max_tokens
            ? t("llm.models.contextHeld", {
                tokens: model.held_tokens.toLocaleString(i18n.language),
                defaultValue: "该服务目前只能容纳 {{tokens}}，Norvane 会以此为准。",
              })
            : t("llm.models.contextHint", "模型一次能读取的内容。过大时，服务可能会丢掉对话的开头。")
        }
      >
        <Input
          value={draft.maxTokens}
          inputMode="numeric"
          trailing={t("llm.models.contextUnit", "tokens")}
          onChange={(event) => change({ maxTokens: event.target.value })}
        />
      </Field>
      <Checkbox
        checked={draft.supports_function_calling}
        onCheckedChange={(supports_function_calling) => change({ supports_function_calling })}
        description={t("llm.models.toolsHint", "没有工具，Agent 只能聊天。")}
      >
        {t("llm.models.tools", "能使用工具")}
      </Checkbox>
      <Checkbox
        checked={draft.supports_vision}
        onCheckedChange={(supports_vision) => change({ supports_vision })}
      >
        {t("llm.models.vision", "能看图片")}
      </Checkbox>
      <Checkbox
        checked={draft.supports_reasoning}
        onCheckedChange={(supports_reasoning) => change({ supports_reasoning })}
        description={t("llm.models.thinkingHint", "可以在消息下方选择思考的深度。")}
      >
        {t("llm.models.thinking", "能深入思考")}
      </Checkbox>
      <Checkbox
        checked={draft.supports_streaming}
        onCheckedChange={(supports_streaming) => change({ supports_streaming })}
      >
        {t("llm.models.streaming", "边思考边回答")}
      </Checkbox>
    </FormDialog>
  );
}

/**
 * Turns a model, a search result or nothing into the contents of the form. Without a model, a
 * service at a nearby address begins with 8192 tokens and one elsewhere with 32768.
 */
function draftOf(model: ModelRecord | FoundModel | null, { base_url }: ProviderRecord): Draft {
  const usual = isNearby(base_url) ? DEFAULT_CONTEXT.nearby : DEFAULT_CONTEXT.public;
  // The size falls back with || so that a max_tokens of 0 also gives way to the usual one, while
  // the flags use ?? so that a recorded false stays false. With nothing recorded, streaming and
  // function calling begin ticked, vision and reasoning don't.
  return {
    name: model?.name ?? "",
    displayName: model?.display_name ?? "",
    maxTokens: String(model?.max_tokens || usual),
    supports_vision: model?.supports_vision ?? false,
    supports_streaming: model?.supports_streaming ?? true,
    supports_function_calling: model?.supports_function_calling ?? true,
    supports_reasoning: model?.supports_reasoning ?? false,
  };
}

interface ModelSearchProps {
  organizationId: string;
  providerId: string;
  /**
   * The name that stands in the form now. The result with exactly this name looks pressed, so
   * editing the name by hand releases it.
   */
  chosenName: string;
  onChoose: (found: FoundModel) => void;
}

/** What the service offers. */
function ModelSearch({ organizationId, providerId, chosenName, onChoose }: ModelSearchProps) {
  const { t } = useTranslation("organization");
  const [typed, setTyped] = useState("");
  const [keyword, setKeyword] = useState("");
  // Each keystroke cancels the timer of the one before: five letters typed 100 ms apart lead to
  // one search, 300 ms after the last. Without the cleanup each letter would bring its own. The
  // keyword is trimmed, so a space added at the end doesn't search again.
  useEffect(() => {
    const timer = setTimeout(() => setKeyword(typed.trim()), TYPING_PAUSE_MS);
    return () => clearTimeout(timer);
  }, [typed]);
  // The keyword is part of the key, so each one has its own cached answer, and the previous
  // results stay in place while the next are fetched. A failed search isn't repeated by itself.
  // The key stands outside queryKeyFor, so reloading the organisation's models doesn't ask the
  // service again.
  const { data, error, isFetching } = useQuery({
    queryKey: ["offered-models", organizationId, providerId, keyword],
    // Caches the bare list, so that data below can be mapped and counted directly.
    queryFn: async () =>
      (
        await apiService.call(LLM_SEARCH_MODELS, {
          query: { keyword, organization_id: organizationId, provider_id: providerId },
        })
      ).models,
    placeholderData: keepPreviousData,
    retry: false,
  });
  const label = t("llm.models.search", "搜索该服务的模型");
  return (
    <div className="flex flex-col gap-1">
      <Input
        type="search"
        icon={<Search />}
        aria-label={label}
        placeholder={label}
        value={typed}
        // it only looks, it sends nothing
        onEnter={(event) => event.preventDefault()}
        onChange={(event) => setTyped(event.target.value)}
        trailing={isFetching && <Spinner size={14} />}
      />
      {error ? (
        <p className="text-sm text-danger">{failureText(error, t("llm.errors.searchModelFailed"))}</p>
      ) : (
        <ul aria-label={label} className="max-h-40 overflow-y-auto">
          {data?.map((found) => (
            <li key={found.name}>
              <button
                type="button"
                disabled={found.is_added}
                aria-pressed={found.name === chosenName}
                onClick={() => onChoose(found)}
                className="flex min-h-7 w-full items-center gap-2 rounded-control px-2 text-start hover:bg-hover disabled:text-faint aria-pressed:bg-selected"
              >
                <span className="min-w-0 flex-1 truncate">{found.display_name}</span>
                {found.is_added && <Check size={14} aria-label={t("llm.models.added", "已添加")} />}
              </button>
            </li>
          ))}
          {data?.length === 0 && <li className="px-2 text-sm text-muted">{t("llm.models.searchEmpty")}</li>}
        </ul>
      )}
    </div>
  );
}
