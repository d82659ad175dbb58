export { autoConnectFetch, autoConnectFilesystem } from './automaticConnections.ts';
export { followConciergeProgress } from './wizard/concierge.ts';
export { commitKit, proposeKit } from './wizard/starterKit.ts';
export { getHomeGreeting, getOnboardingCompletionStatus, getOnboardingStatus } from './status.ts';
export { buildSetupCards } from './setupCards.ts';
