/*
 * Tells drizzle-kit where the SQLite tables are defined and where migrations go.
 */
import { defineConfig } from 'drizzle-kit';

export default defineConfig({
  dialect: 'sqlite',
  schema: './src/main/db/tables/all.ts',
  out: './src/main/db/migrations',
});
