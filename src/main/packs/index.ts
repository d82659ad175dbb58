export { installSolutionPack, type PackInstallResult } from './installPack.ts';
export { describePack, listPacks } from './listPacks.ts';
export {
  findPackScheduledPlaybook,
  missingScheduleInputs,
  runPackLanding,
  savePackKey,
  saveSetupInput,
  setPackSchedule,
  setPackScheduleOnly,
  type PackSchedule,
} from './packRuns.ts';
export { packPlaybooks } from './packs.ts';
export {
  computePackReadiness,
  missingKeyOf,
  verifyRequirement,
  type PackReadiness,
  type ReadinessItem,
} from './readiness.ts';
export { reconcileInstalledPacks } from './reconcilePacks.ts';
export { readPackSetupInputs, setupInputsOfPlaybook, savePackSetupInput } from './setupInputs.ts';
