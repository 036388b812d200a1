import { useQuery } from "@tanstack/react-query";
import { Suspense } from "react";
import { useTranslation } from "react-i18next";
import { late } from "#src/ui/late.ts";
import { canHear } from "./speech.ts";

const Voice = late(() => import("./voice.tsx"));

interface VoiceButtonProps {
  scopeKey: string;
  sessionId: string | null;
}

/** Where the browser can hear by itself: what the person says stands behind what they have written. */
export function VoiceButton(place: VoiceButtonProps) {
  const { language } = useTranslation("chat").i18n;
  const { data: isPossible } = useQuery({
    queryKey: ["hearing", language],
    queryFn: () => canHear(language),
    staleTime: Infinity,
  });
  // what is said belongs to the place where somebody began to speak
  return (
    isPossible && (
      <Suspense>
        <Voice key={`${place.scopeKey} ${language}`} language={language} {...place} />
      </Suspense>
    )
  );
}
