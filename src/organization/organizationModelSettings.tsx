/*
 * Renders the settings page for the models of the selected organisation: its providers, the models
 * in its settings, the choices among them and the form for connecting another service. The page
 * takes the organisation from a store and hands it to Models, which loads everything through one
 * hook and shares it out to the cards. A new connection comes back from ConnectCard as an id, and
 * Models turns that into a success notice above the lists once the loaded providers contain it.
 */
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { type Organization, useOrganizationStore } from "#src/accounts/organizationStore.ts";
import { isDeviceModel } from "#protocol/host/openaiCodex.ts";
import { useModelStore } from "#src/chat/runtime/useModelStore.ts";
import { IS_BACKEND_HERE } from "#src/services/apiConfig.ts";
import { useSettingsSpaceStore } from "#src/shell/useSettingsSpaceStore.ts";
import { Button } from "#src/ui/button.tsx";
import { LoadFailure, StatusNotice } from "#src/ui/notices.tsx";
import { Page } from "#src/ui/page.tsx";
import { Spinner } from "#src/ui/progress.tsx";
import { mayManageMembers } from "./members/rights.ts";
import { ChoicesCard } from "./models/choicesCard.tsx";
import { ConnectCard } from "./models/connectCard.tsx";
import { useOrganizationModels } from "./models/organizationModels.ts";
import { ProvidedModels } from "./models/providedModels.tsx";
import { ProviderList } from "./models/providerList.tsx";

/** The settings section with the models that agents think with. */
export default function OrganizationModelSettings() {
  const { t } = useTranslation("organization");
  const organization = useOrganizationStore((state) => state.selectedOrganization);
  // Both must hold before the subtitle says that keys stay on this computer; a personal
  // organisation with IS_BACKEND_HERE false gets the organisation's wording.
  const isForOneself = IS_BACKEND_HERE && organization?.type === "personal";
  return (
    <Page
      title={t("settings:sections.models", "模型")}
      subtitle={
        isForOneself
          ? t("llm.subtitlePersonal", "你的 Agent 用它们思考。密钥只保存在这台电脑上。")
          : t("llm.subtitle", "你的 Agent 用它们思考。密钥只保存在组织中。")
      }
    >
      {organization && <Models key={organization.id} organization={organization} />}
    </Page>
  );
}

/**
 * Mounted with the organisation's id as its key, so switching organisations drops the remembered
 * connection instead of carrying it over.
 */
function Models({ organization }: { organization: Organization }) {
  const { t } = useTranslation("organization");
  const role = useOrganizationStore((state) => state.currentUserRole);
  const { data, error, isFetching, refetch } = useOrganizationModels(organization.id);
  // Lets ChoicesCard appear even when settings.models is empty, as a single device model in the
  // store is enough.
  const hasDeviceModels = useModelStore(({ availableModels }) =>
    availableModels.some(({ id }) => isDeviceModel(id)),
  );
  const closeSettings = useSettingsSpaceStore((state) => state.closeSettings);
  const [connectedId, setConnectedId] = useState<string>();
  // Data is asked for before the error, so a reload that fails while earlier data is held leaves
  // the cards in place.
  if (!data)
    return error ? (
      <LoadFailure description={t("llm.errors.loadModelsFailed")} isRetrying={isFetching} onRetry={refetch} />
    ) : (
      <Spinner className="text-muted" />
    );

  const isPersonal = organization.type === "personal";
  // In a personal organisation this is false whatever the role.
  const mayShare = !isPersonal && mayManageMembers(role);
  // Undefined until the loaded list holds the new id, and again once that provider is gone, so the
  // notice takes its name and model count from current data.
  const connected = data.providers.find(({ id }) => id === connectedId);
  return (
    <>
      {connected && (
        <div key={connected.id} ref={showWhole}>
          <StatusNotice
            tone="success"
            title={t("llm.connect.done", "已连接「{{name}}」", { name: connected.display_name })}
            description={t("llm.connect.modelCount", "模型：{{count}}", { count: connected.model_count })}
            actions={
              <Button size="small" variant="primary" onClick={closeSettings}>
                {t("settings:navigation.backToTasks")}
              </Button>
            }
          />
        </div>
      )}
      {data.providers.length > 0 && (
        <ProviderList
          organizationId={organization.id}
          providers={data.providers}
          settings={data.settings}
          mayShare={mayShare}
        />
      )}
      <ProvidedModels models={data.settings.models} />
      {(data.settings.models.length > 0 || hasDeviceModels) && (
        <ChoicesCard
          organizationId={organization.id}
          isPersonal={isPersonal}
          mayShare={mayShare}
          settings={data.settings}
        />
      )}
      <ConnectCard
        organization={organization}
        mayShare={mayShare}
        services={data.services}
        hasCredits={data.settings.models.some(({ price }) => price !== undefined)}
        onConnected={setConnectedId}
      />
    </>
  );
}

/** The form that led here lies further down, and has gone together with the focus. */
function showWhole(notice: HTMLElement | null) {
  // React calls this with the element on mount and with null on removal, hence the optional
  // chaining. Defined outside the component, it keeps one identity, so ordinary rerenders don't
  // take the focus again; the key on the div makes a connection with another id a new mount.
  notice?.scrollIntoView({ block: "nearest" });
  // The scroll above has already placed the whole notice; without preventScroll the focus could
  // move the page again to suit the button alone.
  notice?.querySelector("button")?.focus({ preventScroll: true });
}
