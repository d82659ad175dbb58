export { installSolutionPack } from './installPack.ts';
export { describePack, listPacks } from './listPacks.ts';
export { findPackScheduledPlaybook, savePackKey, saveSetupInput, setPackSchedule } from './packRuns.ts';
export { packPlaybooks } from './packs.ts';
export { computePackReadiness, missingKeyOf, verifyRequirement } from './readiness.ts';
export { reconcileInstalledPacks } from './reconcilePacks.ts';
export { readPackSetupInputs, setupInputsOfPlaybook } from './setupInputs.ts';
