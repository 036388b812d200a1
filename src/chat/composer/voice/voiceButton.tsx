import { useQuery } from "@tanstack/react-query";
import { useTranslation } from "react-i18next";
import { late } from "#src/ui/late.ts";
import { LateParts } from "#src/ui/lateParts.tsx";
import { hearingQuery } from "./speech.ts";
import { useVoiceSettingsStore } from "./useVoiceSettingsStore.ts";

const Voice = late(() => import("./voice.tsx"));

interface VoiceButtonProps {
  scopeKey: string;
  sessionId: string | null;
}

/**
 * Has the browser write down what the person says, behind what they have written: where they want it and the browser
 * can hear by itself.
 */
export function VoiceButton(place: VoiceButtonProps) {
  const { language } = useTranslation("chat").i18n;
  const isWanted = useVoiceSettingsStore(({ enabled }) => enabled);
  const { data: isPossible } = useQuery(hearingQuery(language));
  // what is said belongs to the place where somebody began to speak
  return (
    isWanted &&
    isPossible && (
      <LateParts>
        <Voice key={`${place.scopeKey} ${language}`} language={language} {...place} />
      </LateParts>
    )
  );
}
