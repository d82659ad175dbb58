/*
 * Steps in before a model call of long-running work and, when recent tool calls look unproductive,
 * asks a second model whether the work still converges. The hook first checks the kind of task,
 * the iteration number and the share of failed or repeated calls, so the model is asked last.
 * judgeIteration turns the counts into one prompt and gets back a verdict or the reason for having
 * none. Two of the three verdicts become a notice to the working agent; a skipped judge leaves the
 * turn as it was.
 */
import { z } from 'zod';
import { summarizeRunEvidence, type RunEvidenceSummary } from '#main/tools/index.ts';
import { rfpCollection } from '#main/contracts/rfpCollection.ts';
import { TAVRIN_PRIVATE } from '#shared/schemas/modelModes.ts';
import type { TurnHooks } from '../../turn/hooks.ts';
import { runJudgeLLM, type SkippedJudge } from '../runJudgeLLM.ts';
import { countRecentCalls, mayGoInCircles, type RecentCalls } from './recentCalls.ts';

const MAX_BRIEFING_CHARS = 1500;
const MAX_FAILURES = 5;
const MAX_REASON_CHARS = 120;
const MAX_ANSWER_TOKENS = 400;

/**
 * An answer with another verdict word does not fit, and the caller gets a skipped judge instead.
 * The three words must stay the same as in SYSTEM_PROMPT and in the switch of
 * renderIterationJudgeNudge, which takes a plain string and so gets no help from the type checker.
 */
const VerdictSchema = z.object({
  verdict: z.enum(['continue', 'checkpoint_replan', 'declare_degraded']),
  reason: z.string(),
});

const FIRST_AFTER_ITERATIONS = 12;
const EVERY_ITERATIONS = 8;

type Verdict = z.infer<typeof VerdictSchema>['verdict'];

const SYSTEM_PROMPT = `You watch an agent that works on a briefing with tools. From the briefing and the counts of its tool results, judge
whether it is getting closer to an answer. Structural results hold records, raw results hold pages and texts.
Work on a list makes calls for each item, and some items fail: that is progress as long as the calls differ.
Verdicts:
- "continue": it makes progress, or it is too early to tell. Choose this when in doubt.
- "checkpoint_replan": it makes many calls without getting closer; another plan could still succeed.
- "declare_degraded": what it needs cannot be had with its tools; going on would only cost time.
Answer with one JSON object and nothing else: {"verdict": "...", "reason": "one short sentence"}`;

export interface IterationJudgeInput {
  workspaceId: string;
  runId?: string | undefined;
  modelOverride?: string | undefined;
  briefing: string;
  iterations: number;
  evidence: RunEvidenceSummary;
  recent?: RecentCalls;
  rfpMilestones?: { artifact: string; complete: boolean } | null;
  signal?: AbortSignal;
}

export type IterationVerdict =
  | { ran: true; verdict: Verdict; reason: string; judgeModel: string }
  | SkippedJudge;

export function buildUserMessage({
  briefing,
  iterations,
  evidence,
  recent,
  rfpMilestones,
}: IterationJudgeInput): string {
  const { totalToolCalls, structuralResults, rawResults, unknownResults, failedResults, deniedResults } =
    evidence;
  const lines = [
    'BRIEFING:',
    briefing.slice(0, MAX_BRIEFING_CHARS),
    '',
    `ITERATIONS COMPLETED: ${iterations}`,
    '',
    'TOOL-CALL EVIDENCE SO FAR:',
    `  total=${totalToolCalls} structural=${structuralResults} raw=${rawResults} unknown=${unknownResults} ` +
      `failed=${failedResults} denied=${deniedResults}`,
  ];
  if (recent) {
    const { total, failed, repeated } = recent;
    lines.push(`  of the last ${total} calls ${failed} failed and ${repeated} repeated an earlier one`);
  }
  if (rfpMilestones) {
    lines.push(
      '',
      'DURABLE RFP MILESTONES:',
      rfpMilestones.artifact,
      'Saved result receipts satisfy delivery. Do not request a digest when no candidates qualify. ' +
        'Coverage limitations remain separate from completion.',
    );
  }
  // Missing milestones count as not complete, so ordinary work shows its failures. Complete ones
  // hide this list, though the failed count above still tells of them.
  if (!rfpMilestones?.complete && evidence.recentFailures.length > 0) {
    const failures = evidence.recentFailures
      .slice(-MAX_FAILURES)
      .map(({ tool, reason }) => `  - ${tool}${reason ? `: ${reason.slice(0, MAX_REASON_CHARS)}` : ''}`);
    lines.push('', 'RECENT FAILURES:', ...failures);
  }
  return [...lines, '', 'Return the JSON envelope now.'].join('\n');
}

