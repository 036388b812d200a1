/*
 * Collects an address, a key, a name and an audience for one service and connects it. A submission
 * first checks what was typed without any request; then connectVendorProvider makes the
 * connection, probeProvider tests it if it hasn't answered yet, and the models are reloaded before
 * onConnected is called. What goes wrong at any of these stages ends up in problem, which ties a
 * text to a field or to the form as a whole. The attempt object outlives a failed submission and
 * goes into the next one.
 */
import { type FormEvent, useRef, useState } from "react";
import { flushSync } from "react-dom";
import { useTranslation } from "react-i18next";
import type { ModelScope } from "#protocol/api/llm.ts";
import { shownNameOf } from "#src/accounts/organizationName.ts";
import { type Organization, useOrganizationStore } from "#src/accounts/organizationStore.ts";
import { norvane } from "#src/bridge/host.ts";
import { errorCodeOf, failureText } from "#src/services/failureText.ts";
import { createLogger } from "#src/services/log.ts";
import { Button } from "#src/ui/button.tsx";
import { RadioGroup } from "#src/ui/choice.tsx";
import { Field, Input } from "#src/ui/input.tsx";
import { StatusNotice } from "#src/ui/notices.tsx";
import { type Attempt, connectVendorProvider } from "./connectVendorProvider.ts";
import { reloadModels } from "./organizationModels.ts";
import { probeProvider } from "./probe.ts";
import { SecretInput } from "./secretInput.tsx";
import { completeAddress, type LlmServiceEntry } from "./services.ts";

export interface PlanConnectFormProps {
  organization: Organization;
  /** Whether the person may connect a service for the whole organisation. */
  mayShare: boolean;
  entry: LlmServiceEntry;
  onCancel: () => void;
  onConnected: (providerId: string) => void;
}

/**
 * With a field, the text stands at that field; without one, it stands in a notice below them all.
 */
interface Problem {
  field?: "apiKey" | "baseUrl" | "scope" | undefined;
  text: string;
}

const log = createLogger("ModelSettings");

