import { setTimeout as delay } from 'node:timers/promises';
import {
  hasFoundNothing,
  publishFeed,
  reasonAgainstBriefing,
  SILENT_SUMMARY,
  summarizeRun,
  summaryOfRun,
} from '#main/feed/index.ts';
import { runMemory } from '#main/knowledge/index.ts';
import { holdOf } from '#main/lib/index.ts';
import { createLogger } from '#main/log/index.ts';
import { withinBudget } from '#main/models/index.ts';
import type { RunSummary } from '#shared/feed/index.ts';
import { isRecord } from '#shared/isRecord.ts';
import { hasHeldBack, type RunStatus } from '#shared/schemas/runStatus.ts';
import { unreadIn } from '../checks/unreadSources.ts';
import type { PreparedPlaybook } from '../loop/preparedPlaybook.ts';
import { mayHaveActed } from '../recovery/mayHaveActed.ts';
import { readRun, type RunRow } from '../runs.ts';
import { runStatus } from '../stateMachine.ts';
import { causeInLastRuns } from '../triggers/holds/causes.ts';
import { readHook } from '../triggers/hooks/hookRows.ts';
import { autoSaveArtifact, fileRunDocuments } from './autoSaveArtifact.ts';
import { decideRunOutputDocument } from '#main/tools/index.ts';
import { runHosts } from '../hosts.ts';
import { callAllDone, NOT_ALL_DONE } from './notAllDone.ts';
import { runOutputBaseName } from './runOutputNames.ts';
import { storeRunQuality } from './runQuality.ts';

const FIRST_DELAY_MS = 5000;

export interface EndedRun {
  run: RunRow;
  playbook: PreparedPlaybook;
  status: RunStatus;
  /** The final answer. */
  content: string;
  roomScoped: boolean;
  /** It has read or done something. A reminder has not, and teaches nothing. */
  hasWorked: boolean;
}

/** Makes the lasting things of a run that has its answer. The run does not wait for them and can't fail by them. */
export function afterRun({ run, playbook, status, content, roomScoped, hasWorked }: EndedRun): void {
  // A rehearsal leaves no document, card or memory.
  if (run.mode === 'rehearsal') return;
  const hasFound = hasWorked && !hasFoundNothing(run.id, content);
  const { save } = decideRunOutputDocument({ roomScoped, runInputs: run.inputs, playbook });
  if (save) {
    // Of work in plain words that has only read, such as for a price, a single line is the whole result.
    const isResult = hasFound && status === 'completed' && !playbook.planData && !mayHaveActed(run);
    autoSaveArtifact(run.id, run.workspaceId, runOutputBaseName(run), content, isResult);
    fileRunDocuments(run.id, playbook.outputDestination?.target);
  }
  // A look that found nothing new teaches nothing either.
  const lesson = hasFound ? content : '';
  // In a turn of its own: many runs may end together.
  setImmediate(() => {
    void retryFireAndForget(() => report(run, playbook, content, status), 'Run summary');
    void retryFireAndForget(() => remember(run, status, lesson), 'Run memory');
  });
}

const log = createLogger('run-follow-up');

/** For work that a run does not wait for. Never fails. */
async function retryFireAndForget(fn: () => Promise<unknown>, label: string, maxRetries = 2): Promise<void> {
  for (let attempt = 0; ; attempt++) {
    try {
      await fn();
      return;
    } catch (err) {
      if (attempt >= maxRetries) {
        log.warn({ err }, `${label} failed after ${attempt + 1} attempts (giving up)`);
        return;
      }
      const delayMs = FIRST_DELAY_MS * 2 ** attempt;
      log.debug({ err }, `${label} failed, retrying in ${delayMs}ms`);
      await delay(delayMs, undefined, { ref: false });
    }
  }
}

async function report(
  run: RunRow,
  playbook: PreparedPlaybook,
  content: string,
  status: RunStatus,
): Promise<void> {
  const { id: runId, workspaceId, playbookId } = run;
  if (isCardQuestion(run)) return;
  const playbookName = run.playbookName || run.taskTitle || '';
  const outputs = [content];
  const finished = { runId, workspaceId, playbookName, outputs };
  // A room's interview is talk, and what a search for bids collects is told once, by the search.
  const isPart = run.inputs.roomRequestKind === 'setup' || runHosts.settlement(run) !== null;
  // Home's card and the run's summary come of one question.
  const isUnfinished = status === 'completed_with_errors' && !isPart;
  // A model that knows only the answer may call a run done that is not, and no model is asked beyond the budget.
  const isInOwnWords = isUnfinished || !withinBudget(workspaceId);
  const summary = isPart
    ? SILENT_SUMMARY
    : (summaryOfRun(finished) ?? (isInOwnWords ? firstLines(content) : undefined));
  const ended = readRun(runId) ?? run;
  const { error } = ended;
  // What waits for the owner's yes has a card of its own.
  const isHeldBack = hasHeldBack(ended);
  const fellShort = isUnfinished && !isHeldBack;
  const known =
    isUnfinished && summary
      ? unfinished(summary, { playbookName, content, reason: isHeldBack ? undefined : (error ?? '') })
      : summary;
  const briefing = { ...finished, playbookId, runSummary: known };
  const isTold =
    !isPart &&
    !(fellShort && isMadeUpFor(run) && !hasNewsOfRest(ended, content) && !goesOnWithout(ended)) &&
    reachesFeed(run, playbook) &&
    !reasonAgainstBriefing(briefing);
  if (status === 'completed') callAllDone(runId);
  if (isTold) await publishFeed(briefing);
  // Whoever was asked for the card has summed the run up too. Without an answer, its first words tell what it has found.
  const own = isTold && !known && !summaryOfRun(finished) ? firstLines(content) : undefined;
  if (own) await publishFeed({ ...briefing, runSummary: own });
  const preauthored = known ?? own;
  if (preauthored || !isTold) await summarizeRun({ ...finished, preauthored });
}

