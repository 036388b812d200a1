import { useTranslation } from "react-i18next";
import type { ProviderRecord } from "#protocol/api/llm.ts";
import { ListCard } from "#src/ui/page.tsx";
import { ServiceSign } from "./connectCard.tsx";
import type { ModelSettingsData } from "./modelSettings.ts";

interface ProviderListProps extends ModelSettingsData {
  organizationId: string;
}

export function ProviderList({ providers }: ProviderListProps) {
  const { t } = useTranslation("organization");
  return (
    <ListCard title={t("llm.providers.title", "已连接")}>
      {providers.map((provider) => (
        <ProviderRow key={provider.id} provider={provider} />
      ))}
    </ListCard>
  );
}

function ProviderRow({ provider }: { provider: ProviderRecord }) {
  const { t } = useTranslation("organization");
  const { display_name: name, base_url: address, api_key_preview: key } = provider;
  return (
    <li className="flex items-center gap-3 px-4 py-3">
      <ServiceSign name={name} isNearby={!key} />
      <div className="min-w-0 flex-1">
        <div className="truncate font-semibold">{name}</div>
        <div className="truncate text-sm text-muted">
          {[key ?? address, t("llm.connect.modelCount", { count: provider.model_count })].join(" · ")}
        </div>
      </div>
    </li>
  );
}
