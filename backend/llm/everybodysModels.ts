/*
 * Writes the models named in the terms into the tables of providers, keys and models, under the
 * scope 'global'. Models are grouped by service and address, each group becoming one provider.
 * Rows that are no longer named go first, then the rest is inserted or updated, so running it
 * again with the same terms keeps the same ids.
 */
import { createHash } from "node:crypto";
import type { Backend } from "../core/backend.ts";
import { isoTime } from "../core/time.ts";
import { readListed } from "./discovery.ts";
import { addKey } from "./keys.ts";
import { serviceOf } from "./services.ts";

/**
 * Brings what whoever runs this installation offers to everybody in line with their file. What stays there keeps its
 * id, by which people have chosen it.
 */
export function followTerms(backend: Backend): void {
  const { db, now, terms } = backend;
  // The address is part of the id: a changed one makes a new provider, and new ids for its models.
  const services = Map.groupBy(terms.models, ({ service, base_url }) => idOf(service, base_url));
  // In one transaction, as providers stand without their keys for a moment in between.
  db.transaction(() => {
    // With no models in the terms the list is empty, and all global providers go. Those of other
    // scopes are never touched.
    db.run`DELETE FROM llm_providers WHERE scope = 'global'
      AND id NOT IN (SELECT value FROM json_each(${JSON.stringify([...services.keys()])}))`;
    for (const [id, models] of services) {
      const { service: provider_name, base_url } = models[0]!;
      const service = serviceOf({ provider_name, base_url });
      db.run`INSERT INTO llm_providers (id, scope, provider_name, provider_key, display_name, base_url, created_at)
        VALUES (${id}, 'global', ${provider_name}, ${id}, ${service.display_name}, ${base_url}, ${isoTime(now())})
        ON CONFLICT (id) DO UPDATE SET display_name = excluded.display_name`;

      // Keys are replaced rather than compared, so their counts and rests start afresh. The set
      // keeps a key that several models share from being stored twice.
      db.run`DELETE FROM llm_keys WHERE provider_id = ${id}`;
      const keys = new Set(models.flatMap(({ api_key }) => api_key ?? []));
      for (const api_key of keys) addKey(backend, id, { api_key });

      const names = models.map(({ model_name }) => model_name);
      db.run`DELETE FROM llm_models WHERE provider_id = ${id}
        AND model_name NOT IN (SELECT value FROM json_each(${JSON.stringify(names)}))`;
      for (const { model_name, display_name = model_name, ...rest } of models) {
        // Only the name is known here, so `told` is undefined, and a window that the terms don't
        // give comes from the service's defaults.
        const { told, max_output_tokens, ...able } = readListed({ id: model_name }, service);
        const { context_window_tokens = told ?? service.context_window_tokens, supports_vision } = rest;
        const capabilities = JSON.stringify({
          supports_vision: supports_vision ?? able.supports_vision,
          supports_function_calling: able.supports_function_calling,
          supports_reasoning: able.supports_reasoning,
        });
        db.run`INSERT INTO llm_models (id, provider_id, model_name, display_name, context_window_tokens,
            max_output_tokens, capabilities_config, created_at)
          VALUES (${idOf(id, model_name)}, ${id}, ${model_name}, ${display_name}, ${context_window_tokens},
            ${max_output_tokens}, ${capabilities}, ${isoTime(now())})
          ON CONFLICT (id) DO UPDATE SET display_name = excluded.display_name,
            context_window_tokens = excluded.context_window_tokens,
            capabilities_config = excluded.capabilities_config`;
      }
    }
  });
}

/**
 * The line break keeps "ab", "c" apart from "a", "bc", which would otherwise give the same hash.
 */
const idOf = (...names: string[]) =>
  `global-${createHash("sha256").update(names.join("\n")).digest("hex").slice(0, 24)}`;
