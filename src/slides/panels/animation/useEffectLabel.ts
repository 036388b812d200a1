import { useTranslation } from "react-i18next";

/** What people call an effect. `label` stands in for one that the catalogue of texts doesn't know. */
export function useEffectLabel(): (name: string, label: string) => string {
  const { t } = useTranslation("kivslide");
  return (name, label) => t(`animation.effect.${name}` as "animation.effect.fadeIn", label);
}
