/*
 * Renders what one compile burst needs to know about a step as a single Markdown message. Small
 * formatters turn criteria, wiring, upstream outputs and earlier attempts into section bodies, and
 * the builder puts them under headings in a fixed order and drops a section whose body is empty.
 * The upstream outputs come from the database through a separate lookup, whose map the caller
 * passes in, so the rendering itself reads nothing. Caps shorten the longer texts and lists, and
 * the lists say how many entries were left out.
 */
import { eq } from 'drizzle-orm';
import { getDb, workflowRuns } from '#main/db/index.ts';
import { isVacuous } from '#main/oversight/index.ts';
import { stableJson } from '#shared/canonicalJson.ts';
import type { AuthoringSession } from '#shared/schemas/authoringSession.ts';
import type { CompileStepAttempt } from '#shared/schemas/compileSession.ts';
import type { PhysicalStep } from '#shared/schemas/physicalStep.ts';
import { normalizeCriterion, type SuccessCriterion } from '#shared/schemas/successCriterion.ts';
import { listAttemptsForStep } from '../buildState/compileSessions.ts';
import { cut, log } from './buildRun.ts';

/**
 * The `_CAP` values count characters and the `_SHOWN` values count entries. `cut` adds its marker
 * after the cap, so an objective of 2500 characters gives its first 2000 and then the marker.
 */
const OBJECTIVE_CAP = 2000;
const GOAL_CAP = 1000;
const STATIC_INPUTS_CAP = 4000;
const UPSTREAM_STEPS_SHOWN = 5;
const UPSTREAM_OUTPUT_CAP = 3000;
const CRITERIA_SHOWN = 10;
const CRITERION_CAP = 300;
const ATTEMPTS_SHOWN = 3;

/** The run of a test has one output. */
export function loadRunOutputs(runId: string): unknown {
  // A failed read ends as a warning and undefined, the same answer as a run without outputs, so
  // the briefing can still be written without them.
  try {
    const { id, outputs } = workflowRuns;
    const run = getDb().select({ outputs }).from(workflowRuns).where(eq(id, runId)).get();
    // An array gives its first element and other values pass as they are: `[{ a: 1 }]` gives `{ a:
    // 1 }`, while `[]`, null and a missing row all give undefined. Callers therefore have one
    // empty value to test for.
    return (Array.isArray(run?.outputs) ? run.outputs[0] : run?.outputs) ?? undefined;
  } catch (err) {
    log.warn({ err, runId }, 'could not read the outputs of a test (non-fatal)');
    return undefined;
  }
}

export function collectUpstreamOutputs(compileSessionId: string, step: PhysicalStep): Map<string, unknown> {
  const upstream = new Map<string, unknown>();
  for (const { fromStepId } of step.inputSources ?? []) {
    // Searching from the end means that a later failed attempt does not hide an earlier success. A
    // success without a run id is passed over, since its outputs could not be looked up.
    const runId = listAttemptsForStep(compileSessionId, fromStepId).findLast(
      ({ status, workflowRunId }) => status === 'succeeded' && workflowRunId,
    )?.workflowRunId;
    const outputs = runId ? loadRunOutputs(runId) : undefined;
    // A source without readable outputs stays out of the map. Two fields wired from the same step
    // write the same key, so that step appears once.
    if (outputs !== undefined) upstream.set(fromStepId, outputs);
  }
  return upstream;
}

function formatCriteria(given: readonly SuccessCriterion[]): string {
  // Vacuous criteria go before the count is taken, so the omitted line speaks of meaningful ones:
  // 12 given with 1 vacuous leaves 11, of which 10 are shown and 1 is reported as omitted.
  const criteria = given.filter((criterion) => !isVacuous(normalizeCriterion(criterion).pattern));
  const omitted = criteria.length - CRITERIA_SHOWN;
  return [
    ...criteria
      .slice(0, CRITERIA_SHOWN)
      .map(
        (each) => `- ${cut(typeof each === 'string' ? each : (each.label ?? each.pattern), CRITERION_CAP)}`,
      ),
    ...(omitted > 0 ? [`- (${omitted} additional criterion/criteria omitted)`] : []),
  ].join('\n');
}

