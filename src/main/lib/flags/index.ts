export { getAuthoringFlag, type AuthoringFlag } from './authoringFlags.ts';
export { getKnowledgeFlag, type KnowledgeFlag } from './knowledgeFlags.ts';
export {
  getProgramFlag,
  programFlagEnvOverride,
  setProgramFlag,
  type LeverOverride,
  type ProgramFlag,
} from './programFlags.ts';
export { getStagingMode, type StagingMode } from './stagingMode.ts';
export {
  getHomeFlag,
  getOnboardingFlag,
  getShellFlag,
  type OnboardingFlag,
  type ShellFlag,
} from './windowFlags.ts';
