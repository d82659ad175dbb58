import { z } from 'zod';
import { getSetting, upsertSetting } from './workspaceSettings.ts';

const ONBOARDING_SETUP_STATE_KEY = 'onboarding.setupState';

const stateSchema = z.object({
  route: z.enum(['rfp', 'inbox', 'stocks']).nullable(),
  answered: z.array(z.string()),
  skipped: z.array(z.string()),
});
type FirstRunState = z.infer<typeof stateSchema>;

function readState(workspaceId: string): FirstRunState {
  try {
    return stateSchema.parse(JSON.parse(getSetting(workspaceId, ONBOARDING_SETUP_STATE_KEY) ?? ''));
  } catch {
    return { route: null, answered: [], skipped: [] };
  }
}

/** Notes that a question of the first run is behind the owner, wherever it was asked. Without a route, the route stays. */
export function markSetupStep(
  workspaceId: string,
  step: string,
  outcome: 'answered' | 'skipped',
  route?: FirstRunState['route'],
): FirstRunState {
  const before = readState(workspaceId);
  const others = (steps: string[]) => steps.filter((other) => other !== step);
  const state = {
    route: route === undefined ? before.route : route,
    answered: others(before.answered),
    skipped: others(before.skipped),
  };
  state[outcome].push(step);
  upsertSetting(workspaceId, ONBOARDING_SETUP_STATE_KEY, JSON.stringify(state));
  return state;
}

export const getSetupRoute = (workspaceId: string): FirstRunState['route'] => readState(workspaceId).route;

/** The first question offers a way past all of them. */
export const hasSkippedSetup = (workspaceId: string): boolean =>
  readState(workspaceId).skipped.includes('hero');

export function isSetupStepResolved(workspaceId: string, step: string): boolean {
  const { answered, skipped } = readState(workspaceId);
  return answered.includes(step) || skipped.includes(step);
}
