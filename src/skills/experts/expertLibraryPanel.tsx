/*
 * Lists the expert catalog as cards that can be searched, narrowed by category or favorites,
 * looked at in a sheet and started. The catalog passes through one filter, and the result is split
 * into two scenes that render only when they hold something. Cards and sheet share the panel's
 * state: a card sets the opened expert, and both begin an expert through the same start function,
 * which hands over to startExpert. Favorites live outside, in a store that cards write to
 * directly.
 */
import { GraduationCap, Search, Star } from "lucide-react";
import { useDeferredValue, useMemo, useState } from "react";
import { useTranslation } from "react-i18next";
import { isForChildren } from "#src/chat/runtime/experts.ts";
import { Button, IconButton } from "#src/ui/button.tsx";
import { CardName } from "#src/ui/cardName.tsx";
import { cx } from "#src/ui/className.ts";
import { EmptyState } from "#src/ui/emptyState.tsx";
import { Input } from "#src/ui/input.tsx";
import { OverflowTooltipText } from "#src/ui/overflowText.tsx";
import { Select } from "#src/ui/select.tsx";
import type { CapabilityTabProps } from "../marketTabs.ts";
import {
  EXPERT_CATEGORIES,
  type ExpertCategory,
  expertCatalog,
  type ExpertEntry,
  filterExperts,
  labEntry,
} from "./catalog.ts";
import { ExpertAvatar } from "./expertAvatar.tsx";
import { ExpertSheet } from "./expertSheet.tsx";
import { startExpert } from "./startExpert.ts";
import { toggleFavoriteExpert, useFavoriteExperts } from "./useFavoriteExperts.ts";

/** The experts as whom an agent can work: found, looked at, begun with. */
export default function ExpertLibraryPanel({ agent }: CapabilityTabProps) {
  const { t, i18n } = useTranslation("context");
  // The lab is appended to the catalog here, so it is searched and filtered like the rest. The
  // category options are drawn from this full list and not from the filtered one, so typing a
  // query doesn't make options vanish.
  const experts = useMemo(
    () => [...expertCatalog(i18n.language), ...labEntry(i18n.language)],
    [i18n.language],
  );
  const favorites = useFavoriteExperts(({ ids }) => ids);
  const [query, setQuery] = useState("");
  const [category, setCategory] = useState<ExpertCategory | "all">("all");
  // The button for this shows while there are favorites or while it is on. Without the second
  // condition, unmarking the last favorite would leave an empty list and no button to switch the
  // filter off.
  const [isOnlyFavorites, setOnlyFavorites] = useState(false);
  // Holds the entry itself, not its place in the list, so the sheet stays open when the filters no
  // longer match it.
  const [opened, setOpened] = useState<ExpertEntry | null>(null);
  // Id of the expert being started, or null. A card compares it with its own id, while the sheet
  // only asks whether it is set.
  const [starting, setStarting] = useState<string | null>(null);

  // Undefined leaves favorites out of the filter, whereas an empty list matches nothing. The
  // deferred query lets the input keep up with typing while the cards follow a little later.
  const found = filterExperts({
    experts,
    query: useDeferredValue(query),
    category,
    favorites: isOnlyFavorites ? favorites : undefined,
  });
  // The two tests are opposites, so an expert that was found lands in exactly one scene and none
  // is lost between them.
  const scenes = [
    {
      title: t("experts.sceneSchool", "教学与成长"),
      experts: found.filter((expert) => !isForKids(expert)),
    },
    { title: t("experts.sceneKids", "给孩子的伙伴"), experts: found.filter(isForKids) },
  ];
  const start = async (expert: ExpertEntry) => {
    setStarting(expert.id);
    // The answer isn't used, because startExpert tells failures itself. The button stops loading
    // and the sheet closes whether it answers true or false.
    await startExpert(expert, agent);
    setStarting(null);
    setOpened(null);
  };
  return (
    <div className="min-h-0 flex-1 overflow-y-auto [scrollbar-gutter:stable]">
      <div className="mx-auto flex max-w-[1080px] flex-col gap-5 px-5 py-6">
        <div className="flex flex-wrap items-center gap-2">
          <Input
            type="search"
            icon={<Search />}
            aria-label={t("experts.search", "搜索专家")}
            placeholder={t("experts.search", "搜索专家")}
            value={query}
            onChange={({ target }) => setQuery(target.value)}
            boxClassName="w-56!"
          />
          <Select
            aria-label={t("experts.allCategories", "全部类型")}
            value={category}
            onValueChange={(value) => setCategory(value as ExpertCategory | "all")}
            options={[
              { value: "all", label: t("experts.allCategories", "全部类型") },
              ...EXPERT_CATEGORIES.filter((id) => experts.some((expert) => expert.category === id)).map(
                (id) => ({ value: id, label: t(`experts.category.${id}`) }),
              ),
            ]}
          />
          {(favorites.length > 0 || isOnlyFavorites) && (
            <Button
              variant={isOnlyFavorites ? "secondary" : "quiet"}
              aria-pressed={isOnlyFavorites}
              icon={<Star size={14} fill={isOnlyFavorites ? "currentColor" : "none"} />}
              onClick={() => setOnlyFavorites(!isOnlyFavorites)}
            >
              {t("experts.onlyFavorites", "收藏")}
            </Button>
          )}
        </div>
        {scenes.map(
          (scene) =>
            scene.experts.length > 0 && (
              <section key={scene.title} aria-label={scene.title} className="flex flex-col gap-2">
                <h2 className="font-semibold">{scene.title}</h2>
                <ul className="grid gap-3 sm:grid-cols-[repeat(auto-fill,minmax(max(15.5rem,30%),1fr))]">
                  {scene.experts.map((expert) => (
                    <li key={expert.id} className="flex min-w-0">
                      <ExpertCard
                        expert={expert}
                        isFavorite={favorites.includes(expert.id)}
                        isStarting={starting === expert.id}
                        onOpen={() => setOpened(expert)}
                        onStart={() => void start(expert)}
                      />
                    </li>
                  ))}
                </ul>
              </section>
            ),
        )}
        {found.length === 0 && (
          <EmptyState
            className="py-8"
            icon={<GraduationCap size={28} strokeWidth={1.5} aria-hidden />}
            title={t("experts.noResults", "没有匹配的专家")}
          />
        )}
      </div>
      {opened && (
        <ExpertSheet
          expert={opened}
          isStarting={starting !== null}
          onStart={() => void start(opened)}
          onClose={() => setOpened(null)}
        />
      )}
    </div>
  );
}

