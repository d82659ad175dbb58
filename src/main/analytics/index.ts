export { CONSENTS, getAnalyticsConsent, setAnalyticsConsent } from './consent.ts';
export { track, trackError } from './recorder.ts';
export { startAnalytics } from './startAnalytics.ts';
export { getLastSync } from './syncIfConsented.ts';
