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
];
