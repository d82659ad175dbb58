/** Starts the day's search, and turns any search of the pilot that has ended into mail. */
import { getDb, timestamp } from '#main/db/index.ts';
import { readRun } from '#main/engine/index.ts';
import { createLogger } from '#main/log/index.ts';
import { signInRequired } from '#main/models/index.ts';
import { PUBLIC_WEB_SOURCE, type PilotScanState, type SearchOrigin } from '#shared/rfp/index.ts';
import { startRfpScan } from '../scans/admission.ts';
import { isReached } from '../scans/results/summary.ts';
import { FIXABLE_REASONS, rfpScanGroup } from '../scans/scanGroups.ts';
import { receiptsOf, tasksOfScan } from '../scans/scanRows.ts';
import { clockTime, dailySearchAt } from './clock.ts';
import { createPilotDigest } from './digests/digests.ts';
import { replySearchResults } from './digests/searchReplies.ts';
import { digestFailedNotice, noteQuietDays, scanFailedNotice, searchResultsFailedNotice } from './notices.ts';
import { findConversation, localTime, requirePilot, updatePilot, type Pilot } from './pilotRows.ts';
import { plainSourceProblem } from './plainWords.ts';
import { enqueueEmail } from './sending/enqueueEmail.ts';
import { replyBinding } from './sending/replyBinding.ts';

const log = createLogger('rfp-email');

const RFP_EMAIL_SCAN_RETRY_MS = 2 * 3_600_000;

type ScanGroup = ReturnType<typeof rfpScanGroup>;

/** Answers its clock time; null when it would fall after the day of the search. */
function planRetry({ id, config: { timezone } }: Pilot, day: string | null): string | null {
  // A search that fails at 8:00 AM gets 10:00 AM. One that fails at 10:30 PM would come at 12:30
  // AM on the next day, so nothing is written and the answer is null.
  const at = Date.now() + RFP_EMAIL_SCAN_RETRY_MS;
  if (localTime(timezone, at).day !== day) return null;
  updatePilot(id, { scanRetryAt: timestamp(at) });
  return clockTime(timezone, at);
}

/**
 * Claims the day first and starts the search second. A start that fails gets one more try, planned
 * through `scanRetryAt`.
 */
export async function admitDailyScan(pilot: Pilot): Promise<void> {
  const { id: pilotId, workspaceId } = pilot;
  // A search that is due on a day already admitted is the second try, hence the name `retry`.
  const { day, due, admitted: retry } = dailySearchAt(pilot);
  // The pilot's row holds one search at a time, so a search in progress puts this one off.
  // Returning here leaves the day unclaimed.
  if (!due || pilot.scanState || signInRequired()) return;
  // First, so that no later cycle starts the day's search again, whatever becomes of this one.
  updatePilot(pilotId, { lastDigestDay: day, scanRetryAt: null });
  try {
    const startedAt = timestamp();
    // The suffix gives the second try a request key of its own, different from the one that
    // failed.
    const { scanId, groupId, runIds, errors } = await startRfpScan(workspaceId, {
      requestKey: `rfp-email-daily:${pilotId}:${day}${retry ? ':retry' : ''}`,
      scheduledBy: `rfp-email:${pilotId}`,
    });
    // Errors alone do not stop the search: if something started, they are kept in `scanState` and
    // reach the reader as part of the coverage.
    if (!scanId && runIds.length === 0) throw new Error(errors.join('; ') || 'No RFP scout could start');
    // A mail may have asked for a search meanwhile.
    const asked = requirePilot(pilotId).scanState;
    // The order matters. An earlier request keeps its `startedAt` and `origins`, while the group,
    // the errors and `daily` come from the search just started. Without a request, `asked` is null
    // and adds nothing.
    const scanState = { startedAt, ...asked, groupId, errors, daily: true, ...(retry && { retry }) };
    updatePilot(pilotId, { scanState });
  } catch (err) {
    log.warn({ err, pilotId, day, retry }, "Today's RFP email search could not start");
    // The second failure is only logged: the owner has had the notice of the first, and no third
    // try is planned.
    if (retry) return;
    const notice = scanFailedNotice(err, planRetry(pilot, day));
    enqueueEmail(pilot, { key: `scan-failed:${day}`, kind: 'notice', ...notice });
  }
}

/**
 * In the order of their first appearance. A source ran when any of its runs reached it: a collector also completes
 * when its source is down.
 */
function searchSources({ managedReport: report, runs }: ScanGroup) {
  // A managed search is described by its tasks. Without a report, or when the report has no tasks,
  // the runs stand in for them.
  const tasks = report ? tasksOfScan(report.scanId) : [];
  const attempts = tasks.length
    ? tasks.map((task) => {
        const receipts = receiptsOf(task);
        // Codes that are not in `FIXABLE_REASONS` drop out. The first one that is there wins over
        // the error text, because it names something that the owner can put right.
        const [refusal] = receipts.flatMap(({ reasonCode = '' }) => FIXABLE_REASONS.get(reasonCode) ?? []);
        // Joins the task's own error and that of its run, leaving out whichever is missing.
        const error = [task.error, task.runId && readRun(task.runId)?.error].filter(Boolean).join(' ');
        return {
          label: task.expectedSources.includes(PUBLIC_WEB_SOURCE)
            ? 'public web'
            : { federal: 'federal', sled: 'state and local' }[task.channel],
          ran: receipts.some(isReached),
          problem: refusal ?? plainSourceProblem(error),
        };
      })
    : runs.map(({ label, status, error }) => ({
        label: label ?? 'a source',
        ran: status === 'completed',
        problem: plainSourceProblem(error ?? ''),
      }));
  return [...Map.groupBy(attempts, ({ label }) => label)].map(([label, same]) => {
    // One success is enough for a label: if one of two federal tasks reached its source, federal
    // ran and has no problem. If neither did, the problem of the first is told.
    const ran = same.some((attempt) => attempt.ran);
    return { label, ran, problem: ran ? null : same[0]?.problem };
  });
}

