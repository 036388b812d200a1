/*
 * Lists an organisation's credit movements as a filtered, sorted and paged table, saves the same
 * selection as CSV and opens a dialog for objecting to one movement. Type, dates, search words and
 * order are held in the panel's state and folded into one filter object, which feeds both the list
 * query and the export, so the two agree on what is selected. Changing a filter or the order also
 * goes back to the first page. The export and the dispute dialog report through one shared notice,
 * shown above the table.
 */
import { keepPreviousData, useQuery } from "@tanstack/react-query";
import { Coins, MessageCircleWarning, Search } from "lucide-react";
import { useDeferredValue, useState } from "react";
import { useTranslation } from "react-i18next";
import { CREDIT_MOVES, type CreditMove, type CreditTransaction, WALLET } from "#protocol/api/payment.ts";
import type { TextKey } from "#src/locales/textKey.ts";
import { apiService } from "#src/services/api.ts";
import { failureText, inWords } from "#src/services/failureText.ts";
import { formatCredits } from "#src/services/figures.ts";
import { Button, IconButton } from "#src/ui/button.tsx";
import { EmptyState } from "#src/ui/emptyState.tsx";
import { Field, Input, Textarea } from "#src/ui/input.tsx";
import { LoadFailure, StatusNotice } from "#src/ui/notices.tsx";
import { Select } from "#src/ui/select.tsx";
import { PanelLoadingState } from "#src/ui/skeleton.tsx";
import { Table, TableBody, TableCell, TableHead, TableHeader, TableRow } from "#src/ui/table.tsx";
import { dateText, formatMoment } from "#src/ui/times.ts";
import { FormDialog } from "../models/formDialog.tsx";
import { DateRangeFields } from "../usage/dateRangeFields.tsx";
import type { ExportNotice } from "../usage/downloadExport.ts";
import { Pager, type PageSize } from "../usage/pager.tsx";
import { endOfDayIso, startOfDayIso } from "../usage/period.ts";
import { useExport } from "../usage/useExport.ts";
import { billingQueryKeys } from "./overview.ts";

interface OrganizationWalletPanelProps {
  organizationId: string;
  /** Whether somebody looks into what people object to. */
  canDispute: boolean;
}