/**
 * Lab entries count as children's whatever isForChildren says of them.
 */
const isForKids = (expert: ExpertEntry) => isForChildren(expert) || expert.category === "lab";

interface ExpertCardProps {
  expert: ExpertEntry;
  isFavorite: boolean;
  isStarting: boolean;
  onOpen: () => void;
  onStart: () => void;
}

/**
 * The name opens the card, and the row at the bottom lies above that surface. The row lets the
 * pointer through except on its buttons, so a click on the tags still opens the card. The star is
 * hidden by opacity alone and so stays reachable by keyboard, where focus makes it visible.
 */
function ExpertCard({ expert, isFavorite, isStarting, onOpen, onStart }: ExpertCardProps) {
  const { t } = useTranslation("context");
  const { id, name, category, summary, tags } = expert;
  return (
    <article className="group/card relative flex w-full min-w-0 flex-col gap-2 rounded-card border border-line p-3 hover:bg-hover">
      <div className="flex min-w-0 gap-3">
        <ExpertAvatar category={category} />
        <div className="min-w-0 flex-1">
          <CardName onOpen={onOpen}>{name}</CardName>
          <OverflowTooltipText text={summary} lines={2} className="min-h-9 text-sm text-muted" />
        </div>
      </div>
      {/* above the surface that opens the card */}
      <div className="pointer-events-none relative mt-auto flex min-h-7 min-w-0 items-center gap-1 *:pointer-events-auto">
        <span className="pointer-events-none min-w-0 flex-1 truncate text-sm text-faint">
          {tags.join(" · ")}
        </span>
        <IconButton
          size="small"
          label={t("experts.favorite", "收藏「{{name}}」", { name })}
          aria-pressed={isFavorite}
          onClick={() => toggleFavoriteExpert(id)}
          className={cx(!isFavorite && "opacity-0 group-hover/card:opacity-100 focus-visible:opacity-100")}
        >
          <Star size={14} fill={isFavorite ? "currentColor" : "none"} />
        </IconButton>
        <Button size="small" loading={isStarting} onClick={onStart}>
          {t("experts.start", "开始")}
        </Button>
      </div>
    </article>
  );
}
