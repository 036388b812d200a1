/**
 * Lists the steps that build the billing tables, in the order in which they build on each other:
 * the second replaces an index of the first, and the last two add columns to tables of the third.
 * A new step therefore belongs at the end. Usage, ledger, credits and orders hold an
 * organization's id without a reference, so they outlast it, while budgets, memberships and wishes
 * are deleted with it. In the ledger, triggers abort any update or delete, so a correction has to
 * be a new row, and a second row with the same account, type and cause is refused.
 */
export const BILLING_MIGRATIONS = [
  // Credits are millionths. Nothing here refers to other tables: use stands, whoever has gone.
  `CREATE TABLE usage_events (
    id INTEGER PRIMARY KEY,
    organization_id TEXT NOT NULL,
    user_id TEXT NOT NULL,
    -- milliseconds
    at INTEGER NOT NULL,
    meter_key TEXT NOT NULL,
    scene_key TEXT NOT NULL,
    model_name TEXT NOT NULL,
    model_display_name TEXT NOT NULL,
    read_tokens INTEGER NOT NULL,
    -- of those, from the model's cache
    cached_tokens INTEGER NOT NULL,
    written_tokens INTEGER NOT NULL,
    is_estimated INTEGER NOT NULL,
    credits INTEGER NOT NULL,
    charge_status TEXT NOT NULL,
    -- by a key of the person's own: nobody else sees it
    is_private INTEGER NOT NULL,
    session_id TEXT,
    run_id TEXT
  ) STRICT;
  CREATE INDEX usage_events_by_time ON usage_events (organization_id, at);
  CREATE INDEX usage_events_by_person ON usage_events (organization_id, user_id, at);
  CREATE TABLE usage_days (
    organization_id TEXT NOT NULL,
    user_id TEXT NOT NULL,
    day TEXT NOT NULL,
    meter_key TEXT NOT NULL,
    scene_key TEXT NOT NULL,
    model_name TEXT NOT NULL,
    model_display_name TEXT NOT NULL,
    charge_status TEXT NOT NULL,
    is_private INTEGER NOT NULL,
    events INTEGER NOT NULL,
    tokens INTEGER NOT NULL,
    credits INTEGER NOT NULL,
    PRIMARY KEY (organization_id, day, user_id, meter_key, scene_key, model_name, charge_status, is_private)
  ) STRICT, WITHOUT ROWID;
  CREATE INDEX usage_days_by_person ON usage_days (organization_id, user_id, day, is_private, credits);
  CREATE TABLE member_budgets (
    id TEXT PRIMARY KEY,
    organization_id TEXT NOT NULL REFERENCES organizations (id) ON DELETE CASCADE,
    -- nobody: for all who have none of their own
    user_id TEXT REFERENCES users (id) ON DELETE CASCADE,
    monthly_limit INTEGER,
    daily_limit INTEGER
  ) STRICT;
  CREATE UNIQUE INDEX member_budgets_by_person ON member_budgets (organization_id, coalesce(user_id, ''));
  CREATE TABLE budget_exemptions (
    organization_id TEXT PRIMARY KEY REFERENCES organizations (id) ON DELETE CASCADE,
    -- a JSON array
    roles TEXT NOT NULL
  ) STRICT;`,
  `CREATE TABLE services_off (
    organization_id TEXT NOT NULL REFERENCES organizations (id) ON DELETE CASCADE,
    service_key TEXT NOT NULL,
    PRIMARY KEY (organization_id, service_key)
  ) STRICT, WITHOUT ROWID;
  -- counts without a look at the rows
  DROP INDEX usage_events_by_time;
  CREATE INDEX usage_events_by_time ON usage_events
    (organization_id, at, is_private, user_id, scene_key, meter_key);`,
  // Money is in fen. The books stand for themselves, whichever organisations and people have gone.
  `CREATE TABLE ledger (
    id INTEGER PRIMARY KEY,
    organization_id TEXT NOT NULL,
    account TEXT NOT NULL CHECK (account IN ('credits', 'cash')),
    type TEXT NOT NULL,
    -- below zero when it went
    amount INTEGER NOT NULL,
    balance_after INTEGER NOT NULL,
    -- an order's number, or what an agent's run took: nothing is booked twice
    cause TEXT NOT NULL,
    description TEXT NOT NULL,
    order_no TEXT,
    user_id TEXT,
    at INTEGER NOT NULL,
    UNIQUE (account, type, cause)
  ) STRICT;
  CREATE INDEX ledger_by_account ON ledger (organization_id, account, id);
  CREATE TRIGGER ledger_rows_stay BEFORE DELETE ON ledger
    BEGIN SELECT RAISE(ABORT, 'The books only grow.'); END;
  CREATE TRIGGER ledger_rows_stay_as_they_are BEFORE UPDATE ON ledger
    BEGIN SELECT RAISE(ABORT, 'The books only grow.'); END;

  -- where an organisation's credits come from; what it owes is less than nothing
  CREATE TABLE credit_lots (
    id INTEGER PRIMARY KEY,
    organization_id TEXT NOT NULL,
    source TEXT NOT NULL CHECK (source IN ('plan', 'package', 'debt')),
    amount INTEGER NOT NULL,
    rest INTEGER NOT NULL,
    ends_at INTEGER,
    order_no TEXT
  ) STRICT;
  CREATE INDEX credit_lots_by_organization ON credit_lots (organization_id) WHERE rest <> 0;
  CREATE INDEX credit_lots_by_order ON credit_lots (order_no) WHERE order_no IS NOT NULL;

  -- what runs of agents may still need
  CREATE TABLE credit_holds (
    id TEXT PRIMARY KEY,
    organization_id TEXT NOT NULL,
    user_id TEXT NOT NULL,
    -- the run, or the person where a request belongs to none
    holder TEXT NOT NULL,
    model_display_name TEXT NOT NULL,
    held INTEGER NOT NULL,
    spent INTEGER NOT NULL,
    -- of requests that are being answered
    promised INTEGER NOT NULL,
    is_over INTEGER NOT NULL DEFAULT 0,
    used_at INTEGER NOT NULL,
    UNIQUE (organization_id, holder)
  ) STRICT;

  CREATE TABLE memberships (
    organization_id TEXT PRIMARY KEY REFERENCES organizations (id) ON DELETE CASCADE,
    id TEXT NOT NULL,
    -- as it was when it was paid, since the file may change; JSON, as the next one
    plan TEXT NOT NULL,
    next_plan TEXT,
    -- periods are counted from here
    begun_at INTEGER NOT NULL,
    periods INTEGER NOT NULL,
    ends_at INTEGER NOT NULL,
    auto_renew INTEGER NOT NULL
  ) STRICT;
  CREATE TABLE held_extensions (
    id TEXT PRIMARY KEY,
    organization_id TEXT NOT NULL REFERENCES organizations (id) ON DELETE CASCADE,
    extension TEXT NOT NULL,
    begun_at INTEGER NOT NULL,
    periods INTEGER NOT NULL,
    ends_at INTEGER NOT NULL,
    auto_renew INTEGER NOT NULL,
    order_no TEXT NOT NULL
  ) STRICT;
  CREATE INDEX held_extensions_by_organization ON held_extensions (organization_id, ends_at);
  CREATE TABLE billing_wishes (
    organization_id TEXT PRIMARY KEY REFERENCES organizations (id) ON DELETE CASCADE,
    topup_package_id TEXT,
    warns INTEGER NOT NULL DEFAULT 1,
    warning INTEGER NOT NULL,
    critical INTEGER NOT NULL,
    -- of these two, what owner and admins have been told: 0, 1 or 2
    told INTEGER NOT NULL DEFAULT 0
  ) STRICT;

  CREATE TABLE orders (
    id TEXT PRIMARY KEY,
    order_no TEXT NOT NULL UNIQUE,
    organization_id TEXT NOT NULL,
    user_id TEXT NOT NULL,
    order_type TEXT NOT NULL,
    -- JSON
    goods TEXT NOT NULL,
    amount INTEGER NOT NULL,
    method TEXT NOT NULL,
    status TEXT NOT NULL,
    benefit_status TEXT NOT NULL,
    -- JSON, as soon as the payment service knows the order
    payment_data TEXT,
    created_at INTEGER NOT NULL,
    expires_at INTEGER NOT NULL,
    paid_at INTEGER,
    payment_no TEXT,
    failure_reason TEXT,
    asked_at INTEGER NOT NULL
  ) STRICT;
  CREATE INDEX orders_by_organization ON orders (organization_id, created_at);
  CREATE INDEX orders_by_person ON orders (user_id, created_at);
  CREATE INDEX orders_by_news ON orders (asked_at);
  CREATE TABLE refunds (
    refund_no TEXT PRIMARY KEY,
    order_no TEXT NOT NULL REFERENCES orders (order_no),
    amount INTEGER NOT NULL,
    status TEXT NOT NULL,
    reason TEXT,
    created_at INTEGER NOT NULL,
    refunded_at INTEGER
  ) STRICT;
  CREATE INDEX refunds_by_order ON refunds (order_no);`,
  // went with refunds, and so wasn't used
  "ALTER TABLE credit_lots ADD COLUMN taken_back INTEGER NOT NULL DEFAULT 0",
  `CREATE TABLE raised_prices (
    -- of the payment that will stand in the books
    cause TEXT NOT NULL,
    price INTEGER NOT NULL,
    told_at INTEGER NOT NULL,
    PRIMARY KEY (cause, price)
  ) STRICT, WITHOUT ROWID;
  -- what the package cost when somebody chose it
  ALTER TABLE billing_wishes ADD COLUMN topup_price INTEGER;`,
];