/** Each movement of the organisation's credits, as a list and as a file. */
export function OrganizationWalletPanel({ organizationId, canDispute }: OrganizationWalletPanelProps) {
  const { t } = useTranslation("settings");
  // The empty string stands for all types: it is the value of the first option and, being falsy,
  // stays out of the filter.
  const [type, setType] = useState<CreditMove | "">("");
  const [dates, setDates] = useState<{ start: string | null; end: string | null }>({
    start: null,
    end: null,
  });
  const [words, setWords] = useState("");
  // The type admits four values: each column name with or without a minus in front. The minus
  // means descending, so the list starts with the newest movement.
  const [order, setOrder] = useState<`${"" | "-"}${"created_at" | "amount"}`>("-created_at");
  // Pages count from zero: page 2 at size 20 gives offset 40, so the list shows rows 41 to 60.
  const [place, setPlace] = useState<{ page: number; size: PageSize }>({ page: 0, size: 20 });
  const { notice, setNotice, isExporting, save } = useExport();
  // Holds the movement being objected to; the dialog is open for as long as this is set.
  const [disputed, setDisputed] = useState<CreditTransaction>();

  // Trimmed, so that blanks alone don't count as a search. Deferred, so that the field shows each
  // keystroke at once while the query follows in a less urgent render. That is no fixed delay:
  // words in between can still be asked for.
  const search = useDeferredValue(words.trim());
  // A date that isn't chosen goes in as an empty string. The results are tested for truth below,
  // so an empty one leaves its bound out of the filter.
  const [after, before] = [startOfDayIso(dates.start ?? ""), endOfDayIso(dates.end ?? "")];
  // Spreading a falsy value adds no key, so a condition that isn't set is absent rather than sent
  // empty; with nothing chosen only order_by remains. Paging is kept out, because the export sends
  // this object too.
  const filter = {
    ...(type && { transaction_type: type }),
    ...(after && { created_after: after }),
    ...(before && { created_before: before }),
    ...(search && { search }),
    order_by: order,
  };
  const query = { ...filter, limit: place.size, offset: place.page * place.size };
  // The whole query is part of the key, so each combination of filter, order and page is cached by
  // itself and changing one fetches without further calls. The rows of before stay as placeholder
  // meanwhile, which is why the loading state below depends on there being no data. A failed
  // refetch of rows already loaded leaves the table standing, since the failure is shown only
  // without data.
  const { data, error, refetch } = useQuery({
    queryKey: billingQueryKeys.of(organizationId, "credits", query),
    queryFn: () => apiService.call(WALLET.ORGANIZATION_TRANSACTIONS(organizationId), { query }),
    placeholderData: keepPreviousData,
  });
  // Keeps the page size. Without the reset, a narrower filter could leave the offset past the end:
  // on page 4 of size 20 the offset is 80, and a filter matching 15 movements would show a table
  // without rows.
  const fromStart = () => setPlace({ ...place, page: 0 });
  // The first press on a column sorts it descending, the next one flips it. From "-created_at",
  // pressing amount gives "-amount", then "amount", then "-amount" again.
  const sortBy = (column: "created_at" | "amount") => {
    setOrder(order === `-${column}` ? column : `-${column}`);
    fromStart();
  };
  // Reads the order back for one column: with "-amount", amount is "descending" and created_at is
  // "none".
  const sortOf = (column: string) =>
    order === column ? "ascending" : order === `-${column}` ? "descending" : "none";

  // Sends the filter without limit and offset, so the file isn't tied to the page on screen. The
  // browser's time zone goes along as a name such as "Europe/Berlin", since the list shows local
  // times but the file is made elsewhere.
  const saveList = () => {
    void save(
      WALLET.ORGANIZATION_TRANSACTIONS_EXPORT(organizationId),
      { ...filter, timezone: Intl.DateTimeFormat().resolvedOptions().timeZone },
      `wallet-transactions-${dateText(new Date())}.csv`,
    );
  };
  return (
    <>
      <div className="flex flex-wrap items-end gap-2">
        <DateRangeFields
          {...dates}
          onChange={(change) => {
            // The change may hold only one end of the range; merging it keeps the other.
            setDates({ ...dates, ...change });
            fromStart();
          }}
        />
        <Field label={t("wallet.transactions.columns.type")} className="w-28">
          <Select
            value={type}
            onValueChange={(next) => {
              setType(next);
              fromStart();
            }}
            options={[
              { value: "", label: t("wallet.tabs.all") },
              ...CREDIT_MOVES.map((value) => ({ value, label: t(MOVE_LABELS[value]) })),
            ]}
          />
        </Field>
        <Input
          type="search"
          icon={<Search />}
          value={words}
          boxClassName="mb-1 w-auto min-w-32 flex-1"
          aria-label={t("wallet.transactions.searchPlaceholder")}
          placeholder={t("wallet.transactions.searchPlaceholder")}
          onChange={({ target }) => {
            // The text is kept as typed, blanks included. Trimming it here would make it
            // impossible to type a space between two words.
            setWords(target.value);
            fromStart();
          }}
        />
        <Button
          loading={isExporting}
          disabled={!data?.total}
          title={t("wallet.transactions.exportHint")}
          className="mb-1"
          onClick={saveList}
        >
          {t("wallet.transactions.export")}
        </Button>
      </div>
      {notice && <StatusNotice tone={notice.tone} description={notice.message} />}
      {error && !data && (
        <LoadFailure description={failureText(error, t("wallet.errors.loadFailed"))} onRetry={refetch} />
      )}
      {!data && !error && <PanelLoadingState rows={6} showHeader={false} />}
      {data?.total === 0 && (
        <EmptyState
          className="py-10"
          icon={<Coins size={28} strokeWidth={1.5} aria-hidden />}
          title={
            type || search || after || before
              ? t("wallet.transactions.emptyFiltered")
              : t("wallet.transactions.empty")
          }
        />
      )}
      {data && data.total > 0 && (
        <>
          <Table>
            <TableHead>
              <TableRow>
                <TableHeader>{t("wallet.transactions.columns.type")}</TableHeader>
                <TableHeader>{t("wallet.transactions.columns.description")}</TableHeader>
                <TableHeader numeric sort={sortOf("amount")} onSort={() => sortBy("amount")}>
                  {t("usage.ledger.credits")}
                </TableHeader>
                <TableHeader numeric>{t("wallet.transactions.columns.balanceAfter")}</TableHeader>
                <TableHeader numeric sort={sortOf("created_at")} onSort={() => sortBy("created_at")}>
                  {t("wallet.transactions.columns.time")}
                </TableHeader>
                {canDispute && <TableHeader />}
              </TableRow>
            </TableHead>
            <TableBody>
              {data.transactions.map((transaction) => (
                <Movement
                  key={transaction.id}
                  transaction={transaction}
                  onDispute={canDispute ? () => setDisputed(transaction) : undefined}
                />
              ))}
            </TableBody>
          </Table>
          <Pager total={data.total} page={place.page} size={place.size} onChange={setPlace} />
        </>
      )}
      {disputed && (
        <DisputeDialog
          organizationId={organizationId}
          transaction={disputed}
          onSent={setNotice}
          onClose={() => setDisputed(undefined)}
        />
      )}
    </>
  );
}

/**
 * Keyed by CreditMove, so a move added to the protocol doesn't compile until it has a label here.
 * The type filter, the table rows and the dispute dialog all read it. It may stand below the panel
 * because it is read only while rendering, when the module has long been evaluated.
 */
