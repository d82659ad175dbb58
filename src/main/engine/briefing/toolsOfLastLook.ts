import { isDeepStrictEqual } from 'node:util';
import { and, gt, inArray } from 'drizzle-orm';
import type { ConnectionEventType } from '#main/connections/index.ts';
import { auditLog, getDb } from '#main/db/index.ts';
import { hasFoundNothing } from '#main/feed/index.ts';
import { lastingFacts } from '#main/knowledge/index.ts';
import { bareToolName } from '#shared/toolNames.ts';
import { lastRunThatRead } from '../checks/lastCompleteRun.ts';
import { resultsOfWork } from '../checks/runShortfall.ts';
import { readPreparedPlaybook } from '../loop/preparedPlaybook.ts';
import { readStepEvents } from '../loop/stepRow.ts';
import type { RunRow } from '../runs.ts';
import { readableAgain } from './sinceLastRun.ts';

/**
 * The tools with which standing work has last found nothing new, by their bare names, so that those of a second mailbox
 * come along. Undefined when it has found something, or may have to look elsewhere now. A job that looks every quarter
 * of an hour would else be shown all tools 96 times a day.
 */
export function toolsOfLastLook(run: RunRow): string[] | undefined {
  const { playbookId, triggerKind, startTime } = run;
  if (!playbookId || triggerKind !== 'schedule' || run.mode === 'rehearsal') return undefined;
  // What goes on, after its owner's yes for example, may need what it has used until then.
  if (readStepEvents(run.id).length > 0) return undefined;
  const last = lastRunThatRead(playbookId, startTime);
  if (!last || !hasFoundNothing(last.id, '') || isOtherWork(run, last)) return undefined;
  const used = new Set(resultsOfWork(readStepEvents(last.id)).map(({ tool }) => bareToolName(tool)));
  // In an order of its own, so that the questions of all looks begin alike.
  return used.size > 0 ? [...used].toSorted() : undefined;
}

/** Whether the owner has changed since then what the work is, what he has told of it, or where there is to look. */
const isOtherWork = (run: RunRow, last: RunRow): boolean =>
  run.agentId !== last.agentId ||
  !isDeepStrictEqual(readPreparedPlaybook(run), readPreparedPlaybook(last)) ||
  readableAgain(last).length > 0 ||
  hasSignedInSince(last.startTime) ||
  (lastingFacts(run.workspaceId)[0]?.createdAt ?? '') > last.startTime;

const SIGN_INS: ConnectionEventType[] = ['install', 'connect'];

const hasSignedInSince = (time: string): boolean =>
  getDb()
    .select({ id: auditLog.id })
    .from(auditLog)
    .where(and(inArray(auditLog.eventType, SIGN_INS), gt(auditLog.createdAt, time)))
    .get() !== undefined;
