/*
 * Lists the requests of a period page by page, with filters, a sort order and an export of the
 * same selection. Dates, scene, search words, order and place are local state, and the query is
 * worked out from them on each render; its content is the cache key, so any change of it loads
 * another page. What changes the selection or the order also goes back to the first page. The
 * export shares the filters and dates but is sent by its own hook.
 */
import { keepPreviousData, useQuery } from "@tanstack/react-query";
import { Cpu, Search } from "lucide-react";
import { useDeferredValue, useState } from "react";
import { useTranslation } from "react-i18next";
import {
  BILLING_ORGANIZATION,
  USAGE_SCENES,
  type UsageEvent,
  type UsageScene,
} from "#protocol/api/billing.ts";
import { apiService } from "#src/services/api.ts";
import { failureText } from "#src/services/failureText.ts";
import { formatCredits } from "#src/services/figures.ts";
import { Button } from "#src/ui/button.tsx";
import { EmptyState } from "#src/ui/emptyState.tsx";
import { Field, Input } from "#src/ui/input.tsx";
import { LoadFailure, StatusNotice } from "#src/ui/notices.tsx";
import { Select } from "#src/ui/select.tsx";
import { PanelLoadingState } from "#src/ui/skeleton.tsx";
import { Table, TableBody, TableCell, TableHead, TableHeader, TableRow } from "#src/ui/table.tsx";
import { formatMoment } from "#src/ui/times.ts";
import { DateRangeFields } from "./dateRangeFields.tsx";
import { CHARGE_LABELS, meterLabel, SCENE_LABELS } from "./labels.ts";
import { Pager, type PageSize } from "./pager.tsx";
import { currentMonthRange, daysIn, endOfDayIso, startOfDayIso } from "./period.ts";
import { formatUsageQuantity } from "./quantity.ts";
import { useExport } from "./useExport.ts";

/**
 * Counted with both ends: 1 March 2027 to 29 February 2028 is 366 days and allowed, one day more
 * is not.
 */
const MOST_DAYS = 366;

interface RequestsProps {
  organizationId: string;
  /** Whether others use the models, too. */
  isTeam: boolean;
}

/** Each request to a model, as a list and as a file. */
export function Requests({ organizationId, isTeam }: RequestsProps) {
  const { t } = useTranslation("settings");
  // Holds just what the reader has picked. An end that is missing or was cleared falls back to the
  // current month, so the pickers show that default again.
  const [typed, setTyped] = useState<{ start?: string | null; end?: string | null }>({});
  const [scene, setScene] = useState<UsageScene | "">("");
  const [words, setWords] = useState("");
  const [oldestFirst, setOldestFirst] = useState(false);
  // Page and size sit in one object because the pager reports both at once and can be given the
  // setter as it is.
  const [place, setPlace] = useState<{ page: number; size: PageSize }>({ page: 0, size: 20 });
  const { notice, isExporting, save } = useExport();

  // Worked out on each render, so an end date nobody picked moves on with the day.
  const month = currentMonthRange();
  const range = { start: typed.start || month.start, end: typed.end || month.end };
  // Deferred, so typing stays quick while the list follows. Trimming first means that a space at
  // the end doesn't start another request.
  const search = useDeferredValue(words.trim());
  // Unset filters are left out altogether, not sent as empty values. The list and the export both
  // spread this object, so a new filter belongs here to reach both.
  const filter = { ...(scene && { scene_key: scene }), ...(search && { search }) };
  // Picked days become moments in the reader's time zone, from the first of the start day to the
  // last millisecond of the end day. Page 2 with 50 rows starts at offset 100.
  const query = {
    ...filter,
    limit: place.size,
    offset: place.page * place.size,
    occurred_after: startOfDayIso(range.start),
    occurred_before: endOfDayIso(range.end),
    order_by: oldestFirst ? ("occurred_at" as const) : ("-occurred_at" as const),
  };
  // The query object is new on each render, but keys are compared by content, so this doesn't
  // refetch by itself. The former rows stay while the next ones load; the pager already shows the
  // new place by then.
  const { data, error, refetch } = useQuery({
    queryKey: ["usage", organizationId, "requests", query],
    queryFn: () => apiService.call(BILLING_ORGANIZATION.USAGE_EVENTS(organizationId), { query }),
    refetchOnMount: "always",
    placeholderData: keepPreviousData,
  });
  // A shorter or reordered list may have no rows at the old offset, or other ones. The page size
  // is kept.
  const fromStart = () => setPlace({ ...place, page: 0 });

  // The file gets no limit, offset or order, as those concern just the page on screen. It is sent
  // plain dates instead of moments, and these don't say where a day begins, so the browser's time
  // zone goes along.
  const saveList = () => {
    const timezone = Intl.DateTimeFormat().resolvedOptions().timeZone;
    const { start, end } = range;
    void save(
      BILLING_ORGANIZATION.USAGE_EXPORT(organizationId),
      { start_date: start, end_date: end, meter_key: "llm.tokens", ...filter, timezone },
      `billing-export-${start}-${end}.csv`,
    );
  };
  // This blocks the export and shows a notice; the list itself loads for longer ranges, too.
  const isTooLong = daysIn(range) > MOST_DAYS;

  return (
    <>
      <div className="flex flex-wrap items-end gap-2">
        <DateRangeFields
          {...range}
          onChange={(change) => {
            // The change names one end, so the spread keeps the other. React batches this with the
            // reset of the page, and no request goes out for the new dates at the old page.
            setTyped({ ...typed, ...change });
            fromStart();
          }}
        />
        <Field label={t("usage.ledger.sceneFilter")} className="w-34">
          <Select
            value={scene}
            onValueChange={(next) => {
              setScene(next);
              fromStart();
            }}
            options={[
              { value: "", label: t("usage.ledger.sceneAll") },
              ...USAGE_SCENES.map((value) => ({ value, label: t(SCENE_LABELS[value]) })),
            ]}
          />
        </Field>
        <Input
          type="search"
          icon={<Search />}
          value={words}
          boxClassName="mb-1 w-auto min-w-32 flex-1"
          aria-label={t("usage.ledger.search", "模型或成员")}
          placeholder={isTeam ? t("usage.ledger.search") : t("usage.ledger.searchModel", "搜索模型")}
          onChange={({ target }) => {
            // The field updates at once, and so does the page; the search itself follows in the
            // deferred render.
            setWords(target.value);
            fromStart();
          }}
        />
        <Button
          loading={isExporting}
          disabled={isTooLong || !data?.total}
          title={t("usage.ledger.exportHint")}
          className="mb-1"
          onClick={saveList}
        >
          {t("usage.export.downloadCsv")}
        </Button>
      </div>
      {isTooLong && <StatusNotice description={t("usage.export.maxDays", { days: MOST_DAYS })} />}
      {notice && <StatusNotice tone={notice.tone} description={notice.message} />}
      {error && !data && (
        <LoadFailure description={failureText(error, t("usage.errors.loadFailed"))} onRetry={refetch} />
      )}
      {!data && !error && <PanelLoadingState rows={6} showHeader={false} />}
      {data?.total === 0 && (
        <EmptyState
          className="py-10"
          icon={<Cpu size={28} strokeWidth={1.5} aria-hidden />}
          title={scene || search ? t("usage.ledger.emptyFiltered") : t("usage.nothing")}
        />
      )}
      {data && data.total > 0 && (
        <>
          <Table>
            <TableHead>
              <TableRow>
                <TableHeader>{t("usage.ledger.meter")}</TableHeader>
                <TableHeader>{t("usage.ledger.scene")}</TableHeader>
                <TableHeader numeric>{t("usage.ledger.quantity")}</TableHeader>
                <TableHeader>{t("usage.ledger.model")}</TableHeader>
                <TableHeader numeric>{t("usage.ledger.credits")}</TableHeader>
                <TableHeader
                  numeric
                  sort={oldestFirst ? "ascending" : "descending"}
                  onSort={() => {
                    // Two states are enough, newest first being the default. The header's arrow
                    // and order_by both follow from this flag.
                    setOldestFirst(!oldestFirst);
                    fromStart();
                  }}
                >
                  {t("usage.ledger.createdAt")}
                </TableHeader>
              </TableRow>
            </TableHead>
            <TableBody>
              {data.events.map((event) => (
                <Request key={event.id} event={event} isTeam={isTeam} />
              ))}
            </TableBody>
          </Table>
          <Pager total={data.total} page={place.page} size={place.size} onChange={setPlace} />
        </>
      )}
    </>
  );
}

