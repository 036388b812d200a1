export const LLM_MIGRATIONS = [
  `CREATE TABLE llm_providers (
    id TEXT PRIMARY KEY,
    organization_id TEXT NOT NULL REFERENCES organizations (id) ON DELETE CASCADE,
    user_id TEXT NOT NULL REFERENCES users (id) ON DELETE CASCADE,
    scope TEXT NOT NULL CHECK (scope IN ('organization', 'user')),
    provider_name TEXT NOT NULL,
    provider_key TEXT NOT NULL,
    display_name TEXT NOT NULL,
    base_url TEXT NOT NULL,
    created_at TEXT NOT NULL
  ) STRICT;
  CREATE UNIQUE INDEX llm_provider_keys_shared ON llm_providers (organization_id, provider_key)
    WHERE scope = 'organization';
  CREATE UNIQUE INDEX llm_provider_keys_own ON llm_providers (organization_id, user_id, provider_key)
    WHERE scope = 'user';
  CREATE TABLE llm_keys (
    id TEXT PRIMARY KEY,
    provider_id TEXT NOT NULL REFERENCES llm_providers (id) ON DELETE CASCADE,
    label TEXT NOT NULL,
    encrypted TEXT NOT NULL,
    preview TEXT NOT NULL,
    priority INTEGER NOT NULL DEFAULT 0,
    is_active INTEGER NOT NULL DEFAULT 1,
    cooldown_until TEXT,
    total_requests INTEGER NOT NULL DEFAULT 0,
    error_count INTEGER NOT NULL DEFAULT 0,
    last_error TEXT,
    created_at TEXT NOT NULL
  ) STRICT;
  CREATE INDEX llm_keys_by_provider ON llm_keys (provider_id);
  CREATE TABLE llm_models (
    id TEXT PRIMARY KEY,
    provider_id TEXT NOT NULL REFERENCES llm_providers (id) ON DELETE CASCADE,
    model_name TEXT NOT NULL,
    display_name TEXT NOT NULL,
    context_window_tokens INTEGER NOT NULL,
    max_output_tokens INTEGER,
    capabilities_config TEXT NOT NULL DEFAULT '{}',
    created_at TEXT NOT NULL,
    UNIQUE (provider_id, model_name)
  ) STRICT;
  CREATE TABLE llm_choices (
    organization_id TEXT NOT NULL REFERENCES organizations (id) ON DELETE CASCADE,
    user_id TEXT REFERENCES users (id) ON DELETE CASCADE,
    model_id TEXT REFERENCES llm_models (id) ON DELETE SET NULL,
    subagent_mode TEXT NOT NULL DEFAULT 'inherit' CHECK (subagent_mode IN ('inherit', 'inherit_main', 'fixed')),
    subagent_model_id TEXT REFERENCES llm_models (id) ON DELETE SET NULL
  ) STRICT;
  CREATE UNIQUE INDEX llm_choices_by_person ON llm_choices (organization_id, coalesce(user_id, ''));`,
  // what its server was found to hold, where that is less than the model could read
  `ALTER TABLE llm_models ADD COLUMN held_tokens INTEGER;`,
  // those that are for everybody belong to nobody
  `CREATE TABLE new_llm_providers (
    id TEXT PRIMARY KEY,
    organization_id TEXT REFERENCES organizations (id) ON DELETE CASCADE,
    user_id TEXT REFERENCES users (id) ON DELETE CASCADE,
    scope TEXT NOT NULL CHECK (scope IN ('organization', 'user', 'global')),
    provider_name TEXT NOT NULL,
    provider_key TEXT NOT NULL,
    display_name TEXT NOT NULL,
    base_url TEXT NOT NULL,
    created_at TEXT NOT NULL,
    CHECK ((scope = 'global') = (organization_id IS NULL) AND (scope = 'global') = (user_id IS NULL))
  ) STRICT;
  INSERT INTO new_llm_providers SELECT * FROM llm_providers;
  DROP TABLE llm_providers;
  ALTER TABLE new_llm_providers RENAME TO llm_providers;
  CREATE UNIQUE INDEX llm_provider_keys_shared ON llm_providers (organization_id, provider_key)
    WHERE scope = 'organization';
  CREATE UNIQUE INDEX llm_provider_keys_own ON llm_providers (organization_id, user_id, provider_key)
    WHERE scope = 'user';`,
];
