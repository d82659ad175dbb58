import type { Database } from 'better-sqlite3';
import { createLogger } from '#main/log/index.ts';

const log = createLogger('audit-retention');

/**
 * How much the audit log takes up, in megabytes with two decimals; null when that cannot be found out.
 * Pages that a purge has freed do not count: the file keeps them for the next events.
 */
export function auditDbSizeMb(sqlite: Database): number | null {
  try {
    const read = (pragma: string) => sqlite.pragma(`audit.${pragma}`, { simple: true }) as number;
    const bytes = (read('page_count') - read('freelist_count')) * read('page_size');
    return Math.round(bytes / 10_000) / 100;
  } catch (err) {
    log.warn({ err }, 'The size of the audit log could not be measured');
    return null;
  }
}
