export { track, trackError } from './recorder.ts';
export { startAnalytics } from './startAnalytics.ts';
export { CONSENTS, getAnalyticsConsent, getLastSync, setAnalyticsConsent } from './syncIfConsented.ts';
