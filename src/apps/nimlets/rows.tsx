/*
 * Draws the row of an installed Nimlet and the row of one that can be installed, both led by the
 * same icon. Neither row keeps state: presses go out through callbacks, and the result comes back
 * as new props. What a row shows follows from the flags of its record.
 */
import { Pencil, Pin, PinOff, Power, PowerOff, Puzzle, Trash2 } from "lucide-react";
import { useTranslation } from "react-i18next";
import { type InstalledNimlet, isAtWork, type NimletRecord } from "#protocol/api/nimlet.ts";
import { Button, IconButton } from "#src/ui/button.tsx";
import { cx } from "#src/ui/className.ts";

interface InstalledNimletRowProps {
  instance: InstalledNimlet;
  /** Whether the Nimlet's script works in a page that shows. */
  isActive: boolean;
  onOpen: () => void;
  /**
   * Receives the state that is wanted, not the present one: a press on a pinned row calls
   * onPin(false). onEnable works the same way.
   */
  onPin: (isPinned: boolean) => void;
  onEnable: (isEnabled: boolean) => void;
  onEdit: () => void;
  onUninstall: () => void;
}

/**
 * The name's button covers the whole row through its ::after, which is placed against the `li` as
 * the nearest positioned ancestor. A `relative` on the button or on a box between them would
 * shrink that area. The actions stand later in a `relative` box of their own, so that they lie
 * above it and take their own presses. They are hidden by opacity alone, which keeps them within
 * reach of the Tab key, and focus makes them visible.
 */
export function InstalledNimletRow({ instance, isActive, ...on }: InstalledNimletRowProps) {
  const { t } = useTranslation("nimlets");
  const { nimlet, pinned, is_enabled, is_changed } = instance;
  // The warning about a change takes the place of the description. With neither, the row has just
  // the name.
  return (
    <li
      className={cx(
        "group relative flex min-h-11 items-center gap-2 px-3 py-1.5 hover:bg-hover",
        isActive && "bg-accent/10",
      )}
    >
      <NimletIcon nimlet={nimlet} />
      <div className={cx("min-w-0 flex-1", !isAtWork(instance) && "text-muted")}>
        <div className="flex items-center gap-1.5">
          <button
            type="button"
            onClick={on.onOpen}
            className="min-w-0 truncate text-left font-semibold outline-none after:absolute after:inset-0 focus-visible:after:outline-2 focus-visible:after:-outline-offset-2 focus-visible:after:outline-ring"
          >
            {nimlet.name}
          </button>
          {isActive && (
            <span
              role="img"
              aria-label={t("activated", "已激活")}
              className="size-1.5 shrink-0 rounded-full bg-success"
            />
          )}
        </div>
        {is_changed ? (
          <p className="truncate text-sm text-warning">{t("row.changed", "已被修改，查看后才会继续运行")}</p>
        ) : (
          nimlet.description && <p className="truncate text-sm text-muted">{nimlet.description}</p>
        )}
      </div>
      <div className="relative flex shrink-0 opacity-0 group-focus-within:opacity-100 group-hover:opacity-100">
        <IconButton
          size="small"
          label={pinned ? t("action.unpin", "取消钉选") : t("action.pin", "钉选")}
          onClick={() => on.onPin(!pinned)}
        >
          {pinned ? <PinOff size={14} /> : <Pin size={14} />}
        </IconButton>
        <IconButton
          size="small"
          label={is_enabled ? t("action.disable", "停用") : t("action.enable", "启用")}
          onClick={() => on.onEnable(!is_enabled)}
        >
          {is_enabled ? <PowerOff size={14} /> : <Power size={14} />}
        </IconButton>
        <IconButton size="small" label={t("action.edit", "编辑")} onClick={on.onEdit}>
          <Pencil size={14} />
        </IconButton>
        <IconButton
          size="small"
          label={t("action.uninstall", "卸载")}
          className="text-danger"
          onClick={on.onUninstall}
        >
          <Trash2 size={14} />
        </IconButton>
      </div>
    </li>
  );
}

/**
 * The edit button needs `is_own`, and the install button any status but "disabled". A row can
 * therefore have both, one or neither.
 */
interface NimletAvailableRowProps {
  nimlet: NimletRecord;
  onInstall: () => void;
  onEdit: () => void;
}

/**
 * A Nimlet to install. One's own is there also when it was taken back: published anew, changed or deleted it is by its
 * maker alone.
 */
export function NimletAvailableRow({ nimlet, onInstall, onEdit }: NimletAvailableRowProps) {
  const { t } = useTranslation("nimlets");
  // The maker is named only when there is no catalog name. A description "Marks prices" and a
  // catalog "Team" give "Marks prices · Team"; when one of them is missing, the filter drops it
  // and no separator is left over.
  const from = nimlet.catalog_name ?? nimlet.maker_name;
  return (
    <li className="flex min-h-11 items-center gap-2 px-3 py-1.5">
      <NimletIcon nimlet={nimlet} />
      <div className="min-w-0 flex-1">
        <p className="truncate font-semibold">{nimlet.name}</p>
        {(nimlet.description || from) && (
          <p className="truncate text-sm text-muted">
            {[nimlet.description, from].filter(Boolean).join(" · ")}
          </p>
        )}
      </div>
      {nimlet.is_own && (
        <IconButton
          size="small"
          label={t("action.edit", "编辑")}
          aria-description={nimlet.name}
          onClick={onEdit}
        >
          <Pencil size={14} />
        </IconButton>
      )}
      {nimlet.status !== "disabled" && (
        <Button size="small" aria-description={nimlet.name} onClick={onInstall}>
          {t("action.install", "安装")}
        </Button>
      )}
    </li>
  );
}

/** The icon of a Nimlet, only a picture that lies in it: any other would tell its server who looks. */
function NimletIcon({ nimlet: { icon_url } }: { nimlet: Pick<NimletRecord, "icon_url"> }) {
  // A missing icon and an https address both end in the puzzle piece. The picture has an empty alt
  // text because the name stands beside it.
  return icon_url?.startsWith("data:image/") ? (
    <img src={icon_url} alt="" className="size-5 shrink-0 rounded-control object-cover" />
  ) : (
    <Puzzle size={20} aria-hidden className="shrink-0 text-muted" />
  );
}