/** Whether a long piece of work still gets anywhere. */
export async function judgeIteration(input: IterationJudgeInput): Promise<IterationVerdict> {
  const { workspaceId, runId, modelOverride, signal } = input;
  const result = await runJudgeLLM({
    workspaceId,
    systemPrompt: SYSTEM_PROMPT,
    userMessage: buildUserMessage(input),
    schema: VerdictSchema,
    modelOverride,
    maxTokens: MAX_ANSWER_TOKENS,
    usage: { runId },
    logCtx: { workspaceId, runId },
    ...(signal && { signal }),
  });
  // The token counts are dropped here. A skipped judge is handed on unchanged, with its reason.
  return result.ran ? { ran: true, ...result.data, judgeModel: result.judgeModel } : result;
}

/** Empty for a verdict that the model need not hear of. */
export function renderIterationJudgeNudge(verdict: string, reason: string): string {
  switch (verdict) {
    case 'checkpoint_replan':
      return (
        '[System notice — Checkpoint] You have made many tool calls without clear convergence. Stop, re-read the ' +
        `briefing, and re-plan from there before the next tool call. (judge: ${reason})`
      );
    case 'declare_degraded':
      return (
        '[System notice — Degraded coverage] Upstream evidence is too thin to meet the briefing. Call ' +
        '`request_review` to surface the gap to the user instead of continuing to probe. ' +
        `(judge: ${reason})`
      );
    // Covers "continue" and every word not listed above. The hook sends nothing for an empty text.
    default:
      return '';
  }
}

/**
 * True at 12, 20, 28 and so on: at 20, (20 - 12) % 8 is 0, at 19 it is 7. The lower bound is
 * needed because 4 would pass the remainder test as well.
 */
const isDue = (iterations: number): boolean =>
  iterations >= FIRST_AFTER_ITERATIONS && (iterations - FIRST_AFTER_ITERATIONS) % EVERY_ITERATIONS === 0;

/** Has long work that may go in circles looked at from outside now and then. */
export const iterationJudge: TurnHooks = {
  name: 'iteration judge',
  async beforeModelCall({ task, trace, iterations, signal, notify }) {
    const isLongWork = task.type === 'playbook-step' || task.researchMode;
    if (!isLongWork || !isDue(iterations)) return;
    const recent = countRecentCalls(trace);
    // In a full window of 12 calls at least 7 must have failed or been repeated, since 6 * 2 is
    // not above 12. An empty trace ends here too, as 0 is not above 0. After that the next look
    // comes 8 iterations later.
    if (!mayGoInCircles(recent)) return;
    // No timeoutMs is passed along, so the default of runJudgeLLM applies while the turn waits.
    const result = await judgeIteration({
      workspaceId: task.workspaceId,
      runId: task.runId,
      modelOverride: task.private ? TAVRIN_PRIVATE : undefined,
      briefing: task.userMessage ?? '',
      iterations,
      evidence: summarizeRunEvidence(trace),
      recent,
      rfpMilestones: rfpCollection.milestones(task),
      signal,
    });
    const notice = result.ran ? renderIterationJudgeNudge(result.verdict, result.reason) : '';
    if (notice) notify(notice);
  },
};
