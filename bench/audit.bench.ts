/*
 * Measures the verification of a long audit log and how much it blocks the event loop meanwhile. A
 * workspace database is created in a temporary folder and filled with 100,000 copies of one event.
 * Verification then runs on a snapshot while a monitor samples the loop's delay, which gives both
 * the total time and the longest stall. The database is closed before its folder is removed.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { monitorEventLoopDelay } from 'node:perf_hooks';
import {
  auditTrail,
  closeDb,
  getSqlite,
  openWorkspaceDatabase,
  verifyAuditChain,
  withDatabaseSnapshot,
  type AuditEvent,
} from '#main/db/index.ts';
import type { Figure } from './measuring.ts';

const EVENTS = 100_000;

const event: AuditEvent = {
  actorType: 'agent',
  actorId: 'c0a8012e-7d4e-4f4b-9c58-0e6f0f6f2b11',
  actorDisplay: 'Bookkeeper',
  onBehalfOfId: 'device:5b0c3f0e-52f7-4a77-8a5c-58f3f4f2b6aa',
  action: 'run.complete',
  outcome: 'success',
  objectType: 'run',
  objectId: '1f7e2f0a-33a4-4b63-8d7b-0b2f3c2ad9c4',
  objectName: 'Weekly invoices',
  runId: '1f7e2f0a-33a4-4b63-8d7b-0b2f3c2ad9c4',
  trigger: 'schedule',
  details: { playbookId: '0d3c7a52-0f51-4b0e-8a2f-6a4a6d6f7d10', steps: 12 },
};

/** How fast an audit log is verified, and for how long that keeps the rest of the process waiting. */
export async function run(): Promise<Figure[]> {
  const folder = mkdtempSync(join(tmpdir(), 'tavrin-bench-'));
  try {
    openWorkspaceDatabase(join(folder, 'workspace.db'), { appVersion: '1.0.0' });
    // The events are written in one transaction, so that filling the log does not need 100,000
    // commits.
    getSqlite().transaction(() => {
      for (let i = 0; i < EVENTS; i++) auditTrail.auditStrict('default', event);
    })();

    // Sampling every millisecond is fine enough to see stalls well below the limit of 50 ms.
    const delay = monitorEventLoopDelay({ resolution: 1 });
    delay.enable();
    const start = performance.now();
    const { checked } = await withDatabaseSnapshot((sqlite) => verifyAuditChain(sqlite, 'default'));
    const seconds = (performance.now() - start) / 1000;
    delay.disable();
    if (checked !== EVENTS) throw new Error(`Only ${checked} events were verified`);
    // The monitor counts in nanoseconds: a longest delay of 12,000,000 becomes 12 ms.
    return [
      { name: 'audit log: verify 100,000 events', value: seconds * 1000, unit: 'ms', limit: 1000 },
      {
        name: 'audit log: longest wait for other work meanwhile',
        value: delay.max / 1e6,
        unit: 'ms',
        limit: 50,
      },
    ];
  } finally {
    closeDb();
    rmSync(folder, { recursive: true, force: true });
  }
}
