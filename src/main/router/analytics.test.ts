import { expect, it } from 'vitest';
import { analyticsEvents, getDb } from '#main/db/index.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { analyticsRouter } from './analytics.ts';

useTestDatabase();

const analytics = analyticsRouter.createCaller({});

it('asks for consent, which nobody has given before', async () => {
  expect(await analytics.getConsent()).toEqual({ consent: 'opted_out' });
  expect(await analytics.setConsent({ consent: 'opted_in' })).toEqual({ consent: 'opted_in' });
  expect(await analytics.getConsent()).toEqual({ consent: 'opted_in' });
  expect(await analytics.getSyncStatus()).toEqual({ lastSync: null });
});

it('records only the steps of the first use that it knows', async () => {
  await analytics.trackOnboarding({
    event: 'onboarding.step_entered',
    arm: 'fast',
    properties: { arm: 'mine', step: 2 },
  });
  await expect(analytics.trackOnboarding({ event: 'other' as 'onboarding.skipped' })).rejects.toMatchObject({
    code: 'BAD_REQUEST',
  });
  expect(getDb().select().from(analyticsEvents).all()).toMatchObject([
    { eventType: 'onboarding', eventName: 'onboarding.step_entered', properties: { arm: 'fast', step: 2 } },
  ]);
});
