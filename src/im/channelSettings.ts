import { MessageCircle } from "lucide-react";
import { registerSettingsSections } from "#src/shell/settingsSections.ts";
import { preloadable } from "#src/ui/preloadable.tsx";

/** The page with chat platforms, which comes after what every organisation has. */
export const registerChannelSettings = (): void =>
  registerSettingsSections({
    group: "team",
    category: "organization",
    section: "channels",
    titleKey: "channel:sectionTitle",
    icon: MessageCircle,
    Panel: preloadable(() => import("./channels/channelsPanel.tsx")),
  });
