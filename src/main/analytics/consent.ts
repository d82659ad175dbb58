/*
 * Keeps the owner's choice about analytics in the app settings; any stored value but `opted_in`,
 * or none at all, reads as `opted_out`.
 */
import { getAppSetting, setAppSetting } from '#main/db/index.ts';

export const CONSENTS = ['opted_in', 'opted_out'] as const;
export type AnalyticsConsent = (typeof CONSENTS)[number];

const CONSENT_KEY = 'analytics_consent';

/** Nothing leaves the computer until the owner agrees. */
export const getAnalyticsConsent = (): AnalyticsConsent =>
  getAppSetting(CONSENT_KEY) === 'opted_in' ? 'opted_in' : 'opted_out';

export const setAnalyticsConsent = (consent: AnalyticsConsent): void => setAppSetting(CONSENT_KEY, consent);
