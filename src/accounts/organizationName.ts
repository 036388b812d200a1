import type { TFunction } from "i18next";
import type { Organization } from "./organizationStore.ts";

/** The personal organisation goes by what it is to its owner, not by its stored name. */
export const shownNameOf = (t: TFunction, { type, name }: Pick<Organization, "type" | "name">): string =>
  type === "personal" ? t("settings:teamSwitcher.personalLabel", "个人账号") : name;
