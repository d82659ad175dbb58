import { api } from '#renderer/shell/procedures/index.ts';

/** Reads again what an answer on a card can have changed: the goal, rules, crew, jobs and checks as well as the talk. */
export function useRefreshRoom(): () => Promise<void> {
  const utils = api.useUtils();
  return () => utils.programs.invalidate();
}
