import type { Database } from 'better-sqlite3';
import { z } from 'zod';
import { readEvents } from './readEvents.ts';
import { computeRowHash, GENESIS_PREV_HASH, HASHED_COLUMNS, toHex } from './rowHash.ts';

export interface ChainVerification {
  ok: boolean;
  /** How many events were found to be as they were written. */
  checked: number;
  /** The first `seq` that is missing although no purge removed it. */
  gapAt?: number;
  /** The `seq` of the first event that is not as it was written. */
  brokenAt?: number;
  /** The last `seq` that a purge removed. */
  truncatedAt?: number;
}

/** What a purge records about the place where it cut the chain. */
const Checkpoint = z.object({ truncatedThroughSeq: z.number(), lastHashBeforeTruncation: z.string() });

const PREV_HASH = HASHED_COLUMNS.indexOf('prev_hash');

/** Checks every event of a workspace against its hash and the one before it, in constant memory. */
export async function verifyAuditChain(sqlite: Database, workspaceId: string): Promise<ChainVerification> {
  const checkpoints = readCheckpoints(sqlite, workspaceId);
  let checked = 0;
  let expectedSeq: number | undefined;
  let expectedPrevious: string | undefined;

  for await (const events of readEvents(sqlite, workspaceId)) {
    for (const { seq, values, hash } of events) {
      if (seq !== expectedSeq) {
        const checkpoint = checkpoints.get(seq - 1);
        if (expectedSeq === undefined) expectedPrevious = seq === 1 ? toHex(GENESIS_PREV_HASH) : checkpoint;
        else if (checkpoint === undefined) return { ok: false, checked, gapAt: expectedSeq };
        else expectedPrevious = checkpoint;
      }
      const previous = toHex(values[PREV_HASH] as Uint8Array);
      const ownHash = toHex(hash);
      const linked = expectedPrevious === undefined || previous === expectedPrevious;
      if (!linked || computeRowHash(values) !== ownHash) return { ok: false, checked, brokenAt: seq };
      checked++;
      expectedPrevious = ownHash;
      expectedSeq = seq + 1;
    }
  }
  return checked > 0 && checkpoints.size > 0
    ? { ok: true, checked, truncatedAt: Math.max(...checkpoints.keys()) }
    : { ok: true, checked };
}

function readCheckpoints(sqlite: Database, workspaceId: string): Map<number, string> {
  const purges = sqlite
    .prepare<[string], string | null>(
      `SELECT details FROM audit.audit_events WHERE workspace_id = ? AND action = 'data.purge' ORDER BY seq`,
    )
    .pluck();
  const checkpoints = new Map<number, string>();
  for (const details of purges.all(workspaceId)) {
    const checkpoint = parseCheckpoint(details);
    if (checkpoint) checkpoints.set(checkpoint.truncatedThroughSeq, checkpoint.lastHashBeforeTruncation);
  }
  return checkpoints;
}

function parseCheckpoint(details: string | null): z.infer<typeof Checkpoint> | undefined {
  try {
    return Checkpoint.parse(JSON.parse(details ?? ''));
  } catch {
    return undefined; // Without a readable one, the gap behind it is reported.
  }
}