/** One transaction: the search is forgotten only together with the mail that it causes. */
export function finishScan(pilot: Pilot): void {
  const { scanState: scan, workspaceId } = pilot;
  if (!scan) return;
  // An error that escapes from here undoes the clearing of `scanState` as well, so the next cycle
  // tries again.
  getDb().transaction(() => {
    let group: ScanGroup;
    try {
      group = rfpScanGroup(workspaceId, scan.groupId);
      // It would never finish, and no other search could start.
      if (!group.managedReport && group.runs.length === 0) throw new Error('The search no longer exists.');
    } catch (err) {
      log.warn({ err, pilotId: pilot.id }, 'RFP email search result could not be read');
      updatePilot(pilot.id, { scanState: null });
      // The owner is told even when the search was not the daily one, and then everyone who asked
      // for it gets a notice too.
      noteDigestFailed(pilot, scan, err);
      for (const origin of scan.origins ?? []) noteReplyFailed(pilot, scan, origin, err);
      return;
    }
    // Leaves `scanState` in place, and a later cycle looks again.
    if (!group.finished) return;
    updatePilot(pilot.id, { scanState: null });
    mailResults(pilot, scan, group);
  });
}

/**
 * Writes the digest and the replies from the same findings. Each mail is made in its own try, so
 * one that fails becomes a notice and does not hold up the others.
 */
function mailResults(pilot: Pilot, scan: PilotScanState, group: ScanGroup): void {
  const { groupId, startedAt, origins = [] } = scan;
  const sources = searchSources(group);
  const checked = sources.filter(({ ran }) => ran).map(({ label }) => label);
  // A search without known sources counts as done. With three sources of which none was reached,
  // it does not.
  const searched = sources.length === 0 || checked.length > 0;
  // Without this, a search whose finds could not be judged would read as one that found nothing.
  const { lifecycle, counts } = group.managedReport ?? {};
  const isUnfinished =
    lifecycle === 'failed' ||
    lifecycle === 'cancelled' ||
    Boolean(counts?.unprocessed || counts?.publication_failed);
  // Lists just what went wrong, for example "federal: its API key was refused", and is empty when
  // nothing did. The remark on unassessed finds needs a source that ran, since otherwise there was
  // nothing to assess.
  const coverage = [
    ...scan.errors,
    ...sources.filter(({ ran }) => !ran).map(({ label, problem }) => `${label}: ${problem}`),
    ...group.sourceProblems.map(({ label, reason }) => `${label}: ${reason}`),
    ...(searched && isUnfinished ? ["I couldn't assess everything that the search found"] : []),
  ].join('; ');

  // A daily search that also took up a request has `origins` too, and causes both a digest and
  // replies.
  if (scan.daily) {
    // Plans a retry only when no source was reached and this was not the retry itself.
    // `lastDigestDay` is the day that admission claimed, so a search that ends after midnight gets
    // none.
    const retryAt = searched || scan.retry ? null : planRetry(pilot, pilot.lastDigestDay);
    try {
      const sent = createPilotDigest(pilot.id, `scan:${groupId}`, coverage, { searched, retryAt, checked });
      // No digest was made, so the quiet day is noted, with the sources that were checked. Owners
      // with another cadence do not expect mail each day.
      if (!sent && pilot.config.digestCadence === 'daily') noteQuietDays(pilot, checked);
    } catch (err) {
      log.warn({ err, pilotId: pilot.id }, 'An RFP digest could not be made');
      noteDigestFailed(pilot, scan, err);
    }
  }
  for (const origin of origins) {
    try {
      replySearchResults(pilot.id, origin, { groupId, startedAt, sources: checked, coverage, searched });
    } catch (err) {
      log.warn({ err, pilotId: pilot.id }, 'A search could not be answered');
      noteReplyFailed(pilot, scan, origin, err);
    }
  }
}

function noteDigestFailed(pilot: Pilot, { groupId }: PilotScanState, err: unknown): void {
  enqueueEmail(pilot, { key: `digest-failed:${groupId}`, kind: 'notice', ...digestFailedNotice(err) });
}

function noteReplyFailed(
  pilot: Pilot,
  { groupId }: PilotScanState,
  origin: SearchOrigin,
  err: unknown,
): void {
  const { conversationId, messageId } = origin;
  const conversation = findConversation(pilot.id, conversationId);
  // Without its conversation there is no thread or subject to answer with, so this requester gets
  // no notice.
  if (!conversation) return;
  let thread = {};
  try {
    thread = replyBinding(conversationId, messageId);
  } catch {
    // That may be what failed. The notice then opens a thread of its own.
  }
  // The key joins search and conversation, so two requests from the same conversation share it.
  // `thread` comes last, so its fields win over those above; when the binding failed it is empty.
  enqueueEmail(pilot, {
    key: `search-failed:${groupId}:${conversationId}`,
    kind: 'notice',
    conversationId,
    subject: conversation.subject,
    text: searchResultsFailedNotice(err),
    ...thread,
  });
}
