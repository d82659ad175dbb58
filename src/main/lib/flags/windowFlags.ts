import { leverValue, readStoredFlag } from './readFlag.ts';

const SHELL_FLAGS = {
  'shell.library': { lever: 'TAVRIN_LIBRARY', byDefault: true },
  'shell.agentResourceManager': { lever: 'TAVRIN_AGENT_RESOURCE_MANAGER', byDefault: true },
  'shell.agentProfiles': { lever: 'TAVRIN_AGENT_PROFILES', byDefault: true },
};
export type ShellFlag = keyof typeof SHELL_FLAGS;

export function getShellFlag(workspaceId: string, flag: ShellFlag): boolean {
  const { lever, byDefault } = SHELL_FLAGS[flag];
  return leverValue(lever) ?? readStoredFlag(workspaceId, flag, byDefault);
}

const ONBOARDING_FLAGS = {
  // Its lever only withdraws the set-up cards; it cannot force them on a workspace.
  'onboarding.fastStart': { lever: 'TAVRIN_FAST_START', turnsOn: false, byDefault: true },
  'onboarding.advancedWizard': { lever: 'TAVRIN_ADVANCED_WIZARD', turnsOn: true, byDefault: false },
};
export type OnboardingFlag = keyof typeof ONBOARDING_FLAGS;

export function getOnboardingFlag(workspaceId: string, flag: OnboardingFlag): boolean {
  const { lever, turnsOn, byDefault } = ONBOARDING_FLAGS[flag];
  const fixed = leverValue(lever);
  if (fixed === false || (fixed === true && turnsOn)) return fixed;
  return readStoredFlag(workspaceId, flag, byDefault);
}

/** Each flag with its default. */
const HOME_FLAGS = {
  // The ranking judges what waits for the owner as well.
  'home.curator': true,
  'home.knowledgeGaps': true,
  // To-dos have a popover of their own: then they are no cards besides.
  'home.todosWidget': false,
  // A room's card can be worked on where it stands on Home.
  'home.roomWorkCards': true,
  // One button for each card, the ways to be rid of it under "More".
  'home.simpleCards': false,
};

export const getHomeFlag = (workspaceId: string, flag: keyof typeof HOME_FLAGS): boolean =>
  readStoredFlag(workspaceId, flag, HOME_FLAGS[flag]);
