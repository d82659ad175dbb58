/*
 * Streams four kinds of records from the database into files of their own, and feeds one shared
 * SHA-256 hash with the same text on the way. The chain is then verified, and the result goes with
 * counts, digest and completeness into a manifest, from which the summary page is made. The
 * writers must run one after the other, since the hash depends on the order of its input. Manifest
 * and summary come last because they need the finished digest.
 */
import { createHash, type Hash } from 'node:crypto';
import { mkdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { Database } from 'better-sqlite3';
import { timestamp } from '../../timestamp.ts';
import { unrecordedComplianceCount, unrecordedOperationalCount } from '../../unrecordedEvents.ts';
import { getAuditAppVersion } from '../chain/recordAuditEvent.ts';
import { verifyAuditChain, type ChainVerification } from '../chain/verifyAuditChain.ts';
import {
  auditEventsOf,
  repairEventsOf,
  runCommandsOf,
  runsOf,
  type ExportPeriod,
  type Rows,
} from './exportRows.ts';
import { renderSummary } from './renderSummary.ts';

const BUNDLE_FORMAT_VERSION = 1;

export interface ExportManifest {
  formatVersion: number;
  workspaceId: string;
  range: { from: string; to: string };
  exportedAt: string;
  appVersion: string;
  counts: { auditEvents: number; runs: number; approvals: number; repairEvents: number };
  chain: ChainVerification;
  digest: string;
  signed: false;
  signedReason: string;
  unrecordedComplianceActions: number;
  unrecordedOperationalEvents: number;
  /** Whether every action that needs a record has one, and none was changed. */
  completeness: 'complete' | 'incomplete';
}

/**
 * Writes what happened in a period as a folder of evidence. `sqlite` holds a snapshot, so that all files
 * tell of the same moment.
 */
export async function writeExportFolder(
  sqlite: Database,
  period: ExportPeriod,
  folder: string,
): Promise<ExportManifest> {
  await mkdir(folder, { recursive: true });
  const digest = createHash('sha256');
  const inFolder = (name: string) => join(folder, name);
  // The order of these properties is the order in which the digest takes in the files. Running the
  // writers in parallel would mix their updates and make the digest differ from one export to the
  // next.
  const counts = {
    auditEvents: await writeEvents(inFolder('audit-events.jsonl'), auditEventsOf(sqlite, period), digest),
    runs: await writeList(inFolder('runs.json'), runsOf(sqlite, period), digest),
    approvals: await writeList(inFolder('approvals.json'), runCommandsOf(sqlite, period), digest),
    repairEvents: await writeList(inFolder('repair-events.json'), repairEventsOf(sqlite, period), digest),
  };
  const chain = await verifyAuditChain(sqlite, period.workspaceId);
  // Read once, so that the number in the manifest and the verdict on completeness cannot disagree.
  const unrecordedComplianceActions = unrecordedComplianceCount();
  const manifest: ExportManifest = {
    formatVersion: BUNDLE_FORMAT_VERSION,
    workspaceId: period.workspaceId,
    range: { from: period.from, to: period.to },
    exportedAt: timestamp(),
    appVersion: getAuditAppVersion(),
    counts,
    chain,
    digest: digest.digest('hex'),
    signed: false,
    signedReason:
      'Bundle signing is not enabled in this version. Verify integrity via the chain result and digest.',
    unrecordedComplianceActions,
    unrecordedOperationalEvents: unrecordedOperationalCount(),
    completeness: unrecordedComplianceActions === 0 && chain.ok ? 'complete' : 'incomplete',
  };
  // Neither this file nor the summary is part of the digest, which was closed when the manifest
  // was built. When an earlier step throws, this call writes neither.
  await writeFile(inFolder('manifest.json'), JSON.stringify(manifest, null, 2));
  await writeFile(inFolder('summary.md'), renderSummary(manifest));
  return manifest;
}

/** One event a line. Exports are left out of the digest, or each would change that of the next. */
async function writeEvents(
  path: string,
  events: AsyncIterable<Record<string, unknown>[]>,
  digest: Hash,
): Promise<number> {
  // Grows while `writeFile` draws on the generator, so it is final only after that call has been
  // awaited. Events left out of the digest are still written and counted.
  let count = 0;
  async function* lines() {
    for await (const portion of events) {
      let text = '';
      for (const event of portion) {
        const line = `${JSON.stringify(event)}\n`;
        if (event.action !== 'log.export') digest.update(line);
        text += line;
        count++;
      }
      yield text;
    }
  }
  await writeFile(path, lines());
  return count;
}

/** The text that `JSON.stringify` makes of the whole list, without holding it. */
async function writeList(path: string, rows: Rows, digest: Hash): Promise<number> {
  let count = 0;
  async function* pieces() {
    for await (const portion of rows) {
      // Cuts the opening bracket and the closing line off a portion. For [1, 2] and then [3], the
      // pieces are "[\n  1,\n  2", ",\n  3" and "\n]", which together are the text of [1, 2, 3]. A
      // portion must hold at least one row, as `count` tells whether the bracket has been opened.
      const items = JSON.stringify(portion, null, 2).slice('['.length, -'\n]'.length);
      yield `${count === 0 ? '[' : ','}${items}`;
      count += portion.length;
    }
    yield count === 0 ? '[]' : '\n]';
  }
  // The hash sees the bytes in order and not where they were split, so the size of the portions
  // does not change the digest.
  async function* digested() {
    for await (const piece of pieces()) {
      digest.update(piece);
      yield piece;
    }
  }
  await writeFile(path, digested());
  return count;
}