const MOVE_LABELS: Record<CreditMove, TextKey> = {
  recharge: "settings:wallet.txType.recharge",
  consume: "settings:wallet.txType.consume",
  grant: "settings:wallet.txType.grant",
  expire: "settings:wallet.txType.expire",
  refund: "settings:wallet.txType.refund",
  freeze: "settings:wallet.txType.freeze",
  unfreeze: "settings:wallet.txType.unfreeze",
};

interface MovementProps {
  transaction: CreditTransaction;
  /**
   * Undefined drops the last cell of the row. It has to go with canDispute, which adds the empty
   * header above that cell, or heads and cells no longer line up.
   */
  onDispute: (() => void) | undefined;
}

/**
 * Renders one row of the table. The description is cut off to keep the column narrow, with the
 * full text in the cell's title. The amount carries a plus when credits come in; the balance
 * passes false to signed, as it is a level and not a change.
 */
function Movement({ transaction, onDispute }: MovementProps) {
  const { t, i18n } = useTranslation("settings");
  const { transaction_type, description, display_name, amount, balance_after, created_at } = transaction;
  return (
    <TableRow>
      <TableCell>{t(MOVE_LABELS[transaction_type])}</TableCell>
      <TableCell title={description} className="py-1">
        <div className="max-w-56 truncate">{description || "—"}</div>
        {display_name && <div className="max-w-56 truncate text-sm text-muted">{display_name}</div>}
      </TableCell>
      <TableCell numeric>{signed(Number(amount))}</TableCell>
      <TableCell numeric>{signed(Number(balance_after), false)}</TableCell>
      <TableCell numeric className="whitespace-nowrap text-muted">
        {formatMoment(created_at, i18n.language)}
      </TableCell>
      {onDispute && (
        <TableCell className="w-8">
          <IconButton size="small" label={t("wallet.dispute.open", "申诉")} onClick={onDispute}>
            <MessageCircleWarning size={14} />
          </IconButton>
        </TableCell>
      )}
    </TableRow>
  );
}

/**
 * Puts the sign in front by hand and formats only the absolute value, so formatCredits never gets
 * a negative number. The minus is the typographic one, not a hyphen. −5 gets the minus, 5 a plus,
 * or nothing when showsPlus is false, and zero has no sign either way.
 */
function signed(credits: number, showsPlus = true): string {
  const sign = credits < 0 ? "−" : credits > 0 && showsPlus ? "+" : "";
  return `${sign}${formatCredits(Math.abs(credits))}`;
}

interface DisputeDialogProps {
  organizationId: string;
  transaction: CreditTransaction;
  /**
   * The panel passes its setNotice, so the confirmation appears above the table and outlasts this
   * dialog.
   */
  onSent: (notice: ExportNotice) => void;
  onClose: () => void;
}

/** Tells whoever runs the installation what is wrong with one movement. */
function DisputeDialog({ organizationId, transaction, onSent, onClose }: DisputeDialogProps) {
  const { t, i18n } = useTranslation("settings");
  const [typed, setTyped] = useState("");
  // Throws for a blank reason before any request goes out, and lets a failed request reject too,
  // so FormDialog gets both failures from one promise. onSent is reached only after the server has
  // answered. Nothing here calls onClose: that is left to FormDialog.
  const submit = async () => {
    const reason = typed.trim();
    if (!reason) throw new Error(t("wallet.dispute.reasonMissing", "请说明哪里不对"));
    const { sla_deadline } = await inWords(
      apiService.call(WALLET.DISPUTE(organizationId, transaction.id), { body: { reason } }),
      t("wallet.dispute.submitFailed"),
    );
    // The deadline may be missing from the answer, so the message names one only when it is there.
    const message = sla_deadline
      ? t("wallet.dispute.submittedWithDeadline", { deadline: formatMoment(sla_deadline, i18n.language) })
      : t("wallet.dispute.submitted");
    onSent({ tone: "success", message });
  };
  // Names the movement by its type and signed amount, as the row does, so that one can tell which
  // was picked.
  const about = [t(MOVE_LABELS[transaction.transaction_type]), signed(Number(transaction.amount))].join(" ");
  return (
    <FormDialog
      title={t("wallet.dispute.title", "对这笔流水有异议")}
      submitText={t("wallet.dispute.submit", "提交")}
      onSubmit={submit}
      onClose={onClose}
      isWritten={typed.trim() !== ""}
    >
      <p className="text-muted">
        {about} credits · {formatMoment(transaction.created_at, i18n.language)}
      </p>
      <Field label={t("wallet.dispute.reason", "哪里不对？")}>
        <Textarea value={typed} maxLength={2000} rows={4} onChange={({ target }) => setTyped(target.value)} />
      </Field>
    </FormDialog>
  );
}
