import { getSetting } from '#main/db/index.ts';
import { leverValue, readStoredFlag } from './readFlag.ts';

/** Each flag with its environment variable. All are on by default. */
const ENV_OVERRIDES = {
  /** The compiler asks where it would otherwise merge sources by itself or pass over an operation. */
  'authoring.compiler_strict': 'TAVRIN_COMPILER_STRICT',
  /** A model reviews the plan that the planner proposes. */
  'compile.semantic_critic': null,
  /** A required input that nothing fills becomes a question for the owner instead of an error. */
  'compile.promote_unwired': null,
  /** The planner's chat is also written to the log of the authoring session. */
  'authoring.single_bus': 'TAVRIN_SINGLE_BUS',
  /** What safe steps really produce is observed during a build. */
  'authoring.grounded_compile': 'TAVRIN_GROUNDED_COMPILE',
  /** Those observations may correct the wiring. */
  'authoring.grounded_rebind': 'TAVRIN_GROUNDED_REBIND',
};
export type AuthoringFlag = keyof typeof ENV_OVERRIDES;

/** Unlike with other flags, the environment decides only for a workspace that stores nothing. */
export function getAuthoringFlag(workspaceId: string, flag: AuthoringFlag): boolean {
  const lever = ENV_OVERRIDES[flag];
  if (lever && getSetting(workspaceId, flag) === null) return leverValue(lever) ?? true;
  return readStoredFlag(workspaceId, flag, true);
}