/** Connects a model service: one step from a key, or from the address of a server, to models that answer. */
export function PlanConnectForm({
  organization,
  mayShare,
  entry,
  onCancel,
  onConnected,
}: PlanConnectFormProps) {
  const { t } = useTranslation("organization");
  const [apiKey, setApiKey] = useState("");
  const [name, setName] = useState(entry.name);
  const [baseUrl, setBaseUrl] = useState(entry.baseUrl);
  const [chosenScope, setScope] = useState<ModelScope>();
  // whom a model is for is a question only where there is somebody else
  const hasColleagues = useOrganizationStore(({ members }) => members.length > 1);
  // Whoever may not share always gets "user". Whoever may, but has no colleagues, gets "user"
  // until they choose otherwise. With colleagues and no choice the scope stays undefined, and
  // submit asks for one.
  const scope = !mayShare || (!chosenScope && !hasColleagues) ? "user" : chosenScope;
  // Undefined hides the field for the model's name, while any string, even an empty one, shows it.
  // It appears after a failure listed in HAS_NO_LIST.
  const [modelName, setModelName] = useState<string>();
  /** A server on this computer rarely does, but some do. */
  const [asksForKey, setAsksForKey] = useState(entry.key !== "none");
  const [problem, setProblem] = useState<Problem>();
  const [isBusy, setIsBusy] = useState(false);
  // A ref, so that each try passes on the same object: what is written into it is still there at
  // the next submission and causes no render.
  const attempt = useRef<Attempt>({});
  const errorAt = (field: Problem["field"]) => (problem?.field === field ? problem?.text : undefined);

  const submit = async (event: FormEvent<HTMLFormElement>) => {
    event.preventDefault();
    if (isBusy) return;
    // Taken before the first await, because React clears currentTarget once the handler has
    // returned, and fail needs the form after that as well.
    const form = event.currentTarget;
    const fail = (field: Problem["field"], text: string) => {
      // Renders at once, so that the marked field, and a key field that was hidden until now, are
      // in the document when the focus is moved below.
      flushSync(() => {
        if (field === "apiKey") setAsksForKey(true);
        // A service thought to need no key can still refuse for lack of one. The key field then
        // appears empty, and the text asks for a key instead of repeating the refusal.
        const isMissing = field === "apiKey" && !apiKey.trim();
        setProblem({ field, text: isMissing ? t("llm.planConnect.apiKeyRequired") : text });
      });
      form.querySelector<HTMLElement>("[aria-invalid=true]")?.focus();
    };
    // A blank address means entry.usualUrl, which is also what the field shows as its placeholder.
    // If the entry has none, typed is empty and the address counts as missing.
    const typed = baseUrl.trim() || entry.usualUrl;
    const address = completeAddress(typed ?? "");
    // The checks run one after another and the first that fails ends the submission, so one
    // problem shows at a time and no request has been made yet.
    if (entry.key === "required" && !apiKey.trim())
      return fail("apiKey", t("llm.planConnect.apiKeyRequired"));
    if (!typed) return fail("baseUrl", t("llm.connect.addressMissing", "请输入地址"));
    if (!address) return fail("baseUrl", t("llm.providers.validation.baseUrlInvalid"));

    if (!scope) return fail("scope", t("llm.connect.scopeMissing", "请选择谁可以使用"));

    setProblem(undefined);
    setIsBusy(true);
    try {
      const connection = {
        providerName: entry.providerName,
        displayName: name.trim() || entry.name,
        baseUrl: address,
        officialBaseUrl: entry.baseUrl,
        apiKey: apiKey.trim(),
        scope,
        modelName: modelName?.trim(),
      };
      const { providerId, hasAnswered } = await connectVendorProvider(
        organization.id,
        connection,
        attempt.current,
      );
      // False when connecting has already brought an answer, which spares a second question.
      // Otherwise the result of the probe decides between onConnected and a problem.
      const outcome = !hasAnswered && (await probeProvider(organization.id, providerId, t));
      // Comes before the outcome is judged, as the service has its id by now even if it didn't
      // answer well.
      await reloadModels(organization.id);
      if (!outcome || outcome.isGood) onConnected(providerId);
      else fail(outcome.isAboutKey ? "apiKey" : undefined, outcome.message);
    } catch (error) {
      log.warn("a service could not be connected:", error);
      const code = errorCodeOf(error);
      // Only undefined becomes an empty string, so a name that was typed stays. Set before fail,
      // whose immediate render then shows the new field together with the problem.
      if (HAS_NO_LIST.has(code)) setModelName((typed) => typed ?? "");
      // A code that FIELDS doesn't list gives undefined, and the text goes into the notice.
      // NO_MODELS_FOUND is one: it brings up the field for the model's name but blames none.
      fail(FIELDS[code], failureText(error, t("llm.planConnect.failed")));
      // whatever did come about shows above
      void reloadModels(organization.id);
    }
    // Until here further submissions are turned away, so two of them never work on the same
    // attempt.
    setIsBusy(false);
  };

  // An entry without an address of its own puts that field first, where focusFirstField finds it.
  // Otherwise the address is filled in already and stands beside the name, after the key.
  const isOwn = !entry.baseUrl;
  const addressField = (
    <Field label={t("llm.connect.address", "地址")} hint={addressHint()} error={errorAt("baseUrl")}>
      <Input
        value={baseUrl}
        onChange={(event) => setBaseUrl(event.target.value)}
        placeholder={entry.usualUrl ?? "https://api.example.com/v1"}
        inputMode="url"
        autoComplete="off"
        spellCheck={false}
      />
    </Field>
  );
  return (
    <form ref={focusFirstField} noValidate aria-label={entry.name} onSubmit={(event) => void submit(event)}>
      <div className="flex flex-col gap-4 px-4 pb-4">
        {isOwn && addressField}
        {asksForKey && (
          <Field label={t("llm.connect.apiKey", "API 密钥")} hint={keyHint()} error={errorAt("apiKey")}>
            <SecretInput value={apiKey} onChange={(event) => setApiKey(event.target.value)} />
          </Field>
        )}
        <div className="grid grid-cols-[repeat(auto-fit,minmax(14rem,1fr))] gap-2">
          <Field label={t("llm.connect.name", "名称")}>
            <Input value={name} onChange={(event) => setName(event.target.value)} maxLength={100} />
          </Field>
          {!isOwn && addressField}
        </div>
        {modelName !== undefined && (
          <Field
            label={t("llm.connect.modelName", "模型名称")}
            hint={t(
              "llm.connect.modelNameHint",
              "如果地址正确，但该服务不提供模型列表，请填写要使用的模型。",
            )}
          >
            <Input
              value={modelName}
              onChange={(event) => setModelName(event.target.value)}
              autoComplete="off"
              spellCheck={false}
            />
          </Field>
        )}
        {mayShare && (
          <Field label={t("llm.connect.scope", "谁可以使用")} error={errorAt("scope")}>
            <RadioGroup<ModelScope>
              look="cards"
              value={scope}
              onValueChange={setScope}
              options={[
                {
                  value: "user",
                  label: t("llm.connect.onlyMe", "仅自己"),
                  description: t("modelSettings.byokScopeWarning.user"),
                },
                {
                  value: "organization",
                  label: t("llm.connect.everyone", "「{{name}}」的所有人", {
                    name: shownNameOf(t, organization),
                  }),
                  description: t("modelSettings.byokScopeWarning.organization"),
                },
              ]}
            />
          </Field>
        )}
        {problem && !problem.field && <StatusNotice tone="danger" description={problem.text} />}
      </div>
      <div className="flex flex-wrap items-center justify-end gap-2 border-t border-line px-4 py-3">
        <p className="min-w-0 flex-1 text-sm text-muted">
          {t("llm.connect.modelsFollow", "该服务的模型会自动添加。")}
        </p>
        <Button variant="ghost" disabled={isBusy} onClick={onCancel}>
          {t("common:cancel")}
        </Button>
        <Button type="submit" variant="primary" loading={isBusy}>
          {t("llm.connect.submit", "连接")}
        </Button>
      </div>
    </form>
  );

  // A link to create a key goes before the remark that a key is optional. A required key without a
  // link gives false, not a text.
  function keyHint() {
    const { keyUrl, key } = entry;
    if (keyUrl)
      return (
        <Button
          variant="link"
          size="small"
          className="px-0"
          onClick={() => void norvane()?.openExternal?.(keyUrl)}
        >
          {t("llm.connect.getKey", "在 {{name}} 创建密钥", { name: entry.name })}
        </Button>
      );
    return key === "optional" && t("llm.connect.keyOptional", "仅在服务要求时填写。");
  }

  // The hint says that no key is needed, so it goes as soon as a refusal has made the key field
  // appear.
  function addressHint() {
    if (!asksForKey)
      return t("llm.connect.localHint", "Ollama、LM Studio、llama.cpp 或其他模型服务的地址，无需密钥。");
    return undefined;
  }
}

