import { useTranslation } from "react-i18next";

/** A page as it was when somebody pointed an agent to things on it. */
export function SlideSnapshot({ address }: { address: string }) {
  const { t } = useTranslation("chat");
  return (
    <figure className="space-y-1">
      <img
        src={address}
        alt={t("contextRef.slideSnapshot", "引用时的 PPT 标记截图")}
        className="w-full rounded-control border border-line"
      />
      <figcaption className="text-xs opacity-75">
        {t("contextRef.slideSnapshotCaption", "引用时的截图 · 蓝框编号标出所选元素")}
      </figcaption>
    </figure>
  );
}