/** Home has a card for what holds the schedule, which does what this run has missed once that has gone. */
function isMadeUpFor({ triggeredBy, startTime }: RunRow): boolean {
  const held = triggeredBy ? holdOf({ kind: 'hook', workId: triggeredBy }) : undefined;
  return held !== undefined && held.cause !== 'failures' && held.since <= startTime;
}

/** It has found something where it could read, and no later run looks there for it again. */
const hasNewsOfRest = (run: RunRow, content: string): boolean =>
  Object.keys(unreadIn(run)).length > 0 && !hasFoundNothing(run.id, content);

/** The job goes on meanwhile, and each of its runs tells what it has found and what it could not read. */
function goesOnWithout(run: RunRow): boolean {
  const hook = run.triggeredBy ? readHook(run.triggeredBy) : undefined;
  return hook !== undefined && Object.keys(unreadIn(run)).length > 0 && !causeInLastRuns(hook);
}

const MAX_HEADLINE = 80;

/** An agent may call a source that it could not read "nothing new", and a mail that was held back "sent". */
function unfinished(
  summary: RunSummary,
  { playbookName, content, reason }: { playbookName: string; content: string; reason: string | undefined },
): RunSummary {
  // The card of what was held back says why.
  if (summary.silent && reason === undefined) return summary;
  const isAlarm = summary.severity === 'critical';
  // A finding, such as "Mr Abbott must not ride", keeps its beginning and its end: either may turn it round.
  const marked = `${summary.headline}${NOT_ALL_DONE.headline}`;
  // Behind a question the mark would read as its answer.
  const isMarked = !isAlarm && !summary.headline.endsWith('?') && marked.length <= MAX_HEADLINE;
  const headline = isMarked ? marked : summary.headline;
  const notDone = [isMarked ? '' : NOT_ALL_DONE.teaser, reason];
  const told = isAlarm ? [summary.teaser, ...notDone] : [...notDone, summary.teaser];
  const teaser = (summary.silent ? [reason, ...plainLines(content)] : told).filter(Boolean).join(' ');
  const more = reason === undefined ? 'The rest waits for you.' : 'See the run for what went wrong.';
  return {
    headline: (summary.silent ? `Not done: ${playbookName}` : headline).slice(0, MAX_HEADLINE).toWellFormed(),
    teaser: (teaser || more).slice(0, 280).toWellFormed(),
    highlights: summary.highlights,
    silent: false,
    kind: summary.silent ? 'insight' : summary.kind,
    severity: isAlarm ? 'critical' : 'warning',
  };
}

const MARKUP = /^[\s#>*+-]+|\*\*|`/g;

const plainLines = (content: string): string[] =>
  content.split('\n').flatMap((line) => line.replaceAll(MARKUP, '').trim() || []);

/** What a run has found, in its own first words. */
function firstLines(content: string): RunSummary | undefined {
  const [headline, ...rest] = plainLines(content);
  if (!headline) return undefined;
  const teaser = (headline.length > 80 ? [headline, ...rest] : rest).join(' ');
  return {
    headline: headline.slice(0, 80).toWellFormed(),
    teaser: teaser.slice(0, 280).toWellFormed(),
    highlights: [],
    silent: false,
    kind: 'brief',
  };
}

const isCardQuestion = ({ inputs }: RunRow): boolean => typeof inputs.cardQuestion === 'string';

/** Replies and answers are read where they were asked for: as news of its own, one would push down its card. */
export const reachesFeed = (run: RunRow, { requirementsSnapshotJson }: PreparedPlaybook): boolean =>
  !isCardQuestion(run) &&
  !run.inputs.replyContext &&
  typeof run.inputs.roomRequestId !== 'string' &&
  !(isRecord(requirementsSnapshotJson) && requirementsSnapshotJson.surfaceToPulse === false);

/** The score weighs what was remembered, so it comes last. */
async function remember({ id: runId, playbookId, workspaceId }: RunRow, status: RunStatus, content: string) {
  try {
    if (playbookId) {
      await runMemory.summarizeRunCompletion({ runId, playbookId, workspaceId, resultContent: content });
    }
  } finally {
    // The owner may have started it again meanwhile.
    if (runStatus(runId) === status) storeRunQuality(runId, status);
  }
}