/**
 * One row of the table. Whatever the answer leaves out is replaced or dropped: an unlabelled meter
 * shows its key, a missing model name becomes a dash, and the member's name appears for teams
 * alone.
 */
function Request({ event, isTeam }: { event: UsageEvent; isTeam: boolean }) {
  const { t, i18n } = useTranslation("settings");
  const { meter_key, scene_key, quantity, amount, charge_status, is_estimated } = event;
  const label = meterLabel(meter_key);
  // Empty words mean that the quantity is missing or its meter has no format here. A dash keeps
  // the cell from looking broken, and an estimate gets "≈" in front.
  const size = formatUsageQuantity(meter_key, quantity) || "—";
  // Undefined for the usual cases, which then get no second line under the model.
  const charge = CHARGE_LABELS[charge_status];
  // Entries without a task name or ID are falsy and filtered out before joining, so no separator
  // is left hanging in the row's title.
  const about = [
    event.task_name && t("usage.ledger.task", "任务：{{name}}", { name: event.task_name }),
    event.biz_id && t("usage.ledger.taskId", "业务 ID：{{id}}", { id: event.biz_id }),
  ];
  return (
    <TableRow title={about.filter(Boolean).join(" · ")}>
      <TableCell title={meter_key} className="py-1">
        <div className="flex items-center gap-2">
          <Cpu size={14} aria-hidden className="shrink-0 text-muted" />
          <div className="min-w-0">
            <div className="truncate">{label ? t(label) : meter_key}</div>
            {isTeam && <div className="max-w-32 truncate text-sm text-muted">{event.display_name}</div>}
          </div>
        </div>
      </TableCell>
      <TableCell title={scene_key}>{t(SCENE_LABELS[scene_key])}</TableCell>
      <TableCell
        numeric
        title={is_estimated ? t("usage.ledger.estimated", "服务没有给出用量，此为估算值") : size}
      >
        {is_estimated ? `≈ ${size}` : size}
      </TableCell>
      <TableCell>
        <div className="max-w-44 truncate">{event.model_display_name || event.model_name || "—"}</div>
        {charge && <div className="text-sm text-muted">{t(charge)}</div>}
      </TableCell>
      <TableCell numeric>{formatCredits(amount)}</TableCell>
      <TableCell numeric className="whitespace-nowrap text-muted">
        {formatMoment(event.occurred_at, i18n.language)}
      </TableCell>
    </TableRow>
  );
}