/** Puts the keyboard into the first field: whoever has chosen a service goes on with its key or address. */
function focusFirstField(form: HTMLFormElement | null): void {
  // React calls this with null when the form goes away, hence the optional calls. It has to stay
  // outside the component: an inline ref would be called again after each render and pull the
  // focus back to the first field while somebody types in another.
  form?.scrollIntoView({ block: "nearest" });
  // The scrolling is done above, so the focus is told not to scroll the form again.
  form?.querySelector("input")?.focus({ preventScroll: true });
}

/** The field in which the mistake is, by what the backend says of it. */
const FIELDS: Partial<Record<string, Problem["field"]>> = {
  API_KEY_REQUIRED: "apiKey",
  MODEL_SERVICE_AUTH_FAILED: "apiKey",
  MODEL_SERVICE_QUOTA_EXCEEDED: "apiKey",
  MODEL_SERVICE_NOT_FOUND: "baseUrl",
  MODEL_SERVICE_NETWORK: "baseUrl",
  MODEL_SERVICE_TIMEOUT: "baseUrl",
  MODEL_SERVICE_UNKNOWN: "baseUrl",
};

/** Failures that mean that a service doesn't tell which models it has, as a few do. */
const HAS_NO_LIST = new Set(["MODEL_SERVICE_NOT_FOUND", "MODEL_SERVICE_UNKNOWN", "NO_MODELS_FOUND"]);