function wiringLines({ toolName, staticInputs = {}, inputSources = [] }: PhysicalStep): string[] {
  const lines = [toolName ? `- tool: \`${toolName}\`` : '- tool: (none bound — judgment / approval step)'];
  if (Object.keys(staticInputs).length > 0) {
    // The JSON is cut before the closing fence is added, so a truncated block is still closed. The
    // indent is put on line by line to keep the whole block inside its list item.
    const json = cut(JSON.stringify(staticInputs, null, 2), STATIC_INPUTS_CAP).split('\n');
    lines.push('- staticInputs:', ...['```json', ...json, '```'].map((line) => `  ${line}`));
  }
  if (inputSources.length > 0) lines.push('- inputSources (wired from upstream steps):');
  for (const { toField, fromStepId, fromField } of inputSources) {
    lines.push(`  - \`${toField}\` ⇐ \`${fromStepId}.${fromField}\``);
  }
  return lines;
}

function upstreamLines(upstream: ReadonlyMap<string, unknown>): string[] {
  const omitted = upstream.size - UPSTREAM_STEPS_SHOWN;
  // A map keeps the order of insertion, so with the map from `collectUpstreamOutputs` the first
  // sources in the step's wiring are the ones shown.
  return [
    ...[...upstream]
      .slice(0, UPSTREAM_STEPS_SHOWN)
      .flatMap(([id, outputs]) => [
        `### ${id}`,
        '```json',
        cut(stableJson(outputs), UPSTREAM_OUTPUT_CAP),
        '```',
      ]),
    ...(omitted > 0 ? [`(${omitted} additional upstream step(s) omitted for brevity)`] : []),
  ];
}

function attemptLines(history: readonly CompileStepAttempt[]): string[] {
  const omitted = history.length - ATTEMPTS_SHOWN;
  // The end of the history is kept, unlike the other lists, which keep their start: of 5 attempts
  // the last 3 are shown and 2 are counted as omitted.
  return [
    ...history.slice(-ATTEMPTS_SHOWN).flatMap((attempt) => {
      const { attemptNumber, status, workflowRunId, repairEventId, outputHash, reviewDecision } = attempt;
      // A fact that is missing leaves a falsy entry here, which the filter below removes before
      // the join, so no stray commas appear.
      const facts = [
        `status=${status}`,
        workflowRunId && `runId=${workflowRunId}`,
        repairEventId && `repair=${repairEventId}`,
        outputHash && `outputHash=${outputHash.slice(0, 12)}`,
      ];
      return [
        `- attempt #${attemptNumber}: ${facts.filter(Boolean).join(', ')}`,
        ...(reviewDecision ? [`  - prior user decision: ${reviewDecision.decision}`] : []),
      ];
    }),
    ...(omitted > 0 ? [`(${omitted} earlier attempt(s) omitted for brevity)`] : []),
  ];
}

/** The one message from which the compile agent works on a step. */
export function buildCompileStepBriefing({
  session: { intent, workSpec },
  step,
  upstreamOutputs,
  attemptHistory,
}: {
  session: Pick<AuthoringSession, 'intent' | 'workSpec'>;
  step: PhysicalStep;
  upstreamOutputs: ReadonlyMap<string, unknown>;
  attemptHistory: readonly CompileStepAttempt[];
}): string {
  const sections: [heading: string, body: string][] = [
    [
      '# Compile-agent burst briefing\n',
      'You are the compile agent, and this message is the full context for one step burst. Drive the step to a ' +
        "working candidate, then call `finalize_step_candidate` for the owner's review, or `request_escalation` " +
        'when the step itself needs the planner.',
    ],
    ['## Global goal (session objective)', cut(intent.objective, OBJECTIVE_CAP) || '(none given)'],
    ['## Session success criteria', formatCriteria(workSpec?.successCriteria ?? [])],
    [`## This step (id=${step.id}) goal`, cut(step.goal, GOAL_CAP) || '(none given)'],
    ["## This step's acceptance criteria", formatCriteria(step.successCriteria)],
    ["## This step's tool binding & wiring", wiringLines(step).join('\n')],
    ['## Upstream step outputs (this session)', upstreamLines(upstreamOutputs).join('\n')],
    ['## Prior attempts on this step (this session)', attemptLines(attemptHistory).join('\n')],
    [
      '## Forbidden actions (hard safety)',
      (workSpec?.constraints.forbid ?? []).map((each) => `- ${each}`).join('\n'),
    ],
    [
      '## Begin',
      'Pick your first move. Write a REASON line before every tool call. Side-effect tools default to mock. ' +
        "Finalize once a candidate's evidence satisfies both this step's acceptance criteria and the global goal.",
    ],
  ];
  // An empty body yields an empty array, which `flatMap` dissolves, so its heading disappears too
  // and no doubled blank lines are left behind.
  return sections.flatMap(([heading, body]) => (body ? `${heading}\n${body}` : [])).join('\n\n');
}
