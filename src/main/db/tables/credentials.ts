import { index, primaryKey, sqliteTable, text } from 'drizzle-orm/sqlite-core';
import { time } from './columns.ts';

/** The vault: `encrypted` is base64 of what the system's keychain made of the secret. */
export const credentials = sqliteTable('credentials', {
  key: text('key').primaryKey(),
  encrypted: text('encrypted').notNull(),
  updatedAt: time('updated_at').notNull(),
});

/** The hosts to which a named credential may be sent. */
export const credentialHostBindings = sqliteTable(
  'credential_host_bindings',
  {
    workspaceId: text('workspace_id').notNull(),
    credentialName: text('credential_name').notNull(),
    /** Lower case, without scheme, port or trailing dot. */
    host: text('host').notNull(),
    source: text('source').$type<'declared' | 'user_approval'>().notNull(),
    approvedAt: time('approved_at').notNull(),
    originRunId: text('origin_run_id'),
  },
  (table) => [
    primaryKey({ columns: [table.workspaceId, table.credentialName, table.host] }),
    index('idx_credential_host_bindings_lookup').on(table.workspaceId, table.credentialName),
  ],
);
