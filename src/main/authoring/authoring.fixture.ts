/*
 * Builds authoring sessions for tests through the real session service and the real step rows, so
 * that a test begins from stored data and not from mocks. The steps are written in a short text
 * form and inserted in the given order. The returned object reads the database afresh on each
 * call, while its event list grows as events are published.
 */
import { getDb } from '#main/db/index.ts';
import type { AuthoringEvent } from '#shared/schemas/authoringEvent.ts';
import type { PhysicalStep } from '#shared/schemas/physicalStep.ts';
import { onAuthoringEvent } from './events/channel.ts';
import { authoringSessionService } from './sessions/authoringSessionService.ts';
import { insertStepRow, updateStepRow, type StepChange } from './steps/stepRows.ts';
import { stepStateService } from './steps/stepStateService.ts';

/** A search, written as "id" or as "id<first,second" with the steps whose results it reads. */
export function step(text: string, rest: Partial<PhysicalStep> = {}): PhysicalStep {
  // "c<a,b" gives id "c" and two sources, the results of "a" and of "b", both going to `items`.
  // Without "<" there is no `from`, and `inputSources` stays undefined.
  const [id = '', from] = text.split('<');
  return {
    id,
    goal: `Do ${id}.`,
    stepType: 'tool_call',
    actionType: 'search',
    toolName: 'web_search',
    staticInputs: { query: 'bids' },
    inputSources: from
      ?.split(',')
      .map((fromStepId) => ({ fromStepId, fromField: 'results', toField: 'items' })),
    riskLevel: 'low',
    approvalRequired: false,
    successCriteria: [],
    ...rest,
  };
}

type Start = Parameters<typeof authoringSessionService.startWithPlannerChat>[0];

/** An unpaced session at revision 0, with its chat and untested steps. Needs `useTestDatabase()`. */
export function sessionWith(steps: readonly (string | PhysicalStep)[] = [], start: Partial<Start> = {}) {
  const { workspaceId = 'default' } = start;
  const { authoringSessionId: id, ...chat } = authoringSessionService.startWithPlannerChat({
    workspaceId,
    createdBy: 'user',
    goal: 'Every Monday, find new bids and mail me a summary.',
    paced: false,
    ...start,
  });
  for (const each of steps) {
    insertStepRow(getDb(), id, typeof each === 'string' ? step(each) : each, { proposedBy: 'planner_agent' });
  }
  // Listening starts after the steps are in place, so a test finds only what came later.
  const events: AuthoringEvent[] = [];
  onAuthoringEvent(id, (event) => events.push(event));
  return {
    id,
    workspaceId,
    ...chat,
    /** What has been published so far. */
    events,
    read: () => authoringSessionService.getById(id),
    step: (stepId: string) => stepStateService.find(id, stepId),
    states: () => Object.fromEntries(stepStateService.list(id).map(({ stepId, state }) => [stepId, state])),
    /** Writes columns of a step's row, past every rule. */
    set: (stepId: string, change: StepChange) =>
      void updateStepRow(getDb(), { authoringSessionId: id, stepId }, change),
  };
}
