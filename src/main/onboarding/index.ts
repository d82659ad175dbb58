export { autoConnectFetch, autoConnectFilesystem } from './automaticConnections.ts';
export { followConciergeProgress } from './concierge.ts';
export { commitKit, proposeKit } from './starterKit.ts';
export { getHomeGreeting, getOnboardingCompletionStatus, getOnboardingStatus } from './status.ts';
export { buildSetupCards } from './setupCards.ts';
